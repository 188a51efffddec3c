# The session's spatial objects for the map, and two functions that generated code calls.
# Callers read failures from the body, so they are answered with status 200.

.SPATIAL_CLASSES <- c("sf", "sfc", "sfg", "geos_geometry", "SpatRaster")

handle_spatial_list <- function() {
  .reply_or_error(status = 200L, .success_response(objects = .spatial_objects(globalenv(), NULL, list(globalenv()))))
}

# The spatial objects of `env` and of the plain environments in it; `path` names the way to `env`.
.spatial_objects <- function(env, path, visited) {
  values <- .env_values(env)
  env_name <- if (length(path) == 0L) ".GlobalEnv" else paste(path, collapse = "$")
  found <- list()
  for (name in names(values)[vapply(values, is.object, NA)]) {
    info <- .or_else(.spatial_info(values[[name]]))
    if (!is.null(info)) found <- c(found, list(c(list(name = name, envName = env_name), info)))
  }
  if (length(path) >= .LISTING_DEPTH) return(found)
  for (name in names(values)[vapply(values, function(x) is.environment(x) && !is.object(x), NA)]) {
    inner <- values[[name]]
    if (any(vapply(visited, identical, NA, inner))) next
    found <- c(found, .spatial_objects(inner, c(path, deparse1(as.name(name), backtick = TRUE)), c(visited, inner)))
  }
  found
}

# Of the raster package, without converting the cells.
.old_raster_info <- function(x) {
  outline <- raster::raster(x)
  list(
    class = .first_class(x), nBands = raster::nlayers(x), dims = dim(outline)[1:2],
    crs = .tervik_short_crs(terra::rast(outline))
  )
}

.spatial_info <- function(x) {
  if (.is_old_raster(x)) return(.old_raster_info(x))
  class <- intersect(.SPATIAL_CLASSES, class(x))[1L]
  if (is.na(class)) return(NULL)
  if (class == "SpatRaster") {
    dims <- c(terra::nrow(x), terra::ncol(x))
    info <- list(class = class, nBands = terra::nlyr(x), dims = dims, crs = .tervik_short_crs(x))
    return(c(
      info, isUint32 = if (.tervik_raster_has_uint32(x)) TRUE, mergesGaps = if (.has_old_terra()) TRUE
    ))
  }
  if (class == "geos_geometry") {
    types <- setdiff(toupper(geos::geos_type(x)), NA)
    type <- if (length(types) == 1L) types else "GEOMETRY"
    crs <- .or_else(.tervik_short_crs(attr(x, "crs") %||% NA), NA)
    return(list(class = class, geometryType = type, nFeatures = length(x), crs = crs))
  }
  geometry <- .tervik_as_sfc(x)
  type <- sub("^sfc_", "", .first_class(geometry))
  info <- list(class = class, geometryType = type, nFeatures = length(geometry), crs = .tervik_short_crs(geometry))
  # The type of a mixed column doesn't tell that an arc was drawn into it.
  c(
    info, sfColumn = attr(x, "sf_column"), hasCurves = if (any(.tervik_is_curved(geometry))) TRUE,
    isGrouped = if (inherits(x, c("grouped_df", "rowwise_df"))) TRUE
  )
}

.geometry_columns <- function(frame) which(vapply(frame, inherits, NA, c("sfc", "geos_geometry")))

# A table that isn't an sf object may still have a geometry column, of sf or of geos.
.spatial_geometry <- function(x, column = NULL) {
  if (!is.data.frame(x)) return(x)
  if (!.is_text(column)) column <- attr(x, "sf_column") %||% names(.geometry_columns(x))[1L]
  if (is.na(column)) stop("The object has no geometry column")
  .follow_steps(x, column)
}

# The objects whose features the window holds, by stamp. Keeping one costs little while the user keeps it too.
.forget_changed_objects <- function() {
  for (stamp in names(.tervik_env$sent_objects)) {
    sent <- .tervik_env$sent_objects[[stamp]]
    now <- .or_else(.requested_object(sent$request))
    .tervik_env$sent_objects[[stamp]] <- if (identical(now, sent$object)) replace(sent, "object", list(now))
  }
}

# All that an object's features are made from.
.feature_parts <- function(x) {
  if (!is.data.frame(x)) return(list(x))
  c(list(names(x), class(x), attr(x, "sf_column")), unname(as.list(x)))
}

# Stays as it is when `x` is changed in place, which data.table's functions do to any table. Of a geometry only its place
# in the list is copied.
.shallow_copy <- function(x) {
  if (isS4(x)) x else `attributes<-`(.subset(x, seq_along(unclass(x))), attributes(x))
}

# The same stamp for as long as the object stays the same.
.stamp_of <- function(x, body) {
  request <- body[intersect(c("name", "accessPath", "envName"), names(body))]
  parts <- .feature_parts(x)
  for (stamp in names(.tervik_env$sent_objects)) {
    sent <- .tervik_env$sent_objects[[stamp]]
    if (!identical(sent$request, request)) next
    if (identical(sent$parts, parts)) return(stamp)
    .tervik_env$sent_objects[[stamp]] <- NULL
  }
  .tervik_env$stamp_seq <- (.tervik_env$stamp_seq %||% 0L) + 1L
  stamp <- paste0(.epoch_ms(), "_", .tervik_env$stamp_seq)
  .tervik_env$sent_objects[[stamp]] <- list(request = request, object = x, parts = lapply(parts, .shallow_copy))
  stamp
}

# Without features when the request names the stamp that they would have.
handle_spatial_geojson <- function(body) {
  .reply_or_error(status = 200L, {
    x <- .requested_object(body)
    stamp <- .stamp_of(x, body)
    if (identical(stamp, body[["stamp"]])) return(.success_response(stamp = stamp))
    if (is.data.frame(x) && !inherits(x, "sf")) {
      geometry <- .tervik_as_sfc(.spatial_geometry(x))
      x <- as.data.frame(x)[-.geometry_columns(x)]
      x <- sf::st_sf(replace(x, ".geometry", list(geometry)))
    }
    .success_response(geojson = .tervik_geojson(x), stamp = stamp)
  })
}

handle_spatial_wkt <- function(body) {
  .reply_or_error(status = 200L, {
    geometry <- .spatial_geometry(.requested_object(body), body[["column"]])
    loadNamespace(if (inherits(geometry, "geos_geometry")) "geos" else "sf")
    if (inherits(geometry, "sfg")) geometry <- sf::st_sfc(geometry)
    row <- .required(body, "row")
    if (row < 0 || row >= length(geometry)) stop("Row ", row, " is out of range")
    .success_response(wkt = .tervik_lonlat_wkt(geometry[row + 1L]))
  })
}

# `x` with straight segments in place of its curves, which GEOS can't compute with.
tervik_linearize <- function(x) {
  if (inherits(x, "sfg")) return(.tervik_straighten(sf::st_sfc(x))[[1L]])
  if (inherits(x, "sfc")) return(.tervik_straighten(x))
  if (is.data.frame(x)) {
    for (column in names(x)[vapply(x, inherits, NA, "sfc")]) x[[column]] <- .tervik_straighten(x[[column]])
  }
  x
}

# Whether sf::st_cast() alone does what tervik_cast() does.
.casts_plainly <- function(x, to) {
  geometry <- sf::st_geometry(x)
  if (to == "POINT" || inherits(geometry, c("sfc_GEOMETRY", "sfc_GEOMETRYCOLLECTION"))) return(FALSE)
  # sf's own count of empty shapes is out of date once a shape was replaced.
  if (inherits(geometry, "sfc_POINT")) !anyNA(unclass(geometry), recursive = TRUE) else all(lengths(unclass(geometry)) > 0L)
}

# `x` with geometries of the type `to`. sf takes the row of an empty geometry for that of its neighbour.
tervik_cast <- function(x, to) {
  cast <- function(layer) {
    # Of mixed types sf would keep only first parts, so they become one type.
    layer <- sf::st_cast(layer)
    # On the way from several lines to their points sf loses count of the rows.
    if (to == "POINT" && inherits(sf::st_geometry(layer), "sfc_MULTILINESTRING")) layer <- sf::st_cast(layer, "MULTIPOINT")
    sf::st_cast(layer, to)
  }
  empty <- which(sf::st_is_empty(x))
  if (length(empty) == 0L) return(cast(x))
  full <- setdiff(seq_along(sf::st_geometry(x)), empty)
  parts <- sf::st_sf(row = full, geometry = sf::st_geometry(x)[full])
  if (length(full) > 0L) parts <- cast(parts)
  # In other dimensions than its neighbours' it would garble them.
  dimensions <- sub("XY", "", .tervik_dimensions(sf::st_geometry(x)[c(full, empty)])[1L])
  blank <- sf::st_as_sfc(paste(to, dimensions, "EMPTY"))[[1L]]
  rows <- c(parts$row, empty)
  geometry <- c(unclass(sf::st_geometry(parts)), rep(list(blank), length(empty)))
  sorted <- .tervik_rebuild_sfc(geometry[order(rows)], sf::st_crs(x))
  if (is.data.frame(x)) sf::st_set_geometry(x[sort(rows), ], sorted) else sorted
}
