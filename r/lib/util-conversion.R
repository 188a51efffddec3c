# Another type for a column, with no value lost. R alone blanks the texts that it can't read, takes "25/12/2021" for a day
# of the year 25, stops reading a time at its T, and turns a factor into the numbers of its levels.

# How people write that there is no value, in small or capital letters.
.NO_VALUE <- c("", "-", ".", "na", "n/a", "#n/a", "nan", "null", "unknown")

# For generated code, also inside mutate(). `type` is the class wanted. A value that can't be read is an error, unless
# `unreadable` is to take its place.
tervik_convert <- function(x, type, unreadable) {
  column <- paste(deparse(substitute(x), backtick = TRUE), collapse = "")
  if (is.factor(x)) column <- paste0("as.character(", column, ")")
  if (class(x)[1L] == type) return(x)
  if (inherits(x, "integer64")) loadNamespace("bit64")
  as_type <- match.fun(paste0("as.", type))
  if (type == "character") return(.in_full(as_type(x)))
  if (type == "factor") {
    x <- as_type(x)
    levels(x) <- .in_full(levels(x))
    return(x)
  }
  # Of a time, as.Date() would take the day in UTC, and not the one that is shown.
  if (type == "Date" && inherits(x, "POSIXt")) return(as.Date(as.POSIXlt(x)))

  read_as_text <- c("factor", if (type != "logical") "integer64", if (type == "POSIXct") "Date")
  if (typeof(x) == "character" || inherits(x, read_as_text)) {
    x <- trimws(as.character(x))
    x[tolower(x) %in% .NO_VALUE] <- NA
    as_type <- function(texts) {
      known <- unique(texts)
      .TEXT_READERS[[type]](known)[match(texts, known)]
    }
  }
  converted <- suppressWarnings(as_type(x))
  values <- function(count) paste(count, if (count == 1L) "value" else "values")
  lost <- which(is.na(converted) & !is.na(x))
  if (length(lost) > 0L) {
    problem <- paste0('"', x[lost[1L]], '" is not ', .READABLE[[type]], ".")
    if (missing(unreadable)) {
      formula <- .reading_formula(column, type, unique(x[c(lost[1L], seq_along(x))]))
      way_round <- paste0(", or keep the column's type and use a formula like ", formula, ", which blanks what it can't read")
      stop(problem, " Replace it first", if (!is.null(formula)) way_round, ".", call. = FALSE)
    }
    warning(values(length(lost)), " became ", unreadable, ": ", problem, call. = FALSE)
    converted[lost] <- unreadable
  }
  cut <- if (type == "integer") sum(suppressWarnings(as.numeric(x)) != converted, na.rm = TRUE) else 0L
  if (cut > 0L) message(values(cut), " lost decimals.")
  converted
}

# Reads `column` the way most of its `texts` are written; NULL where that would misread some or blank most.
.reading_formula <- function(column, type, texts) {
  if (!type %in% c("Date", "POSIXct")) return(paste0("as.", type, "(", .with_plain_numbers(column, texts), ")"))
  # A year of two digits can't be told: R takes the "58" of a birthday for 2058, and 24-05-16 may begin with either.
  if (any(grepl("^(\\d{1,3}[/.-]){2}\\d{1,3}(?!\\d)", texts, perl = TRUE))) return(NULL)
  formats <- c("%d/%m/%Y", "%m/%d/%Y", "%Y/%m/%d")
  formats <- c(formats, gsub("/", ".", formats, fixed = TRUE), gsub("/", "-", formats, fixed = TRUE))
  # as.Date() passes over the time.
  if (type == "Date") texts <- sub("[ T].*", "", texts)
  if (type == "POSIXct") formats <- outer(formats, c("", " %H:%M", " %H:%M:%S", "T%H:%M:%S"), paste0)

  unpadded <- function(text) gsub("\\b0(?=\\d)", "", text, perl = TRUE)
  count_read <- function(format, texts) {
    moments <- strptime(texts, format, "UTC")
    # What was read rightly is written the same again.
    is_right <- unpadded(format(moments, format)) == unpadded(texts)
    if (all(is_right, na.rm = TRUE)) sum(is_right, na.rm = TRUE) else 0L
  }
  # A sample tells the format, but any other text could be misread.
  sample <- texts[c(1, seq.int(1, length(texts), length.out = 1000L))]
  format <- formats[which.max(vapply(formats, count_read, 0L, unique(sample)))]
  if (count_read(format, texts) <= sum(!is.na(texts)) / 2) return(NULL)
  zone <- if (type == "POSIXct") ", tz = \"UTC\""
  paste0("as.", type, "(", column, ", format = \"", format, "\"", zone, ")")
}

# 165,5 has a decimal comma and 1,234.5 has none, while 1,234 alone tells nothing.
.with_plain_numbers <- function(column, texts) {
  has <- function(number) any(grepl(paste0("^[-+]?", number, "$"), texts))
  has_decimal_commas <- has("\\d+,(\\d\\d?|\\d{4,})")
  if (has_decimal_commas == has("\\d{1,3}(,\\d{3})+([.]\\d+|,\\d{3})")) return(column)
  if (has_decimal_commas) return(paste0("sub(\",\", \".\", ", column, ", fixed = TRUE)"))
  paste0("gsub(\",\", \"\", ", column, ", fixed = TRUE)")
}

.READABLE <- list(
  numeric = "a number, or has more digits than R can hold",
  integer = "a number from -2147483647 to 2147483647",
  logical = "TRUE or FALSE",
  Date = "a date with its four-digit year first, like 2021-12-25",
  POSIXct = paste(
    "a time with its four-digit year first, like 2021-12-25 14:30, or has no zone where others have one,",
    "or was skipped by the clocks here in spring"
  )
)

# R shortens 100000 to "1e+05".
.in_full <- function(numbers) {
  short <- grep("^-?[0-9.]+e\\+(0[0-9]|1[0-4])$", numbers)
  numbers[short] <- sprintf("%.0f", as.numeric(numbers[short]))
  numbers
}

# Each takes trimmed texts, and gives NA for those that it can't read.
.TEXT_READERS <- list(
  numeric = function(text) {
    numbers <- as.numeric(text)
    long <- which(abs(numbers) >= 2^53 & grepl("^[-+]?[0-9]+$", text))
    numbers[long[sprintf("%.0f", numbers[long]) != sub("^(-?)\\+?0*", "\\1", text[long])]] <- NA
    numbers
  },
  integer = as.integer,
  logical = as.logical,
  Date = function(text) {
    piece <- .moment_pieces(text)
    as.Date(ISOdate(piece(1L), piece(2L), piece(3L)))
  },
  POSIXct = function(text) {
    piece <- .moment_pieces(text)
    seconds <- sub(",", ".", piece(6L, "0"), fixed = TRUE)
    shown_in <- function(zone, midnight = "0") {
      ISOdatetime(piece(1L), piece(2L), piece(3L), piece(4L, midnight), piece(5L, "0"), seconds, tz = zone)
    }
    in_utc <- shown_in("UTC")
    has_zone <- nzchar(piece(7L)) | nzchar(piece(8L))
    if (any(has_zone)) {
      hours <- piece(8L, "+00")
      ahead <- 3600 * as.numeric(hours) + 60 * as.numeric(paste0(substr(hours, 1L, 1L), piece(9L, "0")))
      return(replace(in_utc, !has_zone & nzchar(piece(4L)), NA) - ahead)
    }
    # R would move a time that the clocks here skipped in spring. In some places a day begins with such an hour.
    here <- shown_in("")
    skipped <- which(is.na(here) | as.POSIXlt(here)$hour != as.POSIXlt(in_utc)$hour)
    if (length(skipped) > 0L) here[skipped] <- replace(shown_in("", midnight = "1"), nzchar(piece(4L)), NA)[skipped]
    here
  }
)

# Year, month, day, hour, minute, second, and the zone as a name or as hours and minutes.
.MOMENT <- paste0(
  "^(\\d{4})[-/](\\d\\d?)[-/](\\d\\d?)",
  "(?:[T ]+(\\d\\d?):(\\d\\d)(?::(\\d\\d(?:[.,]\\d+)?))?\\s*(?:(Z|UTC|GMT)|([-+]\\d\\d):?(\\d\\d)?)?)?$"
)

# Gives each text's piece by its number. A text of another form has none.
.moment_pieces <- function(text) {
  found <- regexpr(.MOMENT, text, perl = TRUE)
  start <- attr(found, "capture.start")
  end <- start + attr(found, "capture.length") - 1L
  function(i, missing = "") {
    pieces <- substr(text, start[, i], end[, i])
    replace(pieces, pieces %in% c("", NA), missing)
  }
}
