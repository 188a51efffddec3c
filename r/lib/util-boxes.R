# Boxes are c(xmin, ymin, xmax, ymax). Between a layer's CRS and longitude/latitude their edges bend, so a box
# always travels as many points, never as its corners.

.TERVIK_WORLD <- c(-180, -90, 180, 90)

# Points that have no place in the other CRS come back as NA.
.tervik_project_points <- function(xy, from, to) {
  from <- sf::st_crs(from)
  to <- sf::st_crs(to)
  # Where no transformation exists, as from a site's own grid, this raises an error; sf_project would crash R.
  suppressWarnings(.tervik_transform(sf::st_sfc(sf::st_point(xy[1L, ]), crs = from), to))
  projected <- .tervik_offline(sf::sf_project(from, to, xy, keep = TRUE, warn = FALSE))
  projected[!is.finite(projected[, 1L]) | !is.finite(projected[, 2L]), ] <- NA
  projected
}

# Where vertices, as complex numbers, lie in degrees: a row for each, NA for those off the globe.
.tervik_lonlat_at <- function(vertices, crs) {
  .tervik_project_points(cbind(Re(vertices), Im(vertices)), crs, 4326L)
}

.tervik_points_box <- function(xy) {
  c(min(xy[, 1L], na.rm = TRUE), min(xy[, 2L], na.rm = TRUE), max(xy[, 1L], na.rm = TRUE), max(xy[, 2L], na.rm = TRUE))
}

.tervik_box_ring <- function(box, steps = 64L) {
  along <- function(from, to) seq(from, to, length.out = steps + 1L)[-1L]
  cbind(
    c(box[1L], along(box[1L], box[3L]), rep(box[3L], steps), along(box[3L], box[1L]), rep(box[1L], steps)),
    c(box[2L], rep(box[2L], steps), along(box[2L], box[4L]), rep(box[4L], steps), along(box[4L], box[2L]))
  )
}

.tervik_box_overlap <- function(a, b) {
  box <- c(pmax(a[1:2], b[1:2]), pmin(a[3:4], b[3:4]))
  if (all(box[1:2] <= box[3:4])) box
}

# An extent of the CRS in degrees, or NULL when none of it lies on the globe. Across the date line east passes 180.
.tervik_extent_lonlat <- function(extent, crs) {
  .tervik_check_mappable(crs, extent)
  if (is.na(crs) || crs == sf::st_crs(4326L)) return(extent)
  steps <- seq(0, 1, length.out = 33L)
  grid <- cbind(
    rep(extent[1L] + steps * (extent[3L] - extent[1L]), each = length(steps)),
    extent[2L] + steps * (extent[4L] - extent[2L])
  )
  lonlat <- .tervik_project_points(grid, crs, 4326L)
  if (all(is.na(lonlat))) return(NULL)
  if (isTRUE(sf::st_is_longlat(crs))) {
    # A change of datum wraps longitudes that were stored beyond 180.
    lonlat[, 1L] <- lonlat[, 1L] + 360 * round((grid[, 1L] - lonlat[, 1L]) / 360)
    return(.tervik_points_box(lonlat))
  }
  # Corners off the globe: a projection of the whole world or of a hemisphere, whose rim the grid would miss.
  if (anyNA(lonlat)) return(.TERVIK_WORLD)
  box <- .tervik_points_box(lonlat)
  if (box[3L] - box[1L] <= 180) return(box)
  eastward <- range(lonlat[, 1L] %% 360)
  if (diff(eastward) <= 180) return(c(eastward[1L], box[2L], eastward[2L], box[4L]))
  poles <- .tervik_project_points(cbind(0, c(-90, 90)), 4326L, crs)
  holds_pole <- apply(poles, 1L, function(pole) isTRUE(all(pole >= extent[1:2], pole <= extent[3:4])))
  box[c(2L, 4L)][holds_pole] <- c(-90, 90)[holds_pole]
  if (any(holds_pole) || box[3L] - box[1L] > 330) box[c(1L, 3L)] <- c(-180, 180)
  box
}

# What a longitude/latitude view shows of a layer with the given extent, as rings in the layer's CRS: NULL when it
# shows all of the layer, an empty list when nothing. The view is first cut to the layer's surroundings, because
# most projections are nonsense far from their home.
.tervik_view_in_crs <- function(view, crs, extent) {
  if (is.na(crs) && !.tervik_can_be_degrees(extent)) return(list(.tervik_box_ring(view, steps = 1L)))
  home <- .tervik_extent_lonlat(extent, crs) %||% .TERVIK_WORLD
  if (view[3L] < view[1L]) view[3L] <- view[3L] + 360
  if (view[3L] - view[1L] >= 360) view[c(1L, 3L)] <- home[c(1L, 3L)] + c(-1, 1)
  # The map repeats the world sideways, so the view may lie any number of turns away.
  turns <- round((home[1L] + home[3L] - view[1L] - view[3L]) / 720) + -1:1
  views <- lapply(turns, function(turn) view + c(360, 0, 360, 0) * turn)
  if (any(vapply(views, function(v) all(v[1:2] <= home[1:2], v[3:4] >= home[3:4]), NA))) return(NULL)

  in_degrees <- is.na(crs) || crs == sf::st_crs(4326L)
  around <- home + c(-1, -1, 1, 1) * (0.05 * (home[3:4] - home[1:2]) + 0.01)
  globe <- c(-180, -90, if (home[3L] > 180) 360 else 180, 90)
  if (!in_degrees) around <- .tervik_box_overlap(around, globe) %||% around
  parts <- Filter(Negate(is.null), lapply(views, .tervik_box_overlap, around))
  if (in_degrees) return(lapply(parts, .tervik_box_ring, steps = 1L))
  Filter(Negate(is.null), lapply(parts, .tervik_project_box, crs))
}

.tervik_project_box <- function(box, crs) {
  lonlat <- .tervik_box_ring(box)
  ring <- .tervik_project_points(lonlat, 4326L, crs)
  if (isTRUE(sf::st_is_longlat(crs))) ring[, 1L] <- ring[, 1L] + 360 * round((lonlat[, 1L] - ring[, 1L]) / 360)
  ring <- ring[!is.na(ring[, 1L]), , drop = FALSE]
  if (nrow(ring) >= 3L) rbind(ring, ring[1L, ])
}

# Which geometries meet one of the rings. Tested in the plane: on the sphere one invalid polygon fails the whole
# call, and the edges of a wide box are great circles.
.tervik_meets_rings <- function(geometry, rings) {
  area <- sf::st_sfc(lapply(rings, function(ring) sf::st_polygon(list(ring))))
  .tervik_meets_area(.plane(.tervik_flatten(geometry)), area)
}

# One geometry that GEOS cannot even read (an open ring, a line of one point) fails the whole call too. Halving finds
# it, and it gets the benefit of the doubt.
.tervik_meets_area <- function(geometry, area) {
  found <- .or_else(sf::st_intersects(area, geometry))
  if (!is.null(found)) return(seq_along(geometry) %in% unlist(found))
  if (length(geometry) <= 1L) return(rep(TRUE, length(geometry)))
  half <- seq_len(length(geometry) %/% 2L)
  c(.tervik_meets_area(geometry[half], area), .tervik_meets_area(geometry[-half], area))
}
