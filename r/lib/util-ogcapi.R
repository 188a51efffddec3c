# Reading OGC API Features, for the code that the data import generates. STAC builds on the same replies.

# `time_field` is the property that the address's `datetime` is meant for.
tervik_read_ogcapi <- function(items_url, max_items = 5000L, time_field = "datetime") {
  .reader_require("httr2", "sf", "jsonlite")
  fetch <- function(url, wanted) {
    if (url != items_url) return(.ogcapi_page(.ogcapi_request(url)))
    # Some servers refuse a limit above their own. The next links carry one that works.
    .reader_shrinking(
      function(size) .ogcapi_page(.ogcapi_request(sub("([?&]limit=)[0-9]+", paste0("\\1", .reader_number(size)), url))),
      wanted, 25L, function(size) paste0("OGC API request failed (page size ", .reader_number(size), ")")
    )$reply
  }
  filters <- .ogcapi_filters(items_url)
  names(filters)[names(filters) == "datetime"] <- time_field
  follow <- function(url, reply) .reader_next_link(reply, url)$href
  .ogcapi_read_items(items_url, fetch, follow, max_items, filters)
}

.ogcapi_request <- function(url) .reader_request(url, accept = "application/geo+json, application/json")

# A page of items: its `text`, the `parsed` reply and the `count` of its features.
.ogcapi_page <- function(request) {
  text <- .reader_text(request)
  parsed <- .reader_json(text)
  features <- parsed[["features"]]
  if (!is.list(features)) .reader_stop("The server's reply is no feature collection: ", substr(text, 1L, 300L))
  list(text = text, parsed = parsed, count = length(features))
}

# Up to `max_items` items. `fetch` gets a search and the number of items still wanted, and gives a page; `follow` makes
# the next search, or NULL, of the last one and its reply.
.ogcapi_read_items <- function(search, fetch, follow, max_items, filters) {
  pages <- list()
  features <- NULL
  count <- 0L
  while (!is.null(search) && count < max_items) {
    page <- fetch(search, max_items - count)
    if (page$count == 0L) break
    # A server that ignores where a page begins sends the first one for ever.
    if (identical(page$parsed[["features"]], features)) {
      .reader_warn_short(count)
      break
    }
    features <- page$parsed[["features"]]
    rows <- .ogcapi_rows(page)
    .ogcapi_check(rows, filters)
    pages <- c(pages, list(rows))
    count <- count + page$count
    search <- follow(search, page$parsed)
    # Some servers cap a page and name no next one.
    matched <- page$parsed[["numberMatched"]]
    if (is.null(search) && count < max_items && is.numeric(matched) && matched > count) .reader_warn_short(count)
  }
  .reader_bind_features(pages, max_items, crs_if_empty = 4326L)
}

# GDAL gives no column for an item's id when it is a whole number.
.ogcapi_rows <- function(page) {
  items <- page$parsed[["features"]]
  is_lost <- function(item) is.numeric(item[["id"]]) && !"id" %in% names(item[["properties"]])
  if (!all(vapply(items, is_lost, NA))) return(.reader_read_features(page$text))
  rows <- .reader_read_features(page$text, fid_column_name = ".fid")
  # It does give one where an id is negative or too long.
  if (!"id" %in% names(rows)) rows$id <- utils::type.convert(rows$.fid, as.is = TRUE, numerals = "no.loss")
  rows <- rows[c("id", setdiff(names(rows), c("id", ".fid")))]
  # Neither a GeoPackage nor a database takes it beside a property "Id".
  if (sum(tolower(names(rows)) == "id") > 1L) names(rows)[1L] <- "feature_id"
  rows
}

# The filters of an address, by field; `limit` and `f` are our own.
.ogcapi_filters <- function(url) {
  parameters <- strsplit(strsplit(sub("^[^?]*[?]?", "", url), "&", fixed = TRUE)[[1L]], "=", fixed = TRUE)
  decode <- function(i) vapply(parameters, function(pair) utils::URLdecode(gsub("+", " ", pair[i], fixed = TRUE)), "")
  filters <- stats::setNames(decode(2L), decode(1L))
  filters[!names(filters) %in% c("limit", "f")]
}

# Some servers ignore a filter and send every item with success. `filters` holds the value or interval for each field.
.ogcapi_check <- function(rows, filters) {
  for (field in names(filters)) {
    # sf has changed a name that isn't one in R.
    values <- rows[[make.names(field)]]
    wrong <- which(.ogcapi_differs(values, filters[[field]]))
    if (length(wrong) > 0L) {
      .reader_stop(
        "The server ignored the filter on ", field, ": it sent a row with \"", format(values[wrong[1L]]),
        "\". Remove the filter, and filter in R after the import."
      )
    }
  }
}

# Which values plainly aren't what was asked for. Servers differ in letter case, in rounding and in the spelling and
# the zone of times, and what can't be judged counts as right.
.ogcapi_differs <- function(values, wanted) {
  if (is.list(values) || grepl("*", wanted, fixed = TRUE)) return(FALSE)
  if (is.logical(values) && !tolower(wanted) %in% c("true", "false", "1", "0")) return(FALSE)
  # An interval, or a date that stands for its day.
  ends <- .ogcapi_times(if (grepl("Z/|/[.]{2}$|^[.]{2}/", wanted)) strsplit(wanted, "/", fixed = TRUE)[[1L]] else wanted)
  if (is.object(values) || !all(is.na(ends))) {
    times <- .ogcapi_times(values)
    zones <- 14 * 3600
    if (length(ends) == 1L) ends <- ends + c(0, 86400)
    return((times < ends[1L] - zones) %in% TRUE | (times > ends[2L] + zones) %in% TRUE)
  }
  number <- suppressWarnings(as.numeric(wanted))
  step <- 10^-nchar(sub("^[^.]*[.]?", "", wanted))
  is_far <- abs(suppressWarnings(as.numeric(values)) - number) > step / 2 + abs(number) * 1e-7
  !is.na(values) & ifelse(is.na(is_far), tolower(trimws(values)) != tolower(trimws(wanted)), is_far)
}

# Seconds since 1970; NA for what is no date.
.ogcapi_times <- function(values) {
  if (inherits(values, c("Date", "POSIXct"))) return(as.numeric(as.POSIXct(values)))
  text <- gsub("/", "-", sub("T", " ", values, fixed = TRUE), fixed = TRUE)
  # Ids may begin like a date, and strptime() takes "05-01-2020" for a day of the year 5.
  text[!grepl("^\\d{4}-\\d\\d?-\\d\\d?( \\d\\d?:[^-]*(-\\d\\d:?(\\d\\d)?)?)?$", text)] <- NA
  seconds <- function(format) as.numeric(as.POSIXct(strptime(text, format, tz = "UTC")))
  ifelse(is.na(seconds("%Y-%m-%d %H:%M")), seconds("%Y-%m-%d"), seconds("%Y-%m-%d %H:%M"))
}
