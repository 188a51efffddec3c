# Reading STAC catalogues, for the code that the data import generates.

tervik_read_stac <- function(search_url, body, max_items = 5000L, page_size = 500L, min_page = 25L) {
  stop("Reading STAC catalogues is not available yet", call. = FALSE)
}

tervik_read_stac_rasters <- function(search_url, body, asset, max_items = 1L) {
  stop("Reading STAC catalogues is not available yet", call. = FALSE)
}
