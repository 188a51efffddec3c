# What replies of web services hold besides their rows: the reason of a refusal, and ids too long for R's numbers.

.REFUSAL_LENGTH <- 300L

# The members in which services explain themselves, the most telling first.
.REFUSAL_MEMBERS <- c(
  "detail", "details", "msg", "message", "value", "description", "error_description", "error_message", "errorMessage",
  "reason", "faultstring", "orig", "title", "error", "__type"
)

# The reason that a refused request's reply gives, as one line, for httr2's req_error(body = ).
tervik_refusal <- function(response) {
  # An empty body is an error to httr2, and a picture says nothing.
  bytes <- .or_else(httr2::resp_body_raw(response), raw())
  if (any(utils::head(bytes, 16L) == 0L)) return(NULL)
  reason <- .reader_shorten(.refusal_text(.reader_decode(utils::head(bytes, 1e5))))
  if (nzchar(reason)) reason
}

.refusal_text <- function(text) {
  reply <- tryCatch(jsonlite::parse_json(text), error = function(e) NULL)
  if (is.null(reply)) return(.reader_plain_text(text))
  said <- unlist(reply)
  said <- said[grepl("[[:alpha:]]", said)]
  known <- match(sub("^.*[.]", "", sub("[0-9]*$", "", names(said))), .REFUSAL_MEMBERS)
  if (any(!is.na(known))) said[[which.min(known)]] else if (length(said) > 0L) text else ""
}

# The words of a page or an XML document, without its markup.
.reader_plain_text <- function(text) {
  text <- gsub("<!\\[CDATA\\[|\\]\\]>", "", text)
  # OGC services may give the code of a refusal alone.
  text <- gsub('(?s)<[^<>]*\\b(?:exceptionCode|code)="([^"]*)"[^<>]*(?:/>|>(?=\\s*</))', " \\1 ", text, perl = TRUE)
  if (grepl("<body", text, fixed = TRUE)) text <- gsub("(?is)<(head|style|script)\\b.*?</\\1>", " ", text, perl = TRUE)
  .reader_entities(gsub("(?s)<!--.*?-->|</?[a-zA-Z!?][^>]*>", " ", text, perl = TRUE))
}

.reader_entities <- function(text) {
  entities <- c("&lt;" = "<", "&gt;" = ">", "&quot;" = '"', "&#39;" = "'", "&apos;" = "'", "&nbsp;" = " ", "&amp;" = "&")
  for (entity in names(entities)) text <- gsub(entity, entities[[entity]], text, fixed = TRUE)
  text
}

# One line of bounded length. A word that the end would cut goes whole: half a key could no longer be masked.
.reader_shorten <- function(text, length = .REFUSAL_LENGTH) {
  text <- trimws(gsub("\\s+", " ", text, perl = TRUE))
  if (nchar(text) <= length) return(text)
  kept <- trimws(sub("[!-~]*$", "", substr(text, 1L, length)))
  if (nzchar(kept)) paste0(kept, "\u2026") else ""
}

# Bytes as UTF-8 text, whatever encoding the server claims.
.reader_decode <- function(bytes) {
  if (identical(bytes[1:3], as.raw(c(0xef, 0xbb, 0xbf)))) bytes <- bytes[-(1:3)]
  # Comparing every byte takes ten times as long as the rest.
  if (length(grepRaw(as.raw(0L), bytes, fixed = TRUE)) > 0L) bytes <- bytes[bytes != 0L]
  text <- rawToChar(bytes)
  if (!validUTF8(text)) return(iconv(text, "latin1", "UTF-8"))
  Encoding(text) <- "UTF-8"
  text
}

# A whole number that a double would round. Zeros at its end cost no digits.
.LONG_NUMBER <- "(?!\\d{1,15}0*+(?!\\d))(?:9(?!00[0-6]|0070)\\d{15}|[1-9]\\d{16,}+)(?![\\d.eE])"

# Makes texts of such numbers in JSON, and of the others in members of that name: a column then has one type, and
# each value reads as the server wrote it.
.json_quote_long <- function(text) {
  # Most replies have none, and this is quicker to look for.
  if (!grepl(paste0(":\\s*-?", .LONG_NUMBER), text, perl = TRUE, useBytes = TRUE)) return(text)
  # Begun at every quotation mark within a long text, the search would take minutes.
  any_name <- '(?<=[{,\\s])"(?:[^"\\\\]++|\\\\.)*+"'
  quote <- function(name, number) {
    text <- gsub(paste0(name, "\\s*:\\s*\\K(", number, ")"), '"\\1"', text, perl = TRUE, useBytes = TRUE)
    Encoding(text) <- "UTF-8"
    text
  }
  for (tries in 1:100) {
    start <- regexpr(paste0(any_name, "(?=\\s*:\\s*-?", .LONG_NUMBER, ")"), text, perl = TRUE, useBytes = TRUE)
    if (start < 0L) return(text)
    name <- rawToChar(charToRaw(text)[seq(start, length.out = attr(start, "match.length"))])
    text <- quote(gsub("([[:punct:]])", "\\\\\\1", name, useBytes = TRUE), "-?\\d[\\d.eE+-]*")
  }
  # An object with so many names is no row of a table, so the other numbers may stay.
  quote(any_name, paste0("-?", .LONG_NUMBER))
}
