# JSON text for replies and WebSocket messages.

# A named list is an object, an unnamed one an array, a vector of length one a plain value (use
# as.list to keep it an array), NULL and NA are null. Numbers keep 15 digits.
.to_json <- function(data) {
  text <- jsonlite::toJSON(data, auto_unbox = TRUE, digits = NA, null = "null", na = "null", json_verbatim = TRUE)
  .valid_utf8(as.character(text))
}

# Marks text that is JSON already, so that .to_json writes it as it stands.
.json_verbatim <- function(text) structure(text, class = "json")

# jsonlite takes some 50 microseconds for each list element. What has thousands of them (listings,
# grids, console output) is put together column by column with the functions below.

# One JSON string for each element.
.json_strings <- function(x) replace(.json_quote(as.character(x)), is.na(x), "null")

.json_whole_numbers <- function(x) {
  text <- sprintf("%.0f", as.numeric(x))
  text[is.na(x)] <- "null"
  text
}

.json_booleans <- function(x) c("false", "true")[x + 1L]

# One JSON object for each position of the named vectors of JSON texts. NA leaves a member out; the
# first member must always be there.
.json_objects <- function(members) {
  keys <- paste0(c("{", rep(",", length(members) - 1L)), '"', names(members), '":')
  pieces <- .mapply(function(key, values) {
    absent <- is.na(values)
    if (any(absent)) list(c(key, "")[absent + 1L], replace(values, absent, "")) else list(key, values)
  }, list(keys, members), NULL)
  do.call(paste0, c(unlist(pieces, recursive = FALSE), "}", recycle0 = TRUE))
}

# The array of the given JSON texts, ready for .to_json.
.json_array <- function(items) .json_verbatim(paste0("[", paste(items, collapse = ","), "]"))
