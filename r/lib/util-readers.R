# What the readers of web services (tervik_read_*) have in common: requests and pages. Their share of rasters is in
# util-readers-raster.R.

.reader_stop <- function(...) stop(..., call. = FALSE)

.reader_warn_short <- function(rows) warning("The server sent only ", rows, " rows; more may match.", call. = FALSE)

.reader_require <- function(...) {
  for (package in c(...)) {
    if (!requireNamespace(package, quietly = TRUE)) .reader_stop("Package '", package, "' is required.")
  }
}

.reader_muffle <- function(expr, pattern) {
  withCallingHandlers(expr, warning = function(w) {
    if (grepl(pattern, conditionMessage(w))) invokeRestart("muffleWarning")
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
  if (is.null(accept)) request else httr2::req_headers(request, Accept = accept)
}

# The reply as UTF-8 text, whatever type it claims to be. An error status is an error.
.reader_text <- function(request) {
  bytes <- httr2::req_perform(request)$body
  if (identical(bytes[1:3], as.raw(c(0xef, 0xbb, 0xbf)))) bytes <- bytes[-(1:3)]
  text <- rawToChar(bytes)
  if (!validUTF8(text)) return(iconv(text, "latin1", "UTF-8"))
  Encoding(text) <- "UTF-8"
  text
}

# Not fromJSON(), which would open a reply that looks like a path or an address.
.reader_json <- function(text, simplify = FALSE) {
  parsed <- jsonlite::parse_json(text, simplifyVector = simplify)
  if (!is.list(parsed)) .reader_stop("The server's reply is not a JSON object.")
  parsed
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
    if (size <= min_page) .reader_stop(failure(size), ": ", conditionMessage(reply))
    size <- max(min_page, size %/% 2L)
  }
}

# GDAL gets a page's own text: writing parsed features back takes many times as long as reading them.
.reader_read_features <- function(text, driver = "GeoJSON", ...) {
  file <- tempfile(fileext = ".json")
  on.exit(unlink(file))
  writeLines(text, file, useBytes = TRUE)
  read <- function() sf::st_read(file, quiet = TRUE, drivers = driver, stringsAsFactors = FALSE, ...)
  .reader_muffle(read(), "no simple feature geometries")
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
    function(x) if (is.numeric(x)) ifelse(is.na(x), NA, .reader_number(x)) else as.character(x)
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
