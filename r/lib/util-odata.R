# Reading OData services, for the code that the data import generates.

tervik_read_odata <- function(base_url, filter = NULL, select = NULL, max_records = 5000L, page_size = 1000L,
                              timeout = 300) {
  stop("Reading OData services is not available yet", call. = FALSE)
}
