# Vertices on their way to the map, which knows only degrees, and back. A vertex is a complex number here, so that
# `match` finds one exactly.

# All vertices of a flat geometry, or of a list of them, in order.
.tervik_vertices <- function(geometry) {
  of_part <- function(xy) {
    n <- length(xy) %/% 2L
    complex(real = xy[seq_len(n)], imaginary = xy[n + seq_len(n)])
  }
  as.complex(rapply(list(unclass(geometry)), function(xy) of_part(unclass(xy)), how = "unlist"))
}

.tervik_with_vertices <- function(geometry, vertices) {
  used <- 0L
  refill <- function(part) {
    if (is.list(part)) {
      filled <- lapply(unclass(part), refill)
    } else {
      own <- vertices[used + seq_len(length(part) %/% 2L)]
      used <<- used + length(own)
      filled <- c(Re(own), Im(own))
    }
    `attributes<-`(filled, attributes(part))
  }
  refill(geometry)
}

# The very numbers that the map gets for these vertices; NA for all when one has no place on the globe.
.tervik_vertices_lonlat <- function(vertices, crs) {
  if (length(vertices) == 0L) return(vertices)
  points <- sf::st_sfc(sf::st_multipoint(cbind(Re(vertices), Im(vertices))), crs = crs)
  lonlat <- .tervik_vertices(.tervik_to_lonlat(points))
  if (length(lonlat) == length(vertices)) lonlat else rep(NA_complex_, length(vertices))
}

.tervik_is_projected <- function(crs) {
  !is.na(crs) && !isTRUE(sf::st_is_longlat(crs))
}

# Flat geometries in degrees. A projected one that crosses the date line goes on past 180 instead of round the world;
# in a layer of degrees such an edge may be meant.
.tervik_for_map <- function(geometry) {
  lonlat <- .tervik_to_lonlat(geometry)
  if (!.tervik_is_projected(sf::st_crs(geometry))) return(lonlat)
  placed <- .tervik_past_180(lonlat, geometry)
  if (!isTRUE(sf::st_bbox(placed)[[3L]] > .TERVIK_MAP_END)) return(placed)
  .tervik_rebuild_sfc(.mapply(.tervik_onto_map, list(unclass(placed), unclass(lonlat)), NULL), sf::st_crs(lonlat))
}

# The map repeats the world once to either side.
.TERVIK_MAP_END <- 540

# Parts that lie round a pole need not stand side by side. What is too long by itself stays as it was.
.tervik_onto_map <- function(placed, lonlat) {
  ends_on_map <- function(g) !any(Re(.tervik_vertices(g)) > .TERVIK_MAP_END, na.rm = TRUE)
  sent <- .tervik_vertices(lonlat)
  home <- .tervik_vertices(.tervik_bring_home(placed))
  # Turns there and back round a longitude, and Save would no longer find its vertex.
  home <- .tervik_with_vertices(placed, sent + 360 * round(Re(home - sent) / 360))
  Find(ends_on_map, list(placed, home)) %||% lonlat
}

# Each part by whole turns to where its west end lies within 180.
.tervik_bring_home <- function(geometry) {
  vertices <- .tervik_vertices(geometry)
  west <- stats::ave(Re(vertices), .tervik_parts(geometry), FUN = min)
  .tervik_with_vertices(geometry, vertices - 360 * ceiling((west - 180) / 360))
}

# For each vertex, the number of the point, line or polygon that it belongs to.
.tervik_parts <- function(geometry) {
  if (inherits(geometry, "MULTIPOINT")) return(seq_len(nrow(geometry)))
  has_parts <- grepl("^MULTI|COLLECTION", class(geometry)[2L])
  counts <- lengths(lapply(if (has_parts) unclass(geometry) else list(geometry), .tervik_vertices))
  rep(as.numeric(seq_along(counts)), counts)
}

.tervik_past_180 <- function(lonlat, stored) {
  is_wide <- isTRUE(diff(sf::st_bbox(lonlat)[c(1L, 3L)]) > 180)
  if (!is_wide || inherits(stored, "sfc_POINT")) return(lonlat)
  unwrapped <- .mapply(.tervik_unwrap, list(unclass(lonlat), unclass(stored)), list(sf::st_crs(stored)))
  .tervik_rebuild_sfc(unwrapped, sf::st_crs(lonlat))
}

# An edge in degrees that goes nearly round the world means the short way across 180, unless it follows a parallel: that
# is how a box round data from all over the world is drawn.
.tervik_is_short_way <- function(steps) abs(Re(steps)) > 350 & Im(steps) != 0

.TERVIK_AREAS <- c("POLYGON", "MULTIPOLYGON", "CURVEPOLYGON", "MULTISURFACE")

# `open`: a ring round a pole may end a turn away from its start.
.tervik_unwrap <- function(lonlat, stored, crs, open = FALSE) {
  vertices <- .tervik_vertices(lonlat)
  steps <- diff(vertices)
  jumps <- which(abs(Re(steps)) > 180)
  if (length(jumps) == 0L) return(lonlat)
  stored <- .tervik_vertices(stored)
  if (length(stored) != length(vertices)) return(lonlat)
  if (.tervik_is_projected(crs)) {
    # On a map of the world an edge may really be that long: its middle tells.
    middles <- Re(.tervik_vertices_lonlat((stored[jumps] + stored[jumps + 1L]) / 2, crs))
    along <- (middles - Re(vertices[jumps])) / Re(steps[jumps])
    crossings <- jumps[which(abs(along - 0.5) > 0.49)]
  } else {
    crossings <- which(.tervik_is_short_way(steps))
  }
  turns <- cumsum(c(0, replace(numeric(length(steps)), crossings, -sign(Re(steps[crossings])))))
  if (!open && inherits(lonlat, .TERVIK_AREAS)) {
    place <- match(stored, stored) + length(stored) * .tervik_parts(lonlat)
    if (any(turns != turns[match(place, place)])) return(lonlat)
  }
  .tervik_with_vertices(lonlat, vertices + 360 * (turns - min(turns)))
}

.tervik_parse_edits <- function(wkt) {
  .or_else(suppressWarnings(sf::st_as_sfc(wkt))) %||% stop("An edit holds no valid WKT", call. = FALSE)
}

.tervik_needs_transform <- function(crs) {
  !is.na(crs) && crs != sf::st_crs(4326L)
}

# The `edits`, which are in degrees, as a list of geometries for the `rows` of `stored`. The way through degrees and
# back shifts every vertex a little, which would open shared borders. So a vertex that is one that the map was sent
# gets the stored coordinates again: its own row's, else a neighbour's.
.tervik_place_edits <- function(edits, stored, rows) {
  crs <- sf::st_crs(stored)
  placed <- .tervik_transform(sf::st_set_crs(edits, 4326L), crs)
  drawn <- lapply(edits, .tervik_vertices)
  # What cannot be transformed comes back empty.
  count <- function(geometries) vapply(geometries, function(g) sum(is.finite(unlist(g))), 0)
  if (any(count(placed) != count(edits))) stop("An edit has no place in the layer's CRS", call. = FALSE)

  own <- lapply(unclass(stored)[rows], .tervik_vertices)
  known <- c(unlist(own), .tervik_vertices_near(stored, sf::st_bbox(placed)))
  owner <- rep(seq_along(own), lengths(own))
  usable <- is.finite(known)
  sent <- replace(known, usable, .tervik_vertices_lonlat(known[usable], crs))
  find <- function(vertices, among) {
    among[(match(vertices, c(sent[among], sent[among] + 360), incomparables = NA) - 1L) %% length(among) + 1L]
  }
  anywhere <- utils::relist(find(unlist(drawn), seq_along(sent)), drawn)
  lapply(seq_along(edits), function(i) {
    hits <- find(drawn[[i]], which(owner == i))
    hits <- ifelse(is.na(hits), anywhere[[i]], hits)
    .tervik_with_vertices(placed[[i]], ifelse(is.na(hits), .tervik_vertices(placed[[i]]), known[hits]))
  })
}

# The margin is wider than any change of datum misses by on its way back.
.tervik_vertices_near <- function(geometry, box) {
  margin <- if (.tervik_is_projected(sf::st_crs(geometry))) 1000 else 0.01
  vertices <- .tervik_vertices(geometry)
  within <- function(values, ends) values >= ends[[1L]] - margin & values <= ends[[2L]] + margin
  vertices[which(within(Re(vertices), box[c(1L, 3L)]) & within(Im(vertices), box[c(2L, 4L)]))]
}
