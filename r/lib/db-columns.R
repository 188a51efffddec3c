# R's columns as SQL columns and back. What SQL cannot say (labels, level order, time zones, units, row names) is the
# table's "shape", serialized in the catalogue's `data`:
#   frame    attributes of the data frame
#   columns  by name: `attributes` and storage `type`, or `kept` (the class) of a column that has no SQL type
#   by_row   serialized once more, so that a page of the grid need not unpack it: `row_names` and the `kept`
#            columns, both in the order of the keys
#   geometry for a layer: name, position and CRS of its geometry column

# SQL counts microseconds in 64 bits.
.TVIK_MAX_SECONDS <- 9e12

.tvik_has_sql_type <- function(column) {
  is_plain <- typeof(column) %in% c("logical", "integer", "double", "character")
  if (!is_plain || !is.null(dim(column)) || isS4(column)) return(FALSE)
  if (!is.factor(column)) return(!is.character(column) || .tvik_is_unicode(column))
  # NULL cannot stand for a missing level and for a missing value at once.
  .tvik_is_unicode(levels(column)) && !(anyNA(levels(column)) && anyNA(column))
}

# The driver would write the bytes of a text read in the wrong encoding as "<df>", beyond repair.
.tvik_is_unicode <- function(text) {
  valid <- validUTF8(text)
  all(valid) || all(Encoding(text[!valid]) == "latin1")
}

.tvik_is_geometry <- function(column) inherits(column, c("sfc", "geos_geometry"))

# `values` to stage, the SQL `cast` they need, and the column's `shape`. A column without an SQL type is kept whole
# beside the table, which shows its text.
.tvik_encode_column <- function(column) {
  if (!.tvik_has_sql_type(column)) {
    text <- if (.tvik_is_geometry(column)) .tervik_wkt(.tervik_as_sfc(column)) else .cell_texts(column)
    return(list(values = .valid_utf8(as.character(text)), shape = list(kept = class(column)[1L]), kept = column))
  }
  attributes <- attributes(column)
  if (is.null(attributes)) return(list(values = column))
  attributes$names <- NULL
  c(.tvik_sql_values(column), list(shape = list(attributes = .tvik_lasting(attributes), type = typeof(column))))
}

# Some readers leave a pointer beside the data, such as readr to the problems it met.
.tvik_lasting <- function(attributes) Filter(.survives_saving, attributes)

.tvik_serialize_by_row <- function(by_row) .tvik_serialize_rds(by_row, toString(names(by_row$kept)))

# A column that has attributes, as one of the few classes that the driver knows.
.tvik_sql_values <- function(column) {
  if (inherits(column, "integer64")) {
    return(list(values = bit64::as.character.integer64(column), cast = "CAST(%s AS BIGINT)"))
  }
  # An ENUM can neither be empty nor have a missing member.
  if (is.factor(column)) {
    return(list(values = if (nlevels(column) == 0L || anyNA(levels(column))) as.character(column) else column))
  }
  bare <- as.vector(unclass(column))
  list(values = (if (!is.character(bare)) .tvik_sql_times(column, as.numeric(bare))) %||% bare)
}

# NULL for other columns, and for times that SQL's types would cut or wrap around in silence: those stay numbers.
.tvik_sql_times <- function(column, numbers) {
  within <- function(limit) max(numbers, 0, na.rm = TRUE) < limit && min(numbers, 0, na.rm = TRUE) > -limit
  if (inherits(column, "Date")) {
    if (!within(.Machine$integer.max) || max(abs(numbers - trunc(numbers)), 0, na.rm = TRUE) > 0) return(NULL)
    # The column itself where it will do: a copy of a long one costs a garbage collection.
    if (is.double(column) && identical(class(column), "Date")) column else .Date(numbers)
  } else if (inherits(column, "POSIXct")) {
    if (within(.TVIK_MAX_SECONDS)) .POSIXct(numbers, "UTC")
  } else if (inherits(column, "difftime")) {
    units <- attr(column, "units")
    if (within(.TVIK_MAX_SECONDS / .tvik_seconds_per(units))) .tvik_interval(numbers, units)
  }
}

.tvik_interval <- function(amounts, units) {
  .difftime(amounts * .tvik_seconds_per(units), "secs")
}

.tvik_seconds_per <- function(units) {
  as.numeric(.difftime(1, units %||% "secs"), units = "secs")
}

.tvik_decode_column <- function(values, shape) {
  attributes <- shape$attributes
  if (is.null(attributes)) return(values)
  if ("factor" %in% attributes$class) {
    # Edits may have added levels.
    attributes$levels <- union(attributes$levels, levels(values) %||% values[!is.na(values)])
    values <- match(values, attributes$levels)
  } else if ("integer64" %in% attributes$class) {
    values <- bit64::as.integer64(values)
  } else if (inherits(values, "difftime")) {
    values <- unclass(values) / .tvik_seconds_per(attributes$units)
  }
  values <- as.vector(unclass(values))
  if (shape$type == "integer" && all(.tvik_fits_integer(values), na.rm = TRUE)) values <- as.integer(values)
  if (shape$type == "logical" && all(is.na(values))) values <- as.logical(values)
  # Some rows of a time series are no longer that series.
  span <- attributes$tsp
  if (!is.null(span) && round((span[2L] - span[1L]) * span[3L]) + 1 != length(values)) return(values)
  `attributes<-`(values, attributes)
}

.tvik_fits_integer <- function(numbers) {
  !is.nan(numbers) & numbers == round(numbers) & abs(numbers) <= .Machine$integer.max
}

.tvik_staged_sql <- function(column, encoded) {
  sprintf(encoded$cast %||% "%s", column)
}

.tvik_check_column_names <- function(names) {
  if (anyNA(names) || !all(nzchar(names))) stop("Every column needs a name", call. = FALSE)
  if (!.tvik_is_unicode(names)) {
    stop("A column's name is no valid text: ", toString(.valid_utf8(names[!validUTF8(names)])), call. = FALSE)
  }
  folded <- chartr(paste(LETTERS, collapse = ""), paste(letters, collapse = ""), names)
  clashing <- names[folded %in% folded[duplicated(folded)]]
  if (length(clashing) > 0L) {
    stop("Column names in a database must differ in more than case: ", toString(sQuote(clashing, FALSE)), call. = FALSE)
  }
}

# Creates `table` from the key, the columns of `frame` and `more`: encoded columns that belong to no shape.
# Gives the frame's shape. The caller holds the transaction.
.tvik_write_table <- function(con, table, frame, columns = as.list(frame), more = list()) {
  # A collected lazy table brings its old keys along.
  columns <- lapply(columns[!names(columns) %in% .TVIK_KEY], .tvik_encode_column)
  encoded <- c(stats::setNames(list(list(values = seq_len(nrow(frame)))), .TVIK_KEY), columns, more)
  .tvik_check_column_names(names(encoded))
  staged <- paste0("c", seq_along(encoded))
  stage <- .tvik_stage(con, stats::setNames(lapply(encoded, `[[`, "values"), staged))
  selected <- paste(unlist(Map(.tvik_staged_sql, staged, encoded)), "AS", .tvik_qid(names(encoded)))
  .tvik_execute(con, "CREATE OR REPLACE TABLE", .tvik_qid(table), "AS SELECT", .tvik_commas(selected), "FROM", stage)

  field <- function(name) Filter(Negate(is.null), lapply(columns, `[[`, name))
  by_row <- list(row_names = if (.row_names_info(frame) >= 0L) attr(frame, "row.names"), kept = field("kept"))
  own <- setdiff(names(attributes(frame)), c("names", "row.names", ".internal.selfref", "index"))
  structure(
    list(frame = .tvik_lasting(attributes(frame)[own]), columns = field("shape"), by_row = .tvik_serialize_by_row(by_row)),
    class = "tvik_shape"
  )
}

# Tables of earlier versions have no shape.
.tvik_read_shape <- function(meta) {
  blob <- meta$row$shape[[1L]]
  shape <- if (is.raw(blob)) .tvik_unserialize_rds(blob)
  if (inherits(shape, "tvik_shape")) shape else structure(list(columns = list()), class = "tvik_shape")
}

.tvik_write_shape <- function(con, name, shape) {
  .tvik_update_row(con, name, list(data = .tvik_serialize_rds(shape)))
}

.tvik_shape_by_row <- function(shape) {
  if (is.null(shape$by_row)) list(kept = list()) else .tvik_unserialize_rds(shape$by_row)
}

# The shape with `column` described by `encoded`; NULL forgets the column.
.tvik_shape_set <- function(shape, column, encoded) {
  if (!is.null(encoded$kept) || !is.null(shape$columns[[column]]$kept)) {
    by_row <- .tvik_shape_by_row(shape)
    by_row$kept[[column]] <- encoded$kept
    shape$by_row <- .tvik_serialize_by_row(by_row)
  }
  shape$columns[[column]] <- encoded$shape
  shape
}

.tvik_shape_rename <- function(shape, old, new) {
  encoded <- list(shape = shape$columns[[old]])
  if (!is.null(encoded$shape$kept)) encoded$kept <- .tvik_shape_by_row(shape)$kept[[old]]
  .tvik_shape_set(.tvik_shape_set(shape, old, NULL), new, encoded)
}

# The select list that reads a table exactly: the driver would round 64-bit integers to doubles.
.tvik_select_list <- function(meta, shape) {
  wide <- .tvik_qid(names(Filter(function(column) "integer64" %in% column$attributes$class, shape$columns)))
  geometry <- if (.tvik_is_layer(meta)) .tvik_qid(meta$geometry_column)
  replaced <- c(sprintf("CAST(%s AS VARCHAR) AS %s", wide, wide), sprintf("ST_AsWKB(%s) AS %s", geometry, geometry))
  if (length(replaced) == 0L) "*" else c("* REPLACE (", .tvik_commas(replaced), ")")
}

# The rows of a query as a list of R columns; kept columns stay texts.
.tvik_decode_columns <- function(rows, shape) {
  columns <- as.list(rows)
  for (name in intersect(names(shape$columns), names(columns))) {
    columns[[name]] <- .tvik_decode_column(columns[[name]], shape$columns[[name]])
  }
  columns
}

.tvik_slice_column <- function(column, rows) {
  if (identical(as.integer(rows), seq_len(NROW(column)))) return(column)
  if (is.null(dim(column))) column[rows] else vctrs::vec_slice(column, rows)
}

# Decoded columns, the key among them, as the data frame that was saved.
.tvik_restore_frame <- function(columns, meta, shape, by_row = .tvik_shape_by_row(shape)) {
  keys <- columns[[meta$pk_column]]
  columns[[meta$pk_column]] <- NULL
  for (name in intersect(names(by_row$kept), names(columns))) {
    columns[[name]] <- .tvik_slice_column(by_row$kept[[name]], keys)
  }
  # Rows that the user added by SQL have no names.
  row_names <- by_row$row_names[keys]
  if (is.null(row_names) || anyNA(row_names)) row_names <- .set_row_names(length(keys))
  frame <- shape$frame %||% list(class = switch(meta$row$r_class,
    tbl_df = c("tbl_df", "tbl", "data.frame"),
    data.table = c("data.table", "data.frame"),
    "data.frame"
  ))
  attributes(columns) <- c(list(names = as.character(names(columns)), row.names = row_names), frame)
  .tvik_reindex_frame(columns)
}

# Groups and keys describe the rows, which may have been edited or filtered since.
.tvik_reindex_frame <- function(frame) {
  if (inherits(frame, c("grouped_df", "rowwise_df"))) {
    # sf's own method would drop the groups.
    plain <- `class<-`(frame, setdiff(class(frame), "sf"))
    attr(frame, "groups") <- attr(dplyr::dplyr_reconstruct(plain, plain), "groups")
    if (is.null(attr(frame, "groups"))) class(frame) <- setdiff(class(frame), "grouped_df")
  }
  if (!inherits(frame, "data.table") || !requireNamespace("data.table", quietly = TRUE)) return(frame)
  key <- attr(frame, "sorted")
  is_sorted <- length(key) > 0L && all(key %in% names(frame)) &&
    !is.unsorted(do.call(order, c(unname(.subset(frame, key)), method = "radix", na.last = FALSE)))
  if (!is_sorted) attr(frame, "sorted") <- NULL
  data.table::setalloccol(frame)
}
