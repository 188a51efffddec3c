# The tiles of raster layers, and their cache.

.TERVIK_TILE_CACHE_MAX <- 512L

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

# The tile's cells row by row, one column per band of the warped file.
.tervik_raster_read_tile <- function(entry, bounds) {
  # A file in GDAL's memory, which every tile writes anew.
  window <- "/vsimem/tervik-tile.tif"
  size <- rep(.TERVIK_TILE_SIZE, 2L)
  translate <- identical(.tervik_env$raster_tile_backend, "translate")
  placing <- if (translate) {
    c("-projwin", .tervik_plain_decimal(bounds[c(1L, 4L, 3L, 2L)]), "-outsize", size)
  } else {
    c("-te", .tervik_plain_decimal(bounds), "-ts", size, "-overwrite", if (entry$has_gaps) c("-dstnodata", "nan"))
  }
  resampling <- if (entry$symbology$resampling == "bilinear") "bilinear" else "near"
  options <- c(placing, "-r", resampling, "-of", "GTiff", "-co", "COMPRESS=NONE")
  suppressWarnings(sf::gdal_utils(if (translate) "translate" else "warp", entry$warped_path, window, options))
  # Looking up the window's CRS would take longer than reading its cells.
  values <- attr(sf::gdal_read(window, options = "GEOREF_SOURCES=NONE"), "data")
  attributes(values) <- list(dim = c(prod(size), length(values) / prod(size)))
  values
}

.tervik_raster_render_tile <- function(entry, bounds) {
  png::writePNG(.tervik_raster_colorize(.tervik_raster_read_tile(entry, bounds), entry))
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
  if (any(bounds[3:4] <= entry$bounds3857[1:2], bounds[1:2] >= entry$bounds3857[3:4])) {
    return(tile_response(.tervik_raster_blank_tile()))
  }
  bytes <- .or_else(.tervik_raster_render_tile(entry, bounds))
  if (is.null(bytes)) return(.raw_response("Tile render failed", "text/plain", 500L))
  .tervik_tile_cache_put(key, bytes)
  tile_response(bytes)
}
