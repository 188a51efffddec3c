# An Excel workbook with all that the table shows, for generated code.
tervik_write_xlsx <- function(data, path) {
  writexl::write_xlsx(.for_excel(data), path)
  .check_workbook(path)
}

# writexl alone would keep only the first column of a matrix, write times in UTC and round long integers. Excel has no
# days before 1900: it shows "####" for them, and other programs read nothing.
.for_excel <- function(data) {
  data <- as.data.frame(data)
  data[] <- lapply(data, function(x) {
    if (NCOL(x) > 1L) stop("A column has columns of its own, which Excel can't hold: export as CSV", call. = FALSE)
    if (inherits(x, c("Date", "POSIXt")) && any(as.POSIXlt(x)$year < 0, na.rm = TRUE)) return(format(x))
    if (inherits(x, "POSIXt")) return(as.POSIXct(format(x, "%F %T"), "UTC", "%F %T") + as.numeric(x) %% 1)
    if (!inherits(x, "integer64")) return(x)
    if (any(abs(bit64::as.integer64(x)) >= 2^53, na.rm = TRUE)) as.character(x) else as.numeric(x)
  })
  data
}

.is_plain_sheet <- function(data) identical(.for_excel(data), as.data.frame(data))

# writexl passes over a full disk of temporary files, which cuts parts of the workbook off before their last tag.
.check_workbook <- function(path) {
  parts <- utils::unzip(path, list = TRUE)$Name
  if (!all(vapply(parts, .is_whole_part, NA, path = path))) stop("The disk is full: ", tempdir(), call. = FALSE)
}

.is_whole_part <- function(name, path) {
  xml <- unz(path, name, "rb")
  on.exit(close(xml))
  end <- readBin(xml, "raw", 2^20)
  start <- rawToChar(utils::head(end, 99L))
  while (length(more <- readBin(xml, "raw", 2^20)) > 0L) end <- c(utils::tail(end, 99L), more)
  root <- regmatches(start, regexpr("(?<=<)\\w[^ />]*", start, perl = TRUE))
  isTRUE(grepl(paste0("</", root, ">\\s*$"), rawToChar(utils::tail(end, 99L)), useBytes = TRUE))
}
