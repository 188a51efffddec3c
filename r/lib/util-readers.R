# What the readers of web services (tervik_read_*) have in common: requests and pages. Their share of rasters is in
# util-readers-raster.R.

.reader_stop <- function(...) stop(..., call. = FALSE)

.reader_warn_short <- function(rows) warning("The server sent only ", rows, " rows; more may match.", call. = FALSE)

.reader_require <- function(...) {
  for (package in c(...)) {
    if (!requireNamespace(package, quietly = TRUE)) .reader_stop("Package '", package, "' is required.")
  }
}

# `note` is called for each warning that is muffled.
.reader_muffle <- function(expr, pattern, note = function() NULL) {
  withCallingHandlers(expr, warning = function(w) {
    if (!grepl(pattern, conditionMessage(w))) return()
    note()
    invokeRestart("muffleWarning")
  })
}

# What the pattern's group holds at its first match, trimmed; NULL when there is none.
.reader_capture <- function(text, pattern) {
  found <- trimws(regmatches(text, regexec(pattern, text, perl = TRUE))[[1L]][2L])
  if (!is.na(found) && nzchar(found)) found
}

# Plain decimals, each as short as it can be: paste0(1e5) is "1e+05", which no server reads.
.reader_number <- function(x) {
  trimws(formatC(as.numeric(x), digits = 15L, format = "fg", decimal.mark = "."))
}

# As texts beside others in one column, where a whole number keeps all its digits.
.reader_digits <- function(x) {
  text <- ifelse(x == round(x) & abs(x) <= 2^53, sprintf("%.0f", x), .reader_number(x))
  replace(text, is.na(x), NA)
}

# Without `repeated`, a text that looks encoded already, such as LIKE '%ab%', would be left as it is.
.reader_encode <- function(text) utils::URLencode(enc2utf8(text), reserved = TRUE, repeated = TRUE)

# `base` with the named `parameters` appended. NULL is left out, a text is percent-encoded unless it stands in I(),
# and numbers are joined by commas.
.reader_url <- function(base, parameters) {
  values <- vapply(Filter(Negate(is.null), parameters), function(value) {
    if (is.numeric(value)) return(paste(.reader_number(value), collapse = ","))
    if (inherits(value, "AsIs")) value else .reader_encode(value)
  }, "")
  if (length(values) == 0L) return(base)
  joint <- if (!grepl("?", base, fixed = TRUE)) "?" else if (!grepl("[?&]$", base)) "&"
  paste0(base, joint, paste0(names(values), "=", values, collapse = "&"))
}

.reader_request <- function(url, timeout = 300, accept = NULL) {
  # Services have blanks in their names, which curl refuses.
  request <- httr2::request(gsub(" ", "%20", url, fixed = TRUE))
  request <- httr2::req_options(httr2::req_timeout(request, timeout), connecttimeout = 60)
  request <- httr2::req_error(request, body = tervik_refusal)
  if (is.null(accept)) request else httr2::req_headers(request, Accept = accept)
}

# The reply as UTF-8 text, whatever type it claims to be. An error status is an error.
.reader_text <- function(request) {
  # Asked beforehand: an attached terra looks for a method of identical(), and would hide the error that it meets.
  response <- httr2::req_perform(request)
  .reader_decode(response$body)
}

# Not fromJSON(), which would open a reply that looks like a path or an address.
.reader_json <- function(text, simplify = FALSE) {
  parsed <- if (simplify) .reader_parse_table(text) else jsonlite::parse_json(text)
  if (!is.list(parsed)) .reader_stop("The server's reply is not a JSON object.")
  parsed
}

# Members outside of objects keep no name, so they are left to jsonlite's own way with long numbers.
.reader_parse_table <- function(text) {
  jsonlite::parse_json(.json_quote_long(text), simplifyVector = TRUE, bigint_as_char = TRUE)
}

# The value of `attempt()`, tried a second time after a pause; `failed` hears of the first error.
.reader_try_twice <- function(attempt, failed = function(reason) NULL) {
  tryCatch(attempt(), error = function(e) {
    failed(conditionMessage(e))
    Sys.sleep(2)
    attempt()
  })
}

# Halves a page that fails, down to `min_page`. Gives the reply of `fetch(size)` and the size that worked, or the
# error made of `failure(size)` and the last reason.
.reader_shrinking <- function(fetch, size, min_page, failure) {
  repeat {
    reply <- tryCatch(fetch(size), error = identity)
    if (!inherits(reply, "error")) return(list(reply = reply, size = size))
    if (size <= min_page || .reader_is_final(reply)) .reader_stop(failure(size), ": ", conditionMessage(reply))
    size <- max(min_page, size %/% 2L)
  }
}

# Whether a smaller page would fail as well: nobody answers, or the address is refused.
.reader_is_final <- function(error) {
  if (inherits(error, "httr2_http")) return(inherits(error, paste0("httr2_http_", c(401L, 403L, 404L))))
  grepl("resolve host|connect to|timed out .* with 0 ", conditionMessage(error))
}

# The pages of records as one table; columns may be nested, or missing from a page. Services may send the numbers of
# the columns `numeric` as texts.
tervik_bind_pages <- function(pages, numeric = character()) {
  pages <- Filter(nrow, lapply(pages, as.data.frame, stringsAsFactors = FALSE))
  if (length(pages) == 0L) return(data.frame())
  for (name in Reduce(union, lapply(pages, names))) {
    # A column has texts only on the pages with a number that is too long for R.
    is_text <- vapply(pages, function(page) is.character(page[[name]]), NA)
    if (any(is_text)) pages[!is_text] <- lapply(pages[!is_text], function(page) {
      if (is.numeric(page[[name]])) page[[name]] <- .reader_digits(page[[name]])
      page
    })
  }
  table <- jsonlite::rbind_pages(pages)
  declared <- intersect(numeric, names(table))
  table[declared] <- lapply(table[declared], .reader_as_numbers)
  table
}

# Texts as numbers, unless one of them is something else or would be rounded to another id.
.reader_as_numbers <- function(texts) {
  if (!is.character(texts) || any(grepl(paste0("^[+-]?0*+", .LONG_NUMBER), texts, perl = TRUE))) return(texts)
  numbers <- suppressWarnings(as.numeric(texts))
  if (all(!is.na(numbers) | texts %in% c(NA, "", "NA", "NaN"))) numbers else texts
}

# GDAL gets a page's own text: writing parsed features back takes many times as long as reading them.
.reader_read_features <- function(text, driver = "GeoJSON", ...) {
  file <- tempfile(fileext = ".json")
  on.exit(unlink(file))
  writeLines(.json_quote_long(text), file, useBytes = TRUE)
  page <- .reader_open_layer(file, driver, ...)
  times <- names(page)[vapply(page, inherits, NA, "POSIXct")]
  has_offsets <- length(times) > 0L && grepl(":[0-9.]+ ?[+-]\\d\\d:?(\\d\\d)?\"", text, perl = TRUE, useBytes = TRUE)
  if (!has_offsets || !"GeoJSON" %in% driver) return(page)
  # sf drops the offset: 12:00+05:30 would be noon in this machine's zone.
  texts <- .reader_open_layer(file, driver, ..., options = "DATE_AS_STRING=YES")
  for (name in times) {
    moments <- .reader_offset_times(texts[[name]])
    page[[name]][!is.na(moments)] <- moments[!is.na(moments)]
  }
  page
}

# NA for a text that is no time with an offset.
.reader_offset_times <- function(texts) {
  fields <- data.frame(day = "", clock = "", seconds = "", hours = "", minutes = "")
  parts <- utils::strcapture("^(.{10}).(\\d\\d:\\d\\d)(:[0-9.]+)? ?([+-]\\d\\d):?(\\d\\d)?$", texts, fields)
  seconds <- ifelse(parts$seconds == "", ":00", parts$seconds)
  minutes <- ifelse(parts$minutes == "", "00", parts$minutes)
  moments <- paste0(gsub("/", "-", parts$day), " ", parts$clock, seconds, " ", parts$hours, minutes)
  as.POSIXct(strptime(moments, "%Y-%m-%d %H:%M:%OS %z", tz = "UTC"))
}

# One column from its parts, page by page. GDAL guesses the type for each page alone, and takes a column without
# values for text; a page may also lack it (NULL).
.reader_bind_column <- function(parts, rows) {
  blank <- vapply(parts, function(part) all(is.na(part)), NA)
  known <- if (all(blank)) Filter(Negate(is.null), parts)[1L] else parts[!blank]
  every <- function(test) all(vapply(known, test, NA))
  convert <- if (length(unique(lapply(known, class))) == 1L || every(function(x) is.numeric(x) || is.logical(x))) {
    identity
  } else if (!every(is.atomic)) {
    as.list
  } else if (every(function(x) inherits(x, c("Date", "POSIXct")))) {
    function(x) if (inherits(x, "Date")) as.POSIXct(format(x), tz = "UTC") else x
  } else {
    function(x) if (is.numeric(x)) .reader_digits(x) else as.character(x)
  }
  parts[!blank] <- lapply(parts[!blank], convert)
  parts[blank] <- lapply(rows[blank], function(n) convert(known[[1L]])[rep(NA_integer_, n)])
  do.call(c, parts)
}

# The first `max_rows` rows of pages that GDAL read: sf, or a plain table where no page has geometry.
.reader_bind_features <- function(pages, max_rows, crs_if_empty = NA) {
  if (length(pages) == 0L) return(sf::st_sf(geometry = sf::st_sfc(crs = sf::st_crs(crs_if_empty))))
  rows <- vapply(pages, nrow, 0L)
  kept <- seq_len(min(sum(rows), max_rows))
  spatial <- vapply(pages, inherits, NA, "sf")
  tables <- lapply(pages, function(page) as.list(page)[setdiff(names(page), attr(page, "sf_column"))])
  columns <- lapply(stats::setNames(nm = unique(unlist(lapply(tables, names)))), function(name) {
    .reader_bind_column(lapply(tables, `[[`, name), rows)[kept]
  })
  table <- list2DF(columns, length(kept))
  if (!any(spatial)) return(table)

  types <- vapply(pages[spatial], function(page) sub("^sfc_", "", class(sf::st_geometry(page))[1L]), "")
  shapes <- lapply(pages, function(page) {
    if (!inherits(page, "sf")) return(vector("list", nrow(page)))
    geometry <- sf::st_geometry(page)
    # As st_read does within a page, so that the column has one type.
    multi <- sub("^sfc_", "MULTI", class(geometry)[1L])
    unclass(if (multi %in% types) sf::st_cast(geometry, multi) else geometry)
  })
  geometry <- sf::st_sfc(unlist(shapes, recursive = FALSE)[kept], crs = sf::st_crs(pages[spatial][[1L]]))
  column <- attr(pages[spatial][[1L]], "sf_column")
  table[[column]] <- geometry
  sf::st_sf(table, sf_column_name = column)
}

# The first link of a parsed reply that leads to the next page, or NULL. Its address is made absolute.
.reader_next_link <- function(reply, url) {
  link <- Find(function(link) is.list(link) && identical(link[["rel"]], "next"), reply[["links"]])
  if (is.null(link)) return(NULL)
  href <- link[["href"]] %||% url
  if (!grepl("^[[:alpha:]][[:alnum:]+.-]*:", href)) {
    start <- c("^[^/]*(?=//)" = "^//", "^[^/]*//[^/?]*" = "^/", "^[^?]*" = "^[?]", "^[^?]*/" = "")
    kept <- names(start)[vapply(start, grepl, NA, href)][[1L]]
    href <- paste0(regmatches(url, regexpr(kept, url, perl = TRUE)), href)
  }
  # curl would as gladly read a file of this machine.
  if (!grepl("^https?://", href, ignore.case = TRUE)) .reader_stop("The server's next link is no web address: ", href)
  link$href <- href
  link
}
