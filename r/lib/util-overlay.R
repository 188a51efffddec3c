# One layer laid over another, which may be a map of the world. Generated code calls the functions named tervik_.

# `operation` on one layer or two in the plane of the first one's CRS. Degrees are plane coordinates there: so their
# long edges run as they are drawn, and the sphere refuses many a map of the world. Of `y` only what is near `x` takes
# part, unless `whole`: far from its home a projection puts features anywhere.
tervik_in_plane <- function(x, y = NULL, operation, crs = sf::st_crs(x), whole = FALSE) {
  home <- sf::st_crs(x)
  if (!is.null(y) && is.na(home) != is.na(sf::st_crs(y))) {
    stop("One of the layers has no CRS; assign one with sf::st_set_crs()", call. = FALSE)
  }
  crs <- sf::st_crs(crs)
  flat <- function(layer) sf::st_set_crs(layer, NA)
  x <- .carry(x, crs)
  result <- if (is.null(y)) operation(flat(x)) else operation(flat(x), flat(if (whole) .carry(y, crs) else .near_layer(y, x)))
  result <- sf::st_set_crs(result, crs)
  if (crs == home) result else tervik_transform(result, home)
}

# The south pole and the north pole.
.holds_poles <- function(geometry) {
  poles <- .tervik_project_points(cbind(0, c(-90, 90)), 4326L, sf::st_crs(geometry))
  box <- sf::st_bbox(geometry)
  apply(poles, 1L, function(pole) {
    isTRUE(all(pole >= box[1:2], pole <= box[3:4])) &&
      .or_else(lengths(sf::st_intersects(sf::st_point(pole), sf::st_set_crs(geometry, NA))) > 0L, FALSE)
  })
}

# In degrees no shape can close round a pole, so it is slit from there along 180.
.slit_at_poles <- function(geometry) {
  crs <- sf::st_crs(geometry)
  for (pole in c(-90, 90)[.holds_poles(geometry)]) {
    tip <- sf::st_point(.tervik_project_points(cbind(0, pole), 4326L, crs))
    meridian <- .tervik_project_box(c(180 - 1e-7, min(pole, -80), 180 + 1e-7, max(pole, 80)), crs)
    slit <- sf::st_union(sf::st_buffer(tip, 1), sf::st_polygon(list(meridian)))
    round <- lengths(sf::st_intersects(sf::st_set_crs(geometry, NA), tip)) > 0L & sf::st_dimension(geometry) > 0
    geometry[round] <- lapply(unclass(geometry)[round], .clip, slit, sf::st_difference)
  }
  geometry
}

# A layer in another CRS, its edges where they were.
.carry <- function(layer, crs) {
  geometry <- sf::st_geometry(layer)
  if (anyNA(sf::st_bbox(geometry))) {
    # Nothing to move.
    geometry <- sf::st_set_crs(sf::st_set_crs(geometry, NA), crs)
  } else if (.in_degrees(geometry)) {
    geometry <- .within_180(geometry)
  }
  if (sf::st_crs(geometry) != crs) {
    geometry <- tervik_transform(.with_short_edges(.torn(geometry, crs)), crs)
    .refuse_torn(geometry)
    geometry <- .mended(geometry)
  }
  .with_geometry(layer, geometry)
}

# Many a projection tears the world apart opposite its middle. A shape that lies there has to be torn first.
.torn <- function(geometry, crs) {
  middle <- as.numeric(sub("^(?:.*\\+lon_0=([-0-9.]+))?.*$", "\\1", crs$proj4string))
  view <- c(middle - 180 + 1e-7, -90, middle + 180 - 1e-7, 90)
  if (is.na(middle) || (middle == 0 && .in_degrees(geometry))) return(geometry)
  banks <- .tervik_project_points(cbind(view[c(1L, 3L)], 0), 4326L, crs)
  if (!isTRUE(max(abs(diff(banks))) > 1e6)) return(geometry)
  rings <- .tervik_view_in_crs(view, sf::st_crs(geometry), as.numeric(sf::st_bbox(geometry)))
  if (is.null(rings)) geometry else .cut_out(geometry, rings)
}

# Far from its home a projection may still tear shapes apart. Then the middle of a long edge is far from both its ends.
.refuse_torn <- function(geometry) {
  long_edges <- function(ring) {
    vertices <- .tervik_vertices(ring)
    long <- which(Mod(diff(vertices)) > 1e6)
    rbind(vertices[long], vertices[long + 1L])
  }
  shapes <- unclass(geometry)[which(sf::st_dimension(geometry) > 0)]
  ends <- matrix(as.complex(rapply(shapes, long_edges, how = "unlist")), nrow = 2L)
  if (length(ends) == 0L) return(invisible())
  lonlat <- function(at) .tervik_project_points(cbind(Re(at), Im(at)), sf::st_crs(geometry), 4326L)
  from <- lonlat(ends[1L, ])
  is_whole <- .km_between(from, lonlat(colMeans(ends))) < 2 * .km_between(from, lonlat(ends[2L, ])) + 1
  if (isTRUE(all(is_whole))) return(invisible())
  stop(
    sf::st_crs(geometry)$Name, " can't hold all of the data; take the first layer to EPSG:4326 with CRS Transform, ",
    "or choose another Calculation CRS",
    call. = FALSE
  )
}

# In another CRS a narrow shape may cross itself.
.mended <- function(geometry) {
  crossed <- which(!.or_else(sf::st_is_valid(sf::st_set_crs(geometry, NA)), TRUE))
  geometry[crossed] <- lapply(unclass(geometry)[crossed], function(g) .alike(sf::st_make_valid(g), g))
  geometry
}

# An edge is straight in its own CRS only: elsewhere it takes vertices to follow it, to a millionth of the extent.
.with_short_edges <- function(geometry) {
  box <- sf::st_bbox(geometry)
  if (anyNA(box) || inherits(geometry, "sfc_POINT")) return(geometry)
  longest <- sqrt(max(box[3:4] - box[1:2]) * if (.in_degrees(geometry)) 2e-4 else 25)
  sf::st_set_crs(sf::st_segmentize(sf::st_set_crs(geometry, NA), longest), sf::st_crs(geometry))
}

# The features of `y` near `x`, in its CRS. Without any it is one row of NA, since sf can't subtract nothing.
.near_layer <- function(y, x) {
  found <- .near(sf::st_geometry(y), sf::st_crs(x), sf::st_bbox(x), .lonlat_around(sf::st_geometry(x)))
  .with_geometry(if (is.data.frame(y)) y[found$rows, ], found$geometry)
}

# Which `rows` of `geometry` come near `box`, an extent in `crs` that is `view` in degrees, and what they are there.
.near <- function(geometry, crs, box, view) {
  if (.in_degrees(geometry)) geometry <- .carry(geometry, if (.in_degrees(crs)) crs else sf::st_crs(geometry))
  own <- sf::st_crs(geometry)
  extent <- as.numeric(sf::st_bbox(geometry))
  rings <- if (anyNA(c(box, extent))) {
    list()
  } else if (own == crs) {
    list(.tervik_box_ring(.widened(as.numeric(box)), steps = 1L))
  } else {
    .tervik_view_in_crs(.widened(view), own, extent)
  }
  rows <- if (is.null(rings)) seq_along(geometry) else if (length(rings) > 0L) which(.tervik_meets_rings(geometry, rings))
  if (length(rows) == 0L) rows <- NA_integer_
  geometry <- geometry[rows]
  if (own != crs && length(rings) > 0L) geometry <- .cut_out(geometry, rings)
  list(rows = rows, geometry = .carry(geometry, crs))
}

# The margin is wider than any change of datum.
.widened <- function(box) box + c(-1, -1, 1, 1) * (0.05 * max(box[3:4] - box[1:2]) + 0.01)

# The box in degrees round the geometries. Across 180 its east passes 180.
.lonlat_around <- function(geometry) {
  edges <- .tervik_vertices(.tervik_flatten(.with_short_edges(geometry)))
  edges <- unique(edges[is.finite(edges)])
  lonlat <- .tervik_project_points(cbind(Re(edges), Im(edges)), sf::st_crs(geometry), 4326L)
  lat <- range(lonlat[, 2L], na.rm = TRUE)
  holds_pole <- .holds_poles(geometry)
  lat[holds_pole] <- c(-90, 90)[holds_pole]
  if (any(holds_pole)) return(c(-180, lat[1L], 180, lat[2L]))
  lon <- sort(lonlat[, 1L])
  gaps <- diff(c(lon, lon[1L] + 360))
  widest <- which.max(gaps)
  east <- lon[widest]
  west <- east + gaps[widest] - 360
  c(west, lat[1L], east, lat[2L]) + c(360, 0, 360, 0) * (west < -180)
}

# What lies within the rings. Features that are there as a whole stay as they are.
.cut_out <- function(geometry, rings) {
  area <- sf::st_union(sf::st_sfc(lapply(rings, function(ring) sf::st_polygon(list(ring)))))
  outside <- .passes(geometry, area)
  geometry[outside] <- lapply(unclass(geometry)[outside], .clip, area[[1L]])
  geometry
}

.passes <- function(geometry, area) {
  plane <- sf::st_set_crs(geometry, NA)
  # GEOS can't even read some shapes, an open ring for one.
  .or_else(lengths(sf::st_covered_by(plane, area)) == 0L & !sf::st_is_empty(plane), rep(TRUE, length(plane)))
}

.clip <- function(g, area, operation = sf::st_intersection) {
  part <- .or_else(operation(g, area)) %||% .or_else(operation(sf::st_make_valid(g), area), g)
  .alike(part, g)
}

# Without the mere points and lines that are left where `g` touched something.
.alike <- function(part, g) {
  pieces <- if (inherits(part, "GEOMETRYCOLLECTION")) unclass(part) else list(part)
  .join(Filter(function(piece) identical(sf::st_dimension(piece), sf::st_dimension(g)), pieces))
}

.join <- function(pieces) {
  if (length(pieces) > 0L) Reduce(c, pieces) else sf::st_geometrycollection()
}

# Flat shapes in degrees, with what passes 180 cut off there and put at -180. `stored` is what they were made from.
.within_180 <- function(lonlat, stored = lonlat) {
  ends <- sf::st_bbox(lonlat)[c(1L, 3L)]
  if (!isTRUE(diff(ends) > 180 || any(abs(ends) > 180))) return(lonlat)
  if (any(.tervik_dimensions(stored) != "XY")) return(lonlat)
  crossing <- if (.in_degrees(stored)) .crossing_180(stored) else TRUE
  lonlat[crossing] <- .tervik_past_180(lonlat[crossing], stored[crossing])
  world <- .tervik_box_ring(.TERVIK_WORLD, steps = 1L)
  # Rounding alone may lead past 180.
  past <- .passes(lonlat, sf::st_sfc(sf::st_polygon(list(world * (1 + 1e-9)))))
  if (!any(past)) return(lonlat)
  turns <- floor((sf::st_bbox(lonlat)[c(1L, 3L)] + 180) / 360)
  parts <- lapply(turns[[1L]]:turns[[2L]], function(turn) .cut_out(lonlat[past] - c(360 * turn, 0), list(world)))
  lonlat[past] <- .mapply(function(...) .join(Filter(length, list(...))), parts, NULL)
  lonlat
}

# Which features in degrees have an edge across 180. Most are told by one look at all vertices.
.crossing_180 <- function(geometry) {
  is_short_way <- function(part) .tervik_is_short_way(diff(.tervik_vertices(part)))
  features <- unclass(geometry)
  last <- cumsum(vapply(features, function(g) length(unlist(g, use.names = FALSE)) / 2, 0))
  candidates <- unique(findInterval(which(is_short_way(features)), last, left.open = TRUE) + 1L)
  Filter(function(i) any(rapply(features[i], function(ring) any(is_short_way(ring)), how = "unlist")), candidates)
}
