# The tiles of raster layers, and their cache.

.TERVIK_TILE_CACHE_MAX <- 512L
# The warped file has about one pixel per cell, which puts edges up to half a cell off. So many closer levels are
# warped straight from the source.
.TERVIK_SOURCE_ZOOMS <- 6L

.tervik_tile_cache_get <- function(key) {
  .tervik_env$raster_tile_cache[[key]]
}

# The tile that was stored first goes first, however recently it was read.
.tervik_tile_cache_put <- function(key, bytes) {
  cache <- .tervik_env$raster_tile_cache <- .tervik_env$raster_tile_cache %||% new.env(parent = emptyenv())
  keys <- union(.tervik_env$raster_tile_keys, key)
  if (length(keys) > .TERVIK_TILE_CACHE_MAX) {
    rm(list = keys[1L], envir = cache)
    keys <- keys[-1L]
  }
  .tervik_env$raster_tile_keys <- keys
  cache[[key]] <- bytes
}

.tervik_tile_cache_evict <- function(prefix) {
  keys <- .tervik_env$raster_tile_keys
  evicted <- startsWith(keys, prefix)
  if (any(evicted)) rm(list = keys[evicted], envir = .tervik_env$raster_tile_cache)
  .tervik_env$raster_tile_keys <- keys[!evicted]
}

.tervik_raster_blank_tile <- function() {
  .tervik_env$raster_blank_tile <- .tervik_env$raster_blank_tile %||%
    png::writePNG(array(0, c(.TERVIK_TILE_SIZE, .TERVIK_TILE_SIZE, 4L)))
}

.tervik_raster_tile_bbox <- function(z, x, y) {
  span <- 2 * .WEB_MERCATOR_ORIGIN / 2^z
  c(x, -y - 1, x + 1, -y) * span + c(-1, 1, -1, 1) * .WEB_MERCATOR_ORIGIN
}

# A window's cells row by row, one column per band, the last one alpha.
.tervik_raster_read_window <- function(entry, utility, file, options) {
  # A file in GDAL's memory, which every tile writes anew.
  window <- "/vsimem/tervik-tile.tif"
  resampling <- if (entry$symbology$resampling == "bilinear") "bilinear" else "near"
  # One block to a band, and none written in advance, is the quickest to write and read.
  layout <- .tervik_gdal_co("INTERLEAVE=BAND", paste0("BLOCKYSIZE=", .TERVIK_TILE_SIZE), "SPARSE_OK=TRUE")
  options <- c(options, "-r", resampling, "-of", "GTiff", layout)
  suppressWarnings(sf::gdal_utils(utility, file, window, options))
  # Looking up the window's CRS would take longer than reading its cells.
  read <- sf::gdal_read(window, options = "GEOREF_SOURCES=NONE")
  values <- attr(read, "data")
  # With a second holder the cells would be copied.
  attr(read, "data") <- NULL
  attributes(values) <- list(dim = c(.TERVIK_TILE_SIZE^2, length(values) / .TERVIK_TILE_SIZE^2))
  values
}

.tervik_warp_placing <- function(bounds) {
  c("-te", .tervik_plain_decimal(bounds), "-ts", .TERVIK_TILE_SIZE, .TERVIK_TILE_SIZE, "-overwrite")
}

.tervik_raster_read_tile <- function(entry, bounds) {
  # Only a user sets this, in the console, to have tiles cut by another of GDAL's tools.
  if (identical(.tervik_env$raster_tile_backend, "translate")) {
    corners <- .tervik_plain_decimal(bounds[c(1L, 4L, 3L, 2L)])
    options <- c("-projwin", corners, "-outsize", .TERVIK_TILE_SIZE, .TERVIK_TILE_SIZE)
    return(.tervik_raster_read_window(entry, "translate", entry$warped_path, options))
  }
  options <- c(.tervik_warp_placing(bounds), if (entry$source$has_gaps) c("-dstnodata", "nan"))
  .tervik_raster_read_window(entry, "warp", entry$warped_path, options)
}

.tervik_raster_read_source_tile <- function(entry, bounds) {
  options <- c(entry$source$options, "-t_srs", "EPSG:3857", "-et", "0.01", .tervik_warp_placing(bounds))
  .tervik_offline(.tervik_raster_read_window(entry, "warp", entry$source$file, options))
}

# Where the tile meets the warped file, which holds what lies beyond the date line one world further east.
.tervik_raster_windows <- function(entry, bounds) {
  meets <- function(window) all(window[3:4] > entry$bounds3857[1:2], window[1:2] < entry$bounds3857[3:4])
  Filter(meets, list(bounds, bounds + c(2, 0, 2, 0) * .WEB_MERCATOR_ORIGIN))
}

.tervik_raster_render_tile <- function(entry, z, bounds, windows) {
  overlay <- function(below, above) {
    shown <- which(above[, ncol(above)] > 0)
    below[shown, ] <- above[shown, ]
    below
  }
  values <- if (z > entry$warped_zoom) {
    .tervik_raster_read_source_tile(entry, bounds)
  } else {
    Reduce(overlay, lapply(windows, .tervik_raster_read_tile, entry = entry))
  }
  png::writePNG(.tervik_raster_colorize(values, entry))
}

handle_raster_tile <- function(id, z, x, y, query) {
  tile_response <- function(bytes) {
    .raw_response(bytes, "image/png", headers = list("Cache-Control" = "public, max-age=31536000, immutable"))
  }
  entry <- .tervik_env$raster_layers[[id]]
  version <- .query_parameter(query, "v") %||% entry$version
  if (is.null(entry) || version != entry$version) return(.raw_response("Not found", "text/plain", 404L))

  key <- sprintf("%s|%d|%d/%d/%d", id, entry$version, z, x, y)
  bytes <- .tervik_tile_cache_get(key)
  if (!is.null(bytes)) return(tile_response(bytes))
  bounds <- .tervik_raster_tile_bbox(z, x, y)
  windows <- .tervik_raster_windows(entry, bounds)
  if (length(windows) == 0L) return(tile_response(.tervik_raster_blank_tile()))
  bytes <- .or_else(.tervik_raster_render_tile(entry, z, bounds, windows))
  if (is.null(bytes)) return(.raw_response("Tile render failed", "text/plain", 500L))
  .tervik_tile_cache_put(key, bytes)
  tile_response(bytes)
}
