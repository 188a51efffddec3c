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
  x <- .carry(x, crs)
  second <- if (whole) .carry(y, crs) else if (!is.null(y)) .near_layer(y, x)
  lay <- function(ready) if (is.null(y)) operation(ready(x)) else operation(ready(x), ready(second))
  # GEOS refuses shapes that cross themselves, and on a projected map of the world some do.
  result <- .or_else(lay(.plane)) %||%
    lay(function(layer) .plane(.with_geometry(layer, .mended(sf::st_geometry(layer)))))
  result <- sf::st_set_crs(result, crs)
  if (crs == home) result else tervik_transform(result, home)
}

# anyNA alone is FALSE for sf's own class of boxes.
.is_void <- function(geometry) anyNA(as.numeric(sf::st_bbox(geometry)))

# A layer in another CRS, its edges where they were.
.carry <- function(layer, crs) {
  geometry <- sf::st_geometry(layer)
  if (.in_degrees(geometry)) geometry <- .within_180(geometry)
  if (.is_void(geometry)) {
    geometry <- sf::st_set_crs(.plane(geometry), crs)
  } else if (sf::st_crs(geometry) != crs) {
    refuse <- function(...) {
      stop(
        .tervik_short_crs(crs), " can't hold all of the data; take the first layer to EPSG:4326 with CRS Transform, ",
        "or choose another Calculation CRS",
        call. = FALSE
      )
    }
    geometry <- tervik_transform(.with_short_edges(.torn(geometry, crs)), crs, on_loss = refuse)
    if (.is_torn(geometry)) refuse()
    geometry <- .mended(if (.in_degrees(crs)) .within_180(geometry) else geometry)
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
.is_torn <- function(geometry) {
  long_edges <- function(ring) {
    vertices <- .tervik_vertices(ring)
    long <- which(Mod(diff(vertices)) > 1e6)
    rbind(vertices[long], vertices[long + 1L])
  }
  shapes <- unclass(geometry)[which(sf::st_dimension(geometry) > 0)]
  ends <- matrix(as.complex(rapply(shapes, long_edges, how = "unlist")), nrow = 2L)
  if (length(ends) == 0L) return(FALSE)
  lonlat <- function(at) .tervik_lonlat_at(at, sf::st_crs(geometry))
  from <- lonlat(ends[1L, ])
  is_whole <- .km_between(from, lonlat(colMeans(ends))) < 2 * .km_between(from, lonlat(ends[2L, ])) + 1
  !isTRUE(all(is_whole))
}

# An edge is straight in its own CRS only: elsewhere it takes vertices to follow it, to a millionth of the extent.
.with_short_edges <- function(geometry) {
  if (.is_void(geometry) || inherits(geometry, "sfc_POINT")) return(geometry)
  box <- sf::st_bbox(geometry)
  longest <- sqrt(max(box[3:4] - box[1:2]) * if (.in_degrees(geometry)) 2e-4 else 25)
  sf::st_set_crs(sf::st_segmentize(.plane(geometry), longest), sf::st_crs(geometry))
}

# The features of `y` near `x`, in its CRS. Without any it is one row of NA, since sf can't subtract nothing.
.near_layer <- function(y, x) {
  if (!.in_degrees(x) && sf::st_crs(y) == sf::st_crs(x) && length(sf::st_geometry(y)) > 0L) return(y)
  found <- .near(sf::st_geometry(y), sf::st_crs(x), sf::st_bbox(x), .lonlat_around(sf::st_geometry(x)))
  .with_geometry(if (is.data.frame(y)) y[found$rows, ], found$geometry)
}

# Which `rows` of `geometry` come near `box`, an extent in `crs` that is `view` in degrees, and what they are there.
.near <- function(geometry, crs, box, view) {
  if (.in_degrees(geometry)) geometry <- .carry(geometry, if (.in_degrees(crs)) crs else sf::st_crs(geometry))
  own <- sf::st_crs(geometry)
  extent <- as.numeric(sf::st_bbox(geometry))
  rings <- if (anyNA(as.numeric(c(box, extent)))) {
    list()
  } else if (own == crs) {
    list(.tervik_box_ring(.widened(as.numeric(box)), steps = 1L))
  } else {
    .tervik_view_in_crs(.widened(view), own, extent)
  }
  shows_all <- is.null(rings)
  rows <- if (shows_all) seq_along(geometry) else if (length(rings) > 0L) which(.tervik_meets_rings(geometry, rings))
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
  lonlat <- .tervik_lonlat_at(edges, sf::st_crs(geometry))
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
