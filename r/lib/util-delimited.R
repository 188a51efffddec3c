# read.csv() gets some files wrong in silence. A stray inch mark opens a quotation that swallows what follows, a row
# wider than the header moves the columns or adds a row, and long ids are rounded to one number. So the lines are looked
# at first, which gives the arguments with which the plain call reads them rightly, or an error that names the line.

# A table from the web: its address, the bytes of a reply, or a file. Nobody has said how it is encoded.
tervik_read_csv <- function(source, sep = ",") {
  path <- source
  if (is.raw(source) || grepl("^(https?|ftps?)://", source, ignore.case = TRUE)) {
    path <- tempfile()
    on.exit(unlink(path))
    if (is.raw(source)) writeBin(source, path) else .download_text(source, path)
  }
  start <- .with_connection(gzfile(path, "rb"), function(connection) readBin(connection, "raw", 1e4L))
  is_wide <- .is_wide(start)
  if (!is_wide && any(start == 0L)) .reader_stop("The answer is not plain text. It may be an archive or a workbook.")
  options <- list(header = TRUE, skip = 0L, sep = sep, na_strings = "NA", encoding = if (is_wide) "UTF-16" else "UTF-8")
  lines <- .read_delimited_lines(path, options)
  odd <- !validUTF8(lines)
  Encoding(lines[odd]) <- "latin1"
  lines <- enc2utf8(lines)
  text <- paste(utils::head(lines, 1000L), collapse = "\n")
  # Some services refuse with success, and their answer would read as a table without rows.
  is_json <- grepl("^\\s*[{[]", text) && jsonlite::validate(text)
  if (is_json || grepl("^\\s*<(!|[?]xml|html|head|body)", text, ignore.case = TRUE)) {
    .reader_stop("The server sent no table: ", .reader_shorten(.refusal_text(text)))
  }
  .read_delimited(text = lines, options = options, arguments = .delimited_arguments(lines, options))
}

.download_text <- function(url, path) {
  if (startsWith(tolower(url), "ftp")) return(utils::download.file(url, path, quiet = TRUE, mode = "wb"))
  httr2::req_perform(.reader_request(url, timeout = 600), path = path)
}

# Whether the first bytes of a text are the mark of UTF-16.
.is_wide <- function(bytes) list(bytes[1:2]) %in% list(as.raw(c(0xff, 0xfe)), as.raw(c(0xfe, 0xff)))

.with_connection <- function(connection, read) {
  on.exit(close(connection))
  read(connection)
}

# What read.csv() needs to have besides `options`, those of a preview: `quote`, `header`, `skip`, `blank.lines.skip`,
# `col.names` and `colClasses`, each only where it differs. Lines that are not the `whole` file may end within a
# quotation.
.delimited_arguments <- function(lines, options, whole = TRUE) {
  # Emptied, the skipped lines still count.
  lines[seq_len(min(options$skip, length(lines)))] <- ""
  first <- Position(function(line) grepl("[^ \t]", line, useBytes = TRUE), lines)
  # Of a longer separator read.csv() itself complains.
  if (is.na(first) || nchar(options$sep, "bytes") > 1L) return(list())
  # Between blanks, R can't count cells up to the middle of a quotation.
  if (!whole && !nzchar(options$sep)) return(list())
  # R can't make names of such a header.
  if (options$header && !validUTF8(lines[first])) stop(.encoding_advice(lines, options), call. = FALSE)
  if (startsWith(lines[first], "\ufeff")) lines[first] <- substring(lines[first], 2L)

  arguments <- list()
  if (options$sep == " " && .or_else(.is_aligned(lines, options$header), FALSE)) {
    arguments$sep <- options$sep <- ""
    if (!whole) return(arguments)
  }
  table <- .delimited_table(lines, first, options, "\"")
  if (.has_stray_quotes(table, whole)) {
    arguments$quote <- ""
    table <- .delimited_table(lines, first, options, "")
  }
  # R would take an empty cell that is alone in its row for no row at all.
  is_row <- seq_along(lines) > options$skip & !table$continues
  if ("\"\"" %in% lines && max(table$width, na.rm = TRUE) == 1L && all(nzchar(lines[is_row]))) {
    arguments$blank.lines.skip <- FALSE
  }
  arguments <- c(arguments, .column_arguments(table))
  arguments$colClasses <- c(arguments$colClasses, .long_columns(table, arguments$col.names))
  arguments
}

# Whether several blanks in a row only align the columns: taken as one, they give every row the same cells. So they do
# where each row has an empty cell, but there single blanks divide the rows evenly too, and the lines differ in length.
.is_aligned <- function(lines, has_header) {
  if (!any(grepl("^ |  ", lines, useBytes = TRUE))) return(FALSE)
  lines <- lines[grepl("[^ \t]", lines, useBytes = TRUE)]
  is_row <- seq_along(lines) > has_header
  is_even <- function(numbers) length(unique(numbers)) == 1L
  width <- .count_cells(lines, "", "\"")
  # The names of the rows have no header.
  names <- if (has_header) width[is_row][1L] - width[1L] else 0L
  if (!is_even(width[is_row]) || !names %in% 0:1) return(FALSE)
  if (!is_even(.count_cells(lines, " ", "\"")[is_row])) return(TRUE)
  # R writes a header in quotation marks, and then never aligns.
  has_header && !startsWith(lines[1L], "\"") && is_even(nchar(lines, "width", allowNA = TRUE))
}

# What to do about the first line that is not in UTF-8. Of any other encoding, the lines have been converted.
.encoding_advice <- function(lines, options) {
  line <- match(FALSE, validUTF8(lines) | seq_along(lines) <= options$skip)
  if (is.na(line)) return(NULL)
  other <- if (.is_wide(charToRaw(lines[1L]))) "UTF-16" else "Latin-1"
  paste0("Line ", line, " is not written in UTF-8. Load the file with another encoding, such as ", other, ".")
}

# read.csv() with such `options` and `arguments`. `text` are the lines to read.
.read_delimited <- function(text, options, arguments = list()) {
  call <- list(header = options$header, skip = options$skip, sep = options$sep, na.strings = options$na_strings)
  tryCatch(
    do.call(utils::read.csv, c(list(text = text), utils::modifyList(call, arguments))),
    error = function(e) {
      # R stops at a column whose first letter is in another encoding.
      e$message <- paste(c(e$message, .encoding_advice(text, options)), collapse = "\n")
      stop(e)
    }
  )
}

# The first `count` lines as UTF-8, as the load script decodes them (ui/import/load/formats.ts).
.read_delimited_lines <- function(path, options, count = -1L) {
  marked <- c("UTF-8" = "UTF-8", "windows-1252" = "latin1")[options$encoding]
  read <- function(connection, ...) readLines(connection, count, warn = FALSE, skipNul = TRUE, ...)
  if (is.na(marked)) return(enc2utf8(.with_connection(file(path, encoding = options$encoding), read)))
  enc2utf8(.with_connection(file(path), function(connection) read(connection, encoding = marked)))
}

# The lines as R divides them into records. `width` counts the cells of the record that ends in a line, and is NA where
# the record goes on in the next one, within a quotation. `ends` are the lines that end a record, the header's first.
.delimited_table <- function(lines, first, options, quote) {
  pattern <- .cell_patterns(options$sep)
  width <- if (nzchar(options$sep)) .count_cells(lines[first], options$sep, quote)
  # Most files are plain: each line is a row of whole cells, and none is wider than the first. Counting takes longer.
  # PCRE takes no pattern for many more cells.
  row <- paste0("^", pattern$plain_cell, "(?:", pattern$sep, pattern$plain_cell, "){0,", width[1L] - 1L, "}+$")
  is_plain <- isTRUE(width[1L] <= 300L) && all(.has_pattern(lines, row))
  width <- if (is_plain) rep(width, length(lines)) else .count_cells(lines, options$sep, quote)
  # What an endless quotation holds is counted behind the last line.
  is_endless <- length(width) > length(lines)
  width <- width[seq_along(lines)]
  opens <- is.na(width)
  ends <- which(width > 0L)
  list(
    lines = lines, width = width, ends = ends[ends >= first], is_plain = is_plain, is_endless = is_endless,
    opens = opens, continues = c(FALSE, opens[-length(lines)]), options = options, quote = quote, pattern = pattern
  )
}

.count_cells <- function(lines, sep, quote) {
  path <- tempfile()
  on.exit(unlink(path))
  # Between blanks, R itself writes and reads a quotation mark within a cell as \", but doesn't count cells that way.
  if (!nzchar(sep)) lines <- gsub("\\\\[\\\\\"]", "''", lines, useBytes = TRUE)
  writeLines(lines, path, useBytes = TRUE)
  utils::count.fields(path, sep, quote, blank.lines.skip = FALSE, comment.char = "")
}

# What a line consists of, as parts of regular expressions. `edge` stands in brackets.
.cell_patterns <- function(sep) {
  edge <- if (nzchar(sep)) sub("([[:punct:]])", "\\\\\\1", sep) else " \t"
  blank <- if (grepl("[ \t]", edge)) "" else "[ \t]*+"
  plain <- paste0("[^\"", edge, "]")
  opening <- paste0(blank, "\"(?:[^\"]++|\"\")*+")
  # R takes a quotation mark anywhere for one. A pair around part of a cell moves no others.
  pairs <- paste0("(?:", plain, "++|\"", plain, "*+\")*+")
  cell <- paste0("(?:", opening, "\")?+", pairs)
  plain_cell <- paste0("(?:", opening, "\"", blank, "|", plain, "*+)")
  sep <- paste0("[", edge, "]")
  # One whose marks enclose neither all of it nor a separator.
  marked_cell <- paste0("(?!", opening, "\"", blank, "(?:$|", sep, "))", pairs)
  list(
    edge = edge, sep = sep, blank = blank, opening = opening, cell = cell, plain_cell = plain_cell,
    marked_cell = marked_cell
  )
}

.has_pattern <- function(lines, ...) grepl(paste0(...), lines, perl = TRUE, useBytes = TRUE)

.delimited_stop <- function(table, line, ...) {
  # A record is known by the line where it begins.
  while (table$continues[line]) line <- line - 1L
  stop("Line ", line, " ", ..., call. = FALSE)
}

# Whether quotation marks are parts of cells, as in 5'11", and none encloses one. A file with both is an error.
.has_stray_quotes <- function(table, whole) {
  if (table$is_plain) return(FALSE)
  marked <- which(grepl("\"", table$lines, fixed = TRUE, useBytes = TRUE))
  # Between blanks, R takes only the first character of a cell for a quotation mark.
  if (length(marked) == 0L || !nzchar(table$options$sep)) return(FALSE)
  pattern <- table$pattern
  row <- function(cell) paste0("^", cell, "(?:", pattern$sep, cell, ")*+$")
  odd <- marked[!.has_pattern(table$lines[marked], row(pattern$plain_cell))]
  if (length(odd) == 0L) return(FALSE)
  # R would drop the marks of The "Big" One, which nothing in the file needs.
  if (length(odd) == length(marked) && all(.has_pattern(table$lines[odd], row(pattern$marked_cell)))) return(TRUE)

  opens <- table$opens[odd]
  continues <- table$continues[odd]
  lines <- paste0(ifelse(continues, "\"", ""), table$lines[odd])
  is_regular <- .has_pattern(lines, row(pattern$cell))
  is_regular[opens] <- .has_pattern(lines[opens], "^(?:", pattern$cell, pattern$sep, ")*+", pattern$opening, "$")
  # Two rows with a stray mark each look like one with a line break, but that wouldn't end in front of a word.
  ends_early <- .has_pattern(lines, "^\"[^\"]*\"(?!", pattern$sep, ") *+[^[:punct:][:space:]][^\"]*$")
  is_regular[continues & ends_early] <- FALSE
  has_inches <- .has_pattern(lines, "\\d\"[^\"]*\\d\"")
  # Within a line, only a row that lacks cells can have lost them, unless all rows have.
  full <- max(0L, utils::head(table$width[table$ends], 5L))
  stray <- odd[!is_regular & (opens | continues | table$width[odd] < full | has_inches)]
  if (whole && table$is_endless) stray <- c(stray, length(table$lines))

  quoted_cell <- paste0("(?:^|", pattern$sep, ")", pattern$blank, "\"")
  if (length(odd) == length(marked) && !any(.has_pattern(table$lines[odd], quoted_cell))) {
    # A pair of inch marks, as in 2" x 4", swallows only itself.
    return(length(stray) > 0L || any(has_inches))
  }
  if (length(stray) == 0L) return(FALSE)
  .delimited_stop(
    table, min(stray), "has a quotation mark that would swallow the cells behind it. ",
    "Write a cell like 5'11\" as \"5'11\"\"\", or end the quotation."
  )
}

# What a file needs whose rows are wider than its header, or than its first rows.
.column_arguments <- function(table) {
  width <- table$width[table$ends]
  if (!table$options$header) {
    # R looks at five rows and would break a wider one in two.
    return(if (max(width) > max(utils::head(width, 5L))) list(col.names = paste0("V", seq_len(max(width)))))
  }
  header <- table$ends[1L]
  rows <- table$ends[-1L]
  surplus <- width[-1L] - width[1L]
  if (all(surplus <= 0L)) return(list())

  # Separators at the end of a row add nothing to it. Blanks there are no cells in the first place.
  is_padded <- surplus <= 0L
  for (count in if (nzchar(table$options$sep)) unique(surplus[!is_padded])) {
    same <- surplus == count
    end <- paste0("(?:", table$pattern$sep, table$pattern$blank, "){", count, "}$")
    is_padded[same] <- .has_pattern(table$lines[rows[same]], end)
  }
  if (all(surplus == 1L) && .has_row_names(table, all(is_padded))) return(list())
  if (all(is_padded)) {
    added <- paste0("surplus", seq_len(max(surplus)))
    classes <- stats::setNames(rep("NULL", length(added)), added)
    return(list(header = FALSE, skip = header, col.names = c(.header_names(table), added), colClasses = classes))
  }
  wide <- which(!is_padded)[1L]
  advice <- if (width[1L] == 1L) "Choose another delimiter" else "Put a cell that holds the separator in quotation marks"
  .delimited_stop(
    table, rows[wide], "has ", width[-1L][wide], " cells, but the header in line ", header, " has ", width[1L],
    ". ", advice, ", or skip the lines above the table."
  )
}

# Whether the one more cell that all rows have is their name, as write.table() puts it, or comes from an open separator.
.has_row_names <- function(table, is_padded) {
  # As many as the ends, since a blank line is neither.
  starts <- which(!table$continues & !table$width %in% 0L)
  lines <- table$lines[utils::tail(starts, length(table$ends))]
  if (is_padded) return(all(.has_pattern(lines[-1L], "^\"\\d+\"")))
  # One cell of several words is a title, or the names between other separators.
  if (!.has_pattern(lines[1L], table$pattern$sep, "|\"") && .has_pattern(lines[1L], "\\S[ ;|\t]+\\S")) return(FALSE)
  # A separator in quotation marks is no open one. A mark stays, or the blanks around a quotation would meet.
  if (nzchar(table$quote)) lines <- gsub("\"[^\"]*(\"|$)", "\"", lines, useBytes = TRUE)
  has_blank <- .has_pattern(lines, table$pattern$sep, " [[:alpha:]]")
  has_blank[1L] || !all(has_blank[-1L])
}

.header_names <- function(table) {
  lines <- table$lines[seq_len(table$ends[1L])]
  names(.read_delimited(text = lines, options = table$options, arguments = list(skip = 0L, quote = table$quote)))
}

# `colClasses` for the columns with whole numbers that R would round.
.long_columns <- function(table, names) {
  edge <- paste0("[\"", table$pattern$edge, "]")
  long <- paste0("[+-]?0*+", .LONG_NUMBER, "\\s*(?:$|", edge, ")")
  # Most files have none. This takes a fraction of the time of "\\d{16}", and passes over decimals.
  has_long <- .has_pattern(table$lines, "^(?:\\d{0,15}+(?:[.]\\d*+)*+[^\\d.]++)*+\\d{16}")
  has_long[has_long] <- .has_pattern(table$lines[has_long], "(?:^|", edge, ")\\s*", long)
  if (table$options$header) has_long[seq_len(table$ends[1L])] <- FALSE
  if (!any(has_long)) return(NULL)

  record <- cumsum(!table$continues)
  width <- max(table$width, na.rm = TRUE)
  start <- 1:1000 + if (table$options$header) table$ends[1L] else 0L
  columns_in <- function(lines) {
    lines <- table$lines[record %in% record[c(start, lines)]]
    cells <- utils::read.table(
      text = lines, sep = table$options$sep, quote = table$quote, fill = TRUE,
      comment.char = "", colClasses = "character", col.names = seq_len(width), na.strings = character()
    )
    # A large result such as exp(40) is written as a whole number too, but stands among fractions. "1.23E+18" is none:
    # so Excel shortens an id.
    has_ids <- function(column) {
      any(.has_pattern(column, "^\\s*", long)) && !any(.has_pattern(column, "^\\s*[+-]?\\d*[.]\\d++(?!E[+])"))
    }
    which(vapply(cells, has_ids, NA))
  }
  # A thousand rows tell most columns, and reading all would take as long as the load itself.
  lines <- which(has_long)
  found <- columns_in(utils::head(lines, 1000L))
  lines <- lines[-seq_len(min(1000L, length(lines)))]
  # PCRE takes no pattern for many more columns.
  if (max(found, 0L) < 300L) {
    cell <- paste0(table$pattern$cell, "(?:$|", table$pattern$sep, ")")
    other <- paste0("(?!\\s*\"?\\s*", long, ")", cell)
    known <- paste0(replace(rep(other, max(found, 0L)), found, cell), collapse = "")
    is_known <- .has_pattern(table$lines[lines], "^", known, "(?:", other, ")*+$")
    lines <- lines[table$continues[lines] | table$opens[lines] | !is_known]
  }
  if (length(lines) > 0L) found <- union(found, columns_in(lines))

  if (is.null(names)) {
    names <- if (table$options$header) .header_names(table) else paste0("V", seq_len(width))
    # The first column holds the rows' names.
    if (width > length(names)) found <- setdiff(found - 1L, 0L)
  }
  stats::setNames(rep("character", length(found)), names[found])
}
