# Reading OGC API Features, for the code that the data import generates.

tervik_read_ogcapi <- function(items_url, max_items = 5000L) {
  .reader_require("httr2", "sf", "jsonlite")
  pages <- list()
  count <- 0L
  url <- items_url
  while (!is.null(url) && count < max_items) {
    page <- .ogcapi_page(.ogcapi_request(url))
    if (page$count == 0L) break
    pages <- c(pages, list(.reader_read_features(page$text)))
    count <- count + page$count
    url <- .reader_next_link(page$parsed, url)$href
  }
  .reader_bind_features(pages, max_items, crs_if_empty = 4326L)
}

.ogcapi_request <- function(url) .reader_request(url, accept = "application/geo+json, application/json")

# A page of items, STAC's too: its `text`, the `parsed` reply and the `count` of its features.
.ogcapi_page <- function(request) {
  text <- .reader_text(request)
  parsed <- .reader_json(text)
  features <- parsed[["features"]]
  if (!is.list(features)) .reader_stop("The server's reply is no feature collection: ", substr(text, 1L, 300L))
  list(text = text, parsed = parsed, count = length(features))
}
