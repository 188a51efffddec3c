# Reading SDMX services, for the code that the data import generates.

tervik_read_sdmx <- function(url, last_n_obs = NULL, first_n_obs = NULL, timeout = 300) {
  stop("Reading SDMX services is not available yet", call. = FALSE)
}
