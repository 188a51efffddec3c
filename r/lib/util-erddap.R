# Reading ERDDAP grids, for the code that the data import generates.

tervik_read_erddap_grid <- function(base_url, dataset_id, variable, bbox = NULL, time = "last", size = 2048L) {
  stop("Reading ERDDAP grids is not available yet", call. = FALSE)
}
