# Shapes that pass 180 degrees or a pole, where a flat map ends, and the cuts that this takes.

# Flat shapes in degrees, with what passes 180 cut off there and put at -180. `stored` is what they were made from.
.within_180 <- function(lonlat, stored = lonlat) {
  ends <- sf::st_bbox(lonlat)[c(1L, 3L)]
  if (!isTRUE(diff(ends) > 180 || any(abs(ends) > 180))) return(lonlat)
  if (any(.tervik_dimensions(stored) != "XY")) return(lonlat)
  if (!.in_degrees(stored)) lonlat <- .up_to_poles(lonlat)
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

# The south pole and the north pole.
.holds_poles <- function(geometry) {
  poles <- .tervik_project_points(cbind(0, c(-90, 90)), 4326L, sf::st_crs(geometry))
  box <- sf::st_bbox(geometry)
  apply(poles, 1L, function(pole) {
    isTRUE(all(pole >= box[1:2], pole <= box[3:4])) &&
      .or_else(lengths(sf::st_intersects(sf::st_point(pole), .plane(geometry))) > 0L, FALSE)
  })
}

# In degrees no shape can close round a pole, so it is slit from there along 180.
.slit_at_poles <- function(geometry) {
  crs <- sf::st_crs(geometry)
  for (pole in c(-90, 90)[.holds_poles(geometry)]) {
    tip <- sf::st_point(.tervik_project_points(cbind(0, pole), 4326L, crs))
    meridian <- .tervik_project_box(c(180 - 1e-7, min(pole, -80), 180 + 1e-7, max(pole, 80)), crs)
    slit <- sf::st_union(sf::st_buffer(tip, 1), sf::st_polygon(list(meridian)))
    round <- lengths(sf::st_intersects(.plane(geometry), tip)) > 0L & sf::st_dimension(geometry) > 0
    geometry[round] <- lapply(unclass(geometry)[round], .clip, slit, sf::st_difference)
  }
  geometry
}

# Where a pole was slit open, the shape reaches up to it again.
.up_to_poles <- function(lonlat) {
  if (!any(abs(sf::st_bbox(lonlat)[c(2L, 4L)]) > 89.9999, na.rm = TRUE)) return(lonlat)
  vertices <- .tervik_vertices(lonlat)
  lat <- Im(vertices)
  lat <- ifelse(abs(lat) > 89.99998, 90 * sign(lat), lat)
  .tervik_rebuild_sfc(.tervik_with_vertices(lonlat, complex(real = Re(vertices), imaginary = lat)), sf::st_crs(lonlat))
}

# What lies within the rings. Features that are there as a whole stay as they are.
.cut_out <- function(geometry, rings) {
  area <- sf::st_union(sf::st_sfc(lapply(rings, function(ring) sf::st_polygon(list(ring)))))
  outside <- .passes(geometry, area)
  geometry[outside] <- lapply(unclass(geometry)[outside], .clip, area[[1L]])
  geometry
}

.passes <- function(geometry, area) {
  plane <- .plane(geometry)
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

# In another CRS a narrow shape may cross itself.
.mended <- function(geometry) {
  crossed <- which(!.or_else(sf::st_is_valid(.plane(geometry)), TRUE))
  geometry[crossed] <- lapply(unclass(geometry)[crossed], function(g) .alike(sf::st_make_valid(g), g))
  geometry
}
