# Where the toolbox computes: distances in a projected CRS, centroids on the sphere. Generated code calls the functions
# named tervik_.

# `x` in another CRS.
tervik_transform <- function(x, crs, on_loss = message) {
  # PROJ refuses a site's own grid even where there is nothing to do.
  if (sf::st_crs(x) == sf::st_crs(crs)) return(sf::st_set_crs(x, crs))
  unprojects <- .tervik_is_projected(sf::st_crs(x)) && .in_degrees(sf::st_crs(crs))
  if (unprojects) x <- .with_geometry(x, .slit_at_poles(sf::st_geometry(x)))
  has_grids <- .has_grids(sf::st_crs(x), sf::st_crs(crs))
  move <- function(layer) {
    if (has_grids) return(sf::st_transform(layer, crs))
    # The area keeps GDAL from using again what it found while PROJ was still asking in vain.
    .tervik_offline(sf::st_transform(layer, crs, aoi = .TERVIK_WORLD))
  }
  finite <- function(part) sum(is.finite(part))
  count <- function(layer) {
    geometry <- sf::st_geometry(layer)
    # One by one, a million points take long; joined, the rings of many polygons do.
    if (inherits(geometry, "sfc_POINT")) return(finite(unlist(geometry, use.names = FALSE)))
    sum(rapply(unclass(geometry), finite, how = "unlist"))
  }
  given <- count(x)
  moved <- move(x)
  if (count(moved) < given) {
    if (unprojects) moved <- move(.with_geometry(x, .onto_globe(sf::st_geometry(x))))
    if (count(moved) < given) on_loss("Vertices that have no place in the new CRS were left out.")
  }
  if (unprojects) .with_geometry(moved, .within_180(sf::st_geometry(moved), sf::st_geometry(x))) else moved
}

# Whether sf::st_transform() alone does what tervik_transform() does. Where PROJ may download datum grids, that depends on
# the network; on a projected map, on shapes round a pole or across 180. For the rest the box round `x` is tried.
.moves_plainly <- function(x, crs) {
  extent <- as.numeric(sf::st_bbox(x))
  is_plain <- .in_degrees(x) || all(abs(.tervik_extent_lonlat(extent, sf::st_crs(x))) < c(180, 85))
  if (sf::sf_proj_network() || !is_plain) return(FALSE)
  box <- sf::st_sfc(sf::st_polygon(list(.tervik_box_ring(extent))), crs = sf::st_crs(x))
  identical(sf::st_transform(box, crs), tervik_transform(box, crs, on_loss = stop))
}

.has_grids <- function(from, to) {
  datum <- function(crs) regmatches(crs$wkt, regexpr("(DATUM|ENSEMBLE)\\[[^,]*", crs$wkt))
  identical(datum(from), datum(to)) || .grids_in_reach()
}

# The user may let PROJ download datum grids. When PROJ itself finds out that it can't, it loses a vertex, and takes the
# others up to 100 m away. So this asks first, at most once a minute, and less often where the answer takes long.
.grids_in_reach <- local({
  ask_again <- -Inf
  answer <- TRUE
  function() {
    if (!.tervik_may_download()) return(TRUE)
    now <- function() as.numeric(Sys.time())
    asked <- now()
    if (asked < ask_again) return(answer)
    before <- answer
    # The list of all grids. A proxy that blocks the address answers too, but with an error's status.
    headers <- .or_else(curlGetHeaders(paste0(sf::sf_proj_network(TRUE), "/files.geojson"), timeout = 3L))
    answer <<- isTRUE(attr(headers, "status") < 400L)
    ask_again <<- now() + 60 + 200 * (now() - asked)
    if (before && !answer) message("PROJ can't download its datum grids, so coordinates may be some metres off.")
    answer
  }
})

.in_degrees <- function(x) isTRUE(sf::st_is_longlat(x))

.plane <- function(x) sf::st_set_crs(x, NA)

.with_geometry <- function(x, geometry) if (is.data.frame(x)) sf::st_set_geometry(x, geometry) else geometry

# The most by which a UTM zone may shorten distances.
.UTM_SHORTFALL <- 0.14

# The CRS to compute distances in: that of `x` when it is projected, else the UTM zone of its centroid.
tervik_calc_crs <- function(x) {
  crs <- sf::st_crs(x)
  if (is.na(crs)) stop("The data has no CRS; assign one with sf::st_set_crs()", call. = FALSE)
  if (!.in_degrees(crs)) return(crs)

  centre <- .lonlat_centroid(x)
  zone <- floor((centre$lon + 180) / 6) %% 60 + 1
  utm <- sf::st_crs(if (centre$lat >= 0) 32600 + zone else 32700 + zone)
  ground <- .ground_per_km(x, utm)
  if (anyNA(ground) || any(abs(ground - 1) > .UTM_SHORTFALL)) {
    stop(
      "The data reaches too far for one UTM zone; as Calculation CRS, choose a projected CRS made for its region",
      call. = FALSE
    )
  }
  utm
}

# The features' centroids are averaged as directions, weighted by area or length, so that data on both sides of 180
# degrees stays there.
.lonlat_centroid <- function(x) {
  geometry <- .tervik_to_lonlat(.tervik_straighten(sf::st_geometry(x)))
  geometry <- geometry[!sf::st_is_empty(geometry)]
  if (length(geometry) == 0L) stop("The data has no geometries to choose a UTM zone by", call. = FALSE)

  plane <- .plane(geometry)
  weights <- sf::st_area(plane)
  if (sum(weights) == 0) weights <- sf::st_length(plane)
  if (sum(weights) == 0) weights <- rep(1, length(plane))
  # On both sides of 180 degrees the plane misplaces a feature; elsewhere it is quicker, and near enough.
  is_wide <- diff(sf::st_bbox(geometry)[c(1L, 3L)]) > 180
  centres <- sf::st_coordinates(if (is_wide) .sphere_centroids(geometry) else sf::st_centroid(plane))
  angles <- centres[, 1L] * pi / 180
  lon <- atan2(sum(weights * sin(angles)), sum(weights * cos(angles))) * 180 / pi
  # Rounded, so that a point on a zone's border isn't pushed across it.
  list(lon = round(lon, 9L), lat = sum(weights * centres[, 2L]) / sum(weights))
}

.sphere_centroids <- function(geometry) {
  if (inherits(geometry, "sfc_POINT")) return(geometry)
  centres <- sf::st_as_sfc(s2::s2_centroid(.on_sphere(geometry)))
  # The sphere has no centre for a shape without an extent.
  flat <- which(sf::st_is_empty(centres) & !sf::st_is_empty(geometry))
  centres <- .plane(centres)
  centres[flat] <- sf::st_centroid(.plane(geometry[flat]))
  sf::st_set_crs(centres, sf::st_crs(geometry))
}

# Degrees as shapes of s2, whose edges are the shortest ways: long ones get vertices to keep them where they are drawn.
# s2 would refuse a whole layer for one shape, and has a stricter eye than the plane.
.on_sphere <- function(geometry) {
  edges <- .mended(sf::st_segmentize(.plane(.within_180(.tervik_flatten(geometry))), 1))
  s2::as_s2_geography(structure(sf::st_as_binary(edges), class = "WKB"), check = FALSE)
}

# Degrees are taken to the sphere: in their plane, the middle of a country on both sides of 180 is far from it.
tervik_centroid <- function(x) {
  if (.in_degrees(x)) .with_geometry(x, .sphere_centroids(sf::st_geometry(x))) else sf::st_centroid(x)
}

# What a kilometre of `crs` is on the ground, in kilometres, all over `x`; NA where `x` has no place in it.
.ground_per_km <- function(x, crs) {
  vertices <- .tervik_vertices(.tervik_flatten(.tervik_straighten(sf::st_geometry(x))))
  vertices <- vertices[is.finite(vertices)]
  # The scale changes slowly, so one vertex speaks for its surroundings.
  vertices <- vertices[!duplicated(round(vertices / if (.in_degrees(x)) 1 else 1e5))]
  if (length(vertices) == 0L) return(1)

  from <- cbind(Re(vertices), Im(vertices))
  xy <- .tervik_project_points(from, sf::st_crs(x), crs)
  km <- as.numeric(units::set_units(units::set_units(1, "km"), crs$ud_unit, mode = "standard"))
  ground <- function(dx, dy) {
    to <- .tervik_project_points(cbind(xy[, 1L] + dx, xy[, 2L] + dy), crs, 4326L)
    .km_between(.tervik_project_points(from, sf::st_crs(x), 4326L), to)
  }
  c(ground(km, 0), ground(0, km))
}

# The great circle's length on a sphere, which is half a per cent off at most.
.km_between <- function(a, b) {
  turn <- pi / 180
  half <- function(i) sin((b[, i] - a[, i]) * turn / 2)^2
  12742 * asin(sqrt(half(2L) + cos(a[, 2L] * turn) * cos(b[, 2L] * turn) * half(1L)))
}

# `operation` on `x` where distances hold.
tervik_in_calc_crs <- function(x, operation, crs = tervik_calc_crs(x)) {
  crs <- sf::st_crs(crs)
  result <- tervik_transform(operation(tervik_transform(x, crs)), sf::st_crs(x))
  ground <- if (!.in_degrees(crs)) .or_else(.ground_per_km(x, crs))
  worst <- ground[which.max(abs(ground - 1))]
  if (isTRUE(abs(worst - 1) > 0.02)) {
    message(sprintf(
      "In %s, distances here come out up to %.0f %% too %s. A projected CRS made for the region is more exact.",
      crs$Name, 100 * abs(worst - 1), if (worst < 1) "short" else "long"
    ))
  }
  result
}
