# Reading Web Feature Services, for the code that the data import generates.

# `url` is a GetFeature request for `max_features` as GeoJSON; `count_default` is the most that the server ever sends.
tervik_read_wfs <- function(url, max_features = Inf, count_default = NULL, timeout = 300) {
  .reader_require("httr2", "sf")
  text <- .reader_text(.reader_request(url, timeout))
  if (!grepl("^\\s*[{]", text, perl = TRUE, useBytes = TRUE)) {
    .reader_stop("The WFS server sent no GeoJSON: ", .reader_shorten(.reader_plain_text(substr(text, 1L, 1e5))))
  }
  features <- .reader_read_features(text)

  sent <- nrow(features)
  if (sent < max_features && (isTRUE(.wfs_number_matched(text) > sent) || isTRUE(sent == count_default))) {
    .reader_warn_short(sent)
  }
  features
}

# Found in the text, since parsing the reply once more would take as long as reading it.
.wfs_number_matched <- function(text) {
  found <- regmatches(text, regexpr('"numberMatched"\\s*:\\s*\\K[0-9]+', text, perl = TRUE, useBytes = TRUE))
  as.numeric(found)
}
