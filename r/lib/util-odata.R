# Reading OData services, for the code that the data import generates.

tervik_read_odata <- function(base_url, filter = NULL, select = NULL, max_records = 5000L, page_size = 1000L,
                              timeout = 300) {
  .reader_require("httr2", "jsonlite")
  narrowing <- Filter(function(text) isTRUE(nzchar(text)), list(`$filter` = filter, `$select` = select))
  pages <- list()
  skip <- 0
  while ((wanted <- min(page_size, max_records - skip)) > 0) {
    url <- .reader_url(base_url, c(list(`$top` = wanted, `$skip` = skip, `$format` = "json"), narrowing))
    request <- httr2::req_retry(.reader_request(url, timeout), max_tries = 3)
    text <- .reader_text(request)
    reply <- .reader_json(text, simplify = TRUE)
    # Some services refuse with success, and the pages before would pass for all there is.
    if (!"value" %in% names(reply)) .reader_stop("The server sent no table: ", .reader_shorten(.refusal_text(text)))
    page <- as.data.frame(reply[["value"]], stringsAsFactors = FALSE)
    if (nrow(page) == 0L) break
    pages[[length(pages) + 1L]] <- page
    skip <- skip + nrow(page)
    # A service may send fewer than it is asked for; it then says that there are more.
    if (nrow(page) < wanted && is.null(reply[["@odata.nextLink"]])) break
  }
  tervik_bind_pages(pages)
}
