# Rasters of the session as map layers: the registry and its routes.

# Tiles are cached as immutable, so an id's versions go on counting even after its layer was dropped.
.tervik_next_raster_version <- function(id) {
  versions <- .tervik_env$raster_versions %||% list()
  versions[[id]] <- (versions[[id]] %||% 0L) + 1L
  .tervik_env$raster_versions <- versions
  versions[[id]]
}

.tervik_raster_drop_layer <- function(id) {
  entry <- .tervik_env$raster_layers[[id]]
  if (is.null(entry)) return(invisible())
  .tervik_tile_cache_evict(paste0(id, "|"))
  .tervik_raster_unlink(c(entry$warped_path, entry$copy_path))
  .tervik_env$raster_layers[[id]] <- NULL
}

.tervik_raster_reset <- function() {
  for (id in names(.tervik_env$raster_layers)) .tervik_raster_drop_layer(id)
}

# The sample in a fingerprint misses most changes of single cells, but they give a raster in memory a new identity.
.tervik_raster_is_current <- function(entry) {
  object <- .tervik_raster_object(entry$name, entry$env_name)
  # To convert one in memory may take seconds.
  if (.is_old_raster(object) && raster::inMemory(object)) return(identical(object, entry$object))
  raster <- .tervik_raster_resolve(entry$name, entry$env_name)
  identical(.tervik_raster_fingerprint(raster), entry$fingerprint) &&
    (!any(terra::inMemory(raster)) || identical(object, entry$object))
}

.tervik_raster_check_stale <- function() {
  for (id in names(.tervik_env$raster_layers)) {
    if (.or_else(.tervik_raster_is_current(.tervik_env$raster_layers[[id]]), FALSE)) next
    .tervik_raster_drop_layer(id)
    broadcast_system(list(type = "raster_layer_invalidated", data = list(layerId = id)))
  }
}

# Answers with the fields that `fields(raster, name, env_name)` gives for the raster named in the request.
.tervik_raster_reply <- function(body, fields) {
  .reply_or_error({
    missing <- Filter(function(package) !requireNamespace(package, quietly = TRUE), c("terra", "sf", "png"))
    if (length(missing) > 0L) stop("Raster support requires: ", toString(missing), ". Install via the Packages panel.")
    if (!.is_text(body[["name"]])) stop("name is required")
    env_name <- body[["envName"]] %||% ".GlobalEnv"
    raster <- .tervik_raster_resolve(body[["name"]], env_name)
    json_response(c(list(success = TRUE), fields(raster, body[["name"]], env_name)))
  })
}

handle_raster_info <- function(body) {
  .tervik_raster_reply(body, function(raster, name, env_name) {
    list(
      isOld = .is_old_raster(.tervik_raster_object(name, env_name)),
      bands = .tervik_raster_stats(raster), nbands = terra::nlyr(raster),
      nrow = terra::nrow(raster), ncol = terra::ncol(raster), resolution = terra::res(raster),
      dtype = .tervik_raster_dtypes(raster)[1L], crs = .tervik_short_crs(raster),
      extent4326 = .tervik_raster_ext_4326(raster), nodata = .tervik_raster_nodata(raster),
      approx = terra::ncell(raster) > .TERVIK_RASTER_SAMPLE
    )
  })
}

# A warp whose overviews are averages holds values of no category, so it cannot be restyled as categories.
.tervik_raster_can_restyle <- function(entry, name, env_name, categorical) {
  identical(entry$name, name) && identical(entry$env_name, env_name) && (entry$categorical || !categorical) &&
    file.exists(entry$warped_path) && .tervik_raster_is_current(entry)
}

.tervik_raster_new_layer <- function(id, raster, name, env_name, categorical) {
  .tervik_raster_drop_layer(id)
  sample <- .tervik_raster_sample_values(raster)
  stats <- .tervik_raster_stats(raster, sample)
  bounds <- .tervik_raster_ext_3857(raster)
  if (is.null(bounds)) stop("Could not project the raster extent to EPSG:3857", call. = FALSE)
  path <- file.path(.tervik_raster_dir(), paste0(id, ".tif"))
  copy <- .tervik_raster_tempfile("copy-")
  on.exit(if (is.null(.tervik_env$raster_layers[[id]])) .tervik_raster_unlink(c(path, copy)))
  source <- .tervik_raster_source(raster, copy, sample)
  .tervik_raster_warp_3857(source, path, bounds, categorical)
  warped <- terra::rast(path)
  .tervik_env$raster_layers[[id]] <- list(
    name = name, env_name = env_name, object = .tervik_raster_object(name, env_name),
    fingerprint = .tervik_raster_fingerprint(raster), stats = stats, sample = sample,
    warped_path = path, warped = warped, warped_zoom = .tervik_raster_maxzoom(warped),
    source = source, copy_path = copy, categorical = categorical,
    bounds3857 = bounds, bounds4326 = .tervik_raster_ext_4326(raster), version = 0L
  )
}

.tervik_raster_maxzoom <- function(warped) {
  zoom <- ceiling(log2(2 * .WEB_MERCATOR_ORIGIN / (.TERVIK_TILE_SIZE * .or_else(terra::xres(warped), NA))))
  if (is.finite(zoom)) as.integer(.tervik_clamp(zoom, 0, 24)) else 22L
}

handle_raster_register <- function(body) {
  .tervik_raster_reply(body, function(raster, name, env_name) {
    id <- body[["layerId"]]
    # The id names a file.
    if (!.is_text(id) || !grepl("\\A[A-Za-z0-9_-]+\\z", id, perl = TRUE)) id <- .random_id("rl_")
    symbology <- body[["symbology"]]
    categorical <- identical(symbology[["mode"]], "categorical") || any(terra::is.factor(raster))
    entry <- .tervik_env$raster_layers[[id]]
    if (!.tervik_raster_can_restyle(entry, name, env_name, categorical)) {
      entry <- .tervik_raster_new_layer(id, raster, name, env_name, categorical)
    }
    style <- withCallingHandlers(
      .tervik_raster_resolve_style(symbology, entry$stats, entry$sample),
      error = function(e) if (entry$version == 0L) .tervik_raster_drop_layer(id)
    )
    entry[names(style)] <- style
    entry$version <- .tervik_next_raster_version(id)
    .tervik_tile_cache_evict(paste0(id, "|"))
    .tervik_env$raster_layers[[id]] <- entry
    list(
      layerId = id, version = entry$version,
      tileUrl = sprintf("/raster/tile/%s/{z}/{x}/{y}.png?v=%d", id, entry$version),
      bounds4326 = entry$bounds4326, minzoom = 0, maxzoom = min(entry$warped_zoom + .TERVIK_SOURCE_ZOOMS, 24L),
      bands = entry$stats, nbands = length(entry$stats), stretch = lapply(entry$stretch[c("lo", "hi")], as.list)
    )
  })
}

handle_raster_unregister <- function(body) {
  .reply_or_error({
    if (.is_text(body[["layerId"]])) .tervik_raster_drop_layer(body[["layerId"]])
    ok_response()
  })
}

handle_raster_histogram <- function(body) {
  .tervik_raster_reply(body, function(raster, ...) {
    band <- .tervik_clamp(as.integer(body[["band"]] %||% 1L), 1L, terra::nlyr(raster))
    values <- .tervik_finite(.tervik_raster_sample_values(raster[[band]]))
    bins <- .tervik_clamp(as.integer(body[["bins"]] %||% 48L), 8L, 256L)
    histogram <- if (length(values) > 0L) graphics::hist(values, bins, plot = FALSE)
    list(breaks = as.list(histogram$breaks), counts = as.list(histogram$counts))
  })
}

.tervik_raster_cell_at <- function(raster, lng, lat) {
  point <- .tervik_project_points(cbind((lng + 180) %% 360 - 180, lat), 4326L, terra::crs(raster))
  if (anyNA(point)) return(NA)
  # A raster in degrees may count its longitudes from 0 to 360.
  turns <- if (isTRUE(terra::is.lonlat(raster))) c(0, 360, -360) else 0
  cells <- terra::cellFromXY(raster, cbind(point[1L] + turns, point[2L]))
  cells[!is.na(cells)][1L]
}

handle_raster_value <- function(body) {
  .tervik_raster_reply(body, function(raster, ...) {
    is_number <- function(x) is.numeric(x) && is.finite(x)
    if (!is_number(body[["lng"]]) || !is_number(body[["lat"]])) stop("lng/lat are required")
    cell <- .tervik_raster_cell_at(raster, body[["lng"]], body[["lat"]])
    values <- if (!is.na(cell)) terra::extract(raster, cell)
    list(bands = lapply(seq_len(terra::nlyr(raster)), function(band) {
      name <- names(raster)[band]
      value <- values[[band]] %||% NA
      list(name = if (nzchar(name)) name else paste("band", band), value = if (!is.na(value)) format(value))
    }))
  })
}
