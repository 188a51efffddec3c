# Values as the texts that a grid shows. An edit writes the shown text back, so nothing is rounded
# to R's seven digits.

.MAX_SUMMARY_CHARS <- 60L

# 15 significant digits, no padding, and an exponent only below 1e-6 and from 1e21 on.
.format_numbers <- function(x) {
  text <- sprintf("%.15g", x + 0) # Adding 0 turns -0 into 0.
  in_full <- grepl("e", text, fixed = TRUE) & abs(x) >= 1e-6 & abs(x) < 1e21
  text[in_full] <- vapply(x[in_full], format, "", digits = 15L, scientific = FALSE, decimal.mark = ".")
  text
}

# "%OS" cuts off where it should round, and shows 0.1 s as none.
.format_times <- function(x) {
  x <- as.POSIXct(x)
  micros <- round(as.numeric(x) %% 1 * 1e6)
  whole <- format(.POSIXct(floor(as.numeric(x)) + micros %/% 1e6, attr(x, "tzone")), "%Y-%m-%d %H:%M:%S")
  fraction <- sub("\\.?0*$", "", sprintf(".%06.0f", micros %% 1e6))
  ifelse(is.finite(micros), paste0(whole, fraction), as.character(as.numeric(x)))
}

# One text for each element of a vector or row of a table's column; a missing value is "NA".
.format_cells <- function(x) {
  text <- as.character(.cell_texts(x))
  replace(text, is.na(text), "NA")
}

.cell_texts <- function(x) {
  # Hmisc puts this class before a column's own. After x / 2 that is still "integer", and to set it would drop decimals.
  if (inherits(x, "labelled")) class(x) <- setdiff(class(x), c("labelled", "numeric", "integer", "logical"))
  if (length(dim(x)) > 1L) return(.format_nested_rows(x))
  if (inherits(x, "sfc")) return(vapply(unclass(x), .format_geometry, ""))
  if (inherits(x, "geos_geometry")) return(.format_geos(x))
  if (inherits(x, "POSIXt")) return(.format_times(x))
  if (is.factor(x) || is.character(x)) return(as.character(x))

  is_bare <- !is.object(x) || inherits(x, c("AsIs", "table", "ts", "units", "haven_labelled", "vctrs_list_of")) ||
    identical(class(x), "difftime")
  if (!is_bare) {
    text <- .or_else(trimws(.dispatch_globally(format, x)))
    # R gives a time of day as many decimals as its neighbours need, which an edit of one of these would change.
    if (inherits(x, "hms")) text <- sub("[.]0+$|([.]\\d*[1-9])0+$", "\\1", text)
    if (length(text) == length(x)) return(replace(text, is.na(x), NA))
  }
  x <- unclass(x)
  if (is.list(x)) vapply(x, .format_list_cell, "") else if (is.double(x)) .format_numbers(x) else as.character(x)
}

# A column may itself be a matrix or a data frame.
.format_nested_rows <- function(x) {
  if (!is.data.frame(x)) x <- as.data.frame(x)
  if (length(x) == 0L) return(character(nrow(x)))
  do.call(paste, c(unname(lapply(x, .format_cells)), sep = ", "))
}

.format_list_cell <- function(value) {
  if (is.null(value)) return("NULL")
  if (inherits(value, "sfg")) return(.format_geometry(value))
  if (!is.atomic(value)) return(paste0("<", .first_class(value), ">"))
  .shorten(paste(.format_cells(value[seq_len(min(length(value), .MAX_SUMMARY_CHARS))]), collapse = ", "))
}

.shorten <- function(text) {
  text <- .valid_utf8(text)
  long <- which(nchar(text) > .MAX_SUMMARY_CHARS)
  replace(text, long, paste0(substr(text[long], 1L, .MAX_SUMMARY_CHARS - 3L), "..."))
}

# The beginning of an sf geometry's WKT, made from its first positions alone.
.format_geometry <- function(geometry) {
  if (length(geometry) == 0L || (!is.list(geometry) && all(is.na(unclass(geometry))))) return(NA_character_)
  part <- geometry
  depth <- 1L
  is_whole <- TRUE
  while (is.list(part) && length(part) > 0L) {
    is_whole <- is_whole && length(part) == 1L
    part <- part[[1L]]
    depth <- depth + 1L
  }
  positions <- if (is.matrix(part)) unclass(part) else matrix(as.numeric(part), nrow = 1L)
  format_position <- function(i) paste(sprintf("%.7g", positions[i, ]), collapse = " ")
  shown <- vapply(seq_len(min(nrow(positions), 3L)), format_position, "")
  ending <- if (is_whole && nrow(positions) <= 3L) strrep(")", depth) else ", ..."
  paste0(class(geometry)[[2L]], " ", strrep("(", depth), paste(shown, collapse = ", "), ending)
}

.format_geos <- function(x) {
  text <- .shorten(geos::geos_write_wkt(x, precision = 7L))
  replace(text, which(geos::geos_is_empty(x)), NA)
}

# Columns of cell texts as a JSON array of `n` rows.
.rows_json <- function(columns, n) {
  if (length(columns) == 0L) return(.json_array(rep("[]", n)))
  cells <- do.call(paste, c(unname(lapply(columns, .json_strings)), sep = ","))
  .json_array(paste0("[", cells, "]", recycle0 = TRUE))
}
