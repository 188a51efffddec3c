# Reading WMS layers, for the code that the data import generates.

tervik_read_wms <- function(base_url, layer, bbox, size = 2048L, format = "image/png", time = NULL, max_tiles = 64L) {
  stop("Reading WMS layers is not available yet", call. = FALSE)
}
