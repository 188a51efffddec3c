# Reading WCS coverages, for the code that the data import generates.

tervik_read_wcs <- function(base_url, coverage_id, bbox = NULL, bbox_sr = 4326, size = 2048L) {
  stop("Reading WCS coverages is not available yet", call. = FALSE)
}
