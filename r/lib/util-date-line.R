# Shapes that pass 180 degrees or a pole, where a flat map ends, and the cuts that this takes.

# Flat shapes in degrees, with what passes 180 cut off there and put at -180. `stored` is what they were made from.
.within_180 <- function(lonlat, stored = lonlat) {
  ends <- sf::st_bbox(lonlat)[c(1L, 3L)]
  if (!isTRUE(diff(ends) > 180 || any(abs(ends) > 180))) return(lonlat)
  if (any(.tervik_dimensions(stored) != "XY")) return(lonlat)
  if (!.in_degrees(stored)) lonlat <- .up_to_poles(lonlat)
  crossing <- if (.in_degrees(stored)) .crossing_180(stored) else TRUE
  lonlat[crossing] <- .tervik_past_180(lonlat[crossing], stored[crossing])
  if (all(abs(sf::st_bbox(lonlat)[c(1L, 3L)]) <= 180)) return(lonlat)
  world <- .tervik_box_ring(.TERVIK_WORLD, steps = 1L)
  # Rounding alone may lead past 180.
  past <- .passes(lonlat, sf::st_sfc(sf::st_polygon(list(world * (1 + 1e-9)))))
  if (!any(past)) return(lonlat)
  turns <- floor((sf::st_bbox(lonlat)[c(1L, 3L)] + 180) / 360)
  parts <- lapply(turns[[1L]]:turns[[2L]], function(turn) .cut_out(lonlat[past] - c(360 * turn, 0), list(world)))
  lonlat[past] <- .mapply(function(...) .join(Filter(base::length, list(...))), parts, NULL)
  lonlat
}

# Which projected features a map of degrees cannot show as they are: areas at a pole, and what goes round the world.
.off_flat_map <- function(lonlat, stored) {
  if (!.tervik_is_projected(sf::st_crs(stored)) || inherits(stored, "sfc_POINT")) return(integer())
  box <- sf::st_bbox(lonlat)
  if (!any(.is_pole(box[c(2L, 4L)])) && !isTRUE(box[[3L]] - box[[1L]] > 180)) return(integer())
  features <- unclass(lonlat)
  goes_round <- function(vertices) abs(Re(diff(vertices))) > 180
  # One look at all vertices rules out most features.
  vertices <- .tervik_vertices(features)
  odd <- c(which(goes_round(vertices)), which(.is_pole(Im(vertices))))
  last <- cumsum(vapply(features, function(g) length(unlist(g, use.names = FALSE)) / 2, 0))
  Filter(function(i) {
    g <- features[[i]]
    vertices <- .tervik_vertices(g)
    any(goes_round(vertices) & diff(.tervik_parts(g)) == 0, na.rm = TRUE) ||
      (inherits(g, .TERVIK_AREAS) && any(.is_pole(Im(vertices))))
  }, unique(findInterval(odd, last, left.open = TRUE) + 1L))
}

.is_pole <- function(latitudes) !is.na(latitudes) & abs(latitudes) == 90

# One such feature as the map can show it. This looks at degrees only: few projections have both poles in their places.
.on_flat_map <- function(lonlat, stored) {
  whole <- .tervik_bring_home(.tervik_unwrap(lonlat[[1L]], stored[[1L]], sf::st_crs(stored), open = TRUE))
  if (!inherits(whole, .TERVIK_AREAS)) return(.within_180(sf::st_sfc(whole, crs = 4326L)))
  polygons <- if (inherits(whole, "POLYGON")) list(whole) else whole
  faces <- lapply(unclass(polygons), function(rings) {
    rings <- unclass(rings)
    if (all(vapply(rings, .is_closed_off_pole, NA))) return(sf::st_polygon(rings))
    areas <- sf::st_sfc(lapply(rings, .up_to_pole))
    sf::st_difference(areas[1L], sf::st_union(areas[-1L]))[[1L]]
  })
  sf::st_combine(.within_180(.mended(sf::st_sfc(faces, crs = 4326L))))
}

.is_closed_off_pole <- function(ring) all(ring[1L, ] == ring[nrow(ring), ]) && !any(.is_pole(ring[, 2L]))

# What a ring bounds. The pole is a whole edge of the map, and each stretch of the ring bounds the area up to there. A
# ring may begin within a bay, which then reaches into the next turn: what lies in two such areas lies outside.
.up_to_pole <- function(ring) {
  # To a binary fraction, which whole turns leave exact: else a gap would stay where the ring begins and ends.
  ring[, 1L] <- round(ring[, 1L] * 2^30) / 2^30
  stretches <- if (.is_closed_off_pole(ring)) {
    list(ring)
  } else {
    away <- which(!.is_pole(ring[, 2L]))
    pole <- 90 * sign(mean(ring[, 2L]))
    lapply(split(away, cumsum(c(0, diff(away) > 1))), function(rows) {
      rbind(ring[rows, , drop = FALSE], cbind(ring[rows[c(length(rows), 1L)], 1L], pole), ring[rows[1L], ])
    })
  }
  areas <- .mended(sf::st_sfc(lapply(stretches, function(xy) sf::st_polygon(list(xy)))))
  turns <- floor((range(ring[, 1L]) + 180) / 360)
  world <- list(.tervik_box_ring(.TERVIK_WORLD, steps = 1L))
  pieces <- lapply(turns[1L]:turns[2L], function(turn) unclass(.cut_out(areas - c(360 * turn, 0), world)))
  Reduce(sf::st_sym_difference, Filter(length, unlist(pieces, recursive = FALSE)))
}

# Which features in degrees have an edge across 180. Only those that seem as wide as the world need a close look.
.crossing_180 <- function(geometry) {
  features <- unclass(geometry)
  seems_wide <- function(g) {
    ends <- range(0, unlist(g, use.names = FALSE))
    ends[2L] - ends[1L] > 350
  }
  has_short_way <- function(ring) any(.tervik_is_short_way(diff(.tervik_vertices(ring))))
  Filter(function(i) any(rapply(features[i], has_short_way, how = "unlist")), which(vapply(features, seems_wide, NA)))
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

# Most maps of the world end at the poles and at 180, where shapes then end too.
.closes_round <- function(pole, crs) {
  xy <- .tervik_project_points(cbind(c(0, 120, 180 - 1e-7, 1e-7 - 180), pole * c(1, 1, 0.99, 0.99)), 4326L, crs)
  isTRUE(all(abs(xy[c(1L, 3L), ] - xy[c(2L, 4L), ]) < 1))
}

# On an Arctic map Antarctica's ring runs round all the rest, but keeps its edge along the far pole, or a vertex there.
.ends_at_pole <- function(g, pole, crs) {
  lonlat <- .tervik_lonlat_at(.tervik_vertices(sf::st_zm(g)), crs)
  lat <- lonlat[-1L, 2L]
  any(lat * pole > 0 & (abs(diff(lonlat[, 1L])) > 359.999 | .is_pole(lat)), na.rm = TRUE)
}

# In degrees no shape can close round a pole, so it is slit from there along 180.
.slit_at_poles <- function(geometry) {
  crs <- sf::st_crs(geometry)
  for (pole in c(-90, 90)[.holds_poles(geometry)]) {
    if (!.closes_round(pole, crs)) next
    tip <- sf::st_point(.tervik_project_points(cbind(0, pole), 4326L, crs))
    meridian <- .tervik_project_box(c(180 - 1e-7, min(pole, -80), 180 + 1e-7, max(pole, 80)), crs)
    slit <- sf::st_union(sf::st_buffer(tip, 1), sf::st_make_valid(sf::st_polygon(list(meridian))))
    round <- lengths(sf::st_intersects(.plane(geometry), tip)) > 0L & sf::st_dimension(geometry) > 0
    round[round] <- !vapply(unclass(geometry)[round], .ends_at_pole, NA, -pole, crs)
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

# Rounding puts some vertices at the rim of a world map just off the globe: up to 20 m bring them back.
.onto_globe <- function(geometry) {
  if (any(.tervik_dimensions(geometry) != "XY")) return(geometry)
  crs <- sf::st_crs(geometry)
  vertices <- .tervik_vertices(geometry)
  is_off <- is.na(.tervik_lonlat_at(vertices, crs)[, 1L])
  vertices[is_off] <- vertices[is_off] * (1 - 1e-6)
  .tervik_rebuild_sfc(.tervik_with_vertices(geometry, vertices), crs)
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
  # With a flat area the part would lose its heights, and no layer can be half flat.
  if (inherits(g, "XYZ")) area <- sf::st_zm(area, drop = FALSE, what = "Z")
  part <- .or_else(operation(g, area)) %||% .or_else(operation(sf::st_make_valid(g), area), g)
  .alike(part, g)
}

# Without the mere points and lines that are left where `g` touched something.
.alike <- function(part, g) {
  pieces <- if (inherits(part, "GEOMETRYCOLLECTION")) unclass(part) else list(part)
  dimension <- sf::st_dimension(g)
  .join(Filter(function(piece) identical(sf::st_dimension(piece), dimension), pieces), class(g)[1L])
}

.join <- function(pieces, dimensions = "XY") {
  if (length(pieces) == 0L) return(sf::st_geometrycollection(dims = dimensions))
  if (length(pieces) == 1L) pieces[[1L]] else do.call(base::c, pieces)
}

# In another CRS a narrow shape may cross itself.
.mended <- function(geometry) {
  crossed <- which(!.or_else(sf::st_is_valid(.plane(geometry)), TRUE))
  geometry[crossed] <- lapply(unclass(geometry)[crossed], function(g) .alike(sf::st_make_valid(g), g))
  geometry
}
