# Reading SDMX services, for the code that the data import generates.

tervik_read_sdmx <- function(url, last_n_obs = NULL, first_n_obs = NULL, timeout = 300) {
  .reader_require("httr2")
  counts <- Filter(Negate(is.null), list(lastNObservations = last_n_obs, firstNObservations = first_n_obs))
  url <- .reader_url(url, lapply(counts, as.integer))
  text <- .reader_text(.reader_request(url, timeout, accept = "application/vnd.sdmx.data+csv, text/csv"))
  if (!grepl("[^[:space:]]", text)) .reader_stop("SDMX server returned an empty response.")
  # Some services refuse with success, or know only XML. Either would read as a table.
  if (grepl("^\\s*[<{]", text)) {
    .reader_stop("The server sent no table: ", .reader_shorten(.refusal_text(substr(text, 1L, 1e5))))
  }

  # Codes only look like other things: "F" is female, "NA" Namibia, and "01" is not 1.
  table <- utils::read.csv(text = text, check.names = FALSE, colClasses = "character", na.strings = "")
  if ("OBS_VALUE" %in% names(table)) table$OBS_VALUE <- .reader_as_numbers(table$OBS_VALUE)
  table
}
