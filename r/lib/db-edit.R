# The dataset operations that change a stored table.

.tvik_reserved_columns <- function(meta) {
  c(meta$pk_column, if (.tvik_is_layer(meta)) c(.TVIK_TRUE_WKT, meta$geometry_column))
}

.tvik_refuse_reserved <- function(meta, column, verb) {
  if (tolower(column) %in% tolower(.tvik_reserved_columns(meta))) {
    stop("Column '", column, "' belongs to the dataset's structure and cannot be ", verb, call. = FALSE)
  }
}

# The SQL type of a column of the user's own.
.tvik_user_column <- function(meta, column, verb) {
  .tvik_refuse_reserved(meta, column, verb)
  type <- unname(.tvik_column_types(meta$con, meta$table_name)[column])
  if (is.na(type)) stop("Column '", column, "' not found in '", meta$name, "'", call. = FALSE)
  type
}

.tvik_alter <- function(meta, ...) {
  .tvik_execute(meta$con, "ALTER TABLE", .tvik_qid(meta$table_name), ...)
}

.tvik_update <- function(meta, ..., params = NULL) {
  .tvik_execute(meta$con, "UPDATE", .tvik_qid(meta$table_name), "AS stored SET", ..., params = params)
}

.tvik_parse_number <- function(value) {
  number <- suppressWarnings(as.numeric(value))
  if (is.na(number) && !is.nan(number)) stop("'", value, "' is not a number", call. = FALSE)
  number
}

# DuckDB would read 12/11/10 as a day of the year 12.
.tvik_check_date <- function(text) {
  if (!grepl("^\\s*[0-9]{4}[-/]", text)) stop("'", text, "' is not a date of the form YYYY-MM-DD", call. = FALSE)
  text
}

# The grid shows times in the column's own zone, the table holds them in UTC.
.tvik_parse_time <- function(text, zone) {
  pattern <- "^ *([0-9]{4}-[0-9]{2}-[0-9]{2})([ T]([0-9]{1,2}:[0-9]{2})(:[0-9.]+)?)? *$"
  parts <- regmatches(text, regexec(pattern, text))[[1L]]
  full <- paste0(parts[2L], " ", sub("^$", "00:00", parts[4L]), sub("^$", ":00", parts[5L]))
  time <- as.POSIXct(full, tz = zone, format = "%Y-%m-%d %H:%M:%OS")
  if (is.na(time)) stop("'", text, "' is not a time of the form YYYY-MM-DD HH:MM:SS", call. = FALSE)
  .POSIXct(as.numeric(time), "UTC")
}

# The `value` to bind for what was typed, and the `wider` type that the column needs first to hold it exactly.
.tvik_cell_value <- function(value, type, attributes, con) {
  if (is.null(value)) return(list(value = NA))
  text <- if (is.numeric(value)) .format_numbers(value) else as.character(value)
  if (startsWith(type, "ENUM(")) {
    levels <- levels(.tvik_query(con, "SELECT CAST(NULL AS", type, ") AS x")$x)
    wider <- if (!text %in% levels) paste0("ENUM(", .tvik_commas(.tvik_literal(c(levels, text))), ")")
    return(list(value = text, wider = wider))
  }
  if ("integer64" %in% attributes$class && !grepl("^\\s*[-+]?[0-9]+\\s*$", text)) {
    stop("'", text, "' is not a whole number", call. = FALSE)
  }
  if (grepl("^U?(TINYINT|SMALLINT|INTEGER|BIGINT)$", type)) {
    number <- .tvik_parse_number(value)
    fits <- isTRUE(if (type == "INTEGER") .tvik_fits_integer(number) else is.finite(number) && number == round(number))
    return(if (fits) list(value = text) else list(value = number, wider = "DOUBLE"))
  }
  list(value = switch(type,
    DOUBLE = .tvik_parse_number(value),
    DATE = .tvik_check_date(text),
    TIMESTAMP = .tvik_parse_time(text, if (is.null(attributes)) "UTC" else c(attributes$tzone, "")[1L]),
    INTERVAL = if ("hms" %in% attributes$class) text else .tvik_interval(.tvik_parse_number(value), attributes$units),
    text
  ))
}

.tvik_update_cell <- function(meta, body) {
  column <- .required(body, "column")
  row <- .tvik_key_is(meta, .tvik_whole_field(body, "rowId"))
  type <- .tvik_user_column(meta, column, "edited in the grid")
  shape <- .tvik_read_shape(meta)$columns[[column]]
  if (!is.null(shape$kept)) {
    stop("Column '", column, "' holds values that have no SQL type; load the object to edit them", call. = FALSE)
  }
  if (is.list(body[["value"]])) stop("value must be a number, a text or null", call. = FALSE)
  cell <- .tvik_cell_value(body[["value"]], type, shape$attributes, meta$con)
  update <- function() .tvik_update(meta, .tvik_qid(column), "= ? WHERE", row, params = list(cell$value))
  if (is.null(cell$wider)) {
    .tvik_transaction(meta$con, update())
  } else if (nrow(.tvik_query(meta$con, "SELECT 1 FROM", .tvik_qid(meta$table_name), "WHERE", row)) > 0L) {
    .tvik_alter_table(meta, {
      .tvik_alter(meta, "ALTER COLUMN", .tvik_qid(column), "TYPE", cell$wider)
      update()
    })
  }
  list()
}

.tvik_delete_rows <- function(meta, body) {
  keys <- .tvik_whole_numbers(.required(body, "rowIds"), "Each of rowIds")
  table <- .tvik_qid(meta$table_name)
  .tvik_with_rebinding(meta$handle, meta$name, .tvik_transaction(meta$con, {
    stage <- .tvik_stage(meta$con, list(id = keys))
    .tvik_execute(meta$con, "DELETE FROM", table, "WHERE", .tvik_qid(meta$pk_column), "IN (SELECT id FROM", stage, ")")
    .tvik_update_row(meta$con, meta$name, list(n_rows = .tvik_query(meta$con, "SELECT count(*) AS n FROM", table)$n))
  }))
  if (.tvik_is_layer(meta)) .tvik_refresh_bbox(meta$con, meta$name, meta$table_name, meta$geometry_column)
  list()
}

# Changes the columns of a table together with its shape: `change` takes the shape and gives the new one.
.tvik_change_columns <- function(meta, change) {
  shape <- .tvik_read_shape(meta)
  .tvik_with_rebinding(meta$handle, meta$name, {
    .tvik_alter_table(meta, .tvik_write_shape(meta$con, meta$name, change(shape)))
  })
  list()
}

.tvik_check_new_name <- function(meta, column, replaces) {
  .tvik_refuse_reserved(meta, column, "replaced")
  .tvik_check_column_names(c(setdiff(names(.tvik_column_types(meta$con, meta$table_name)), replaces), column))
}

.tvik_rename_column <- function(meta, body) {
  old <- .required(body, "oldName")
  new <- .required(body, "newName")
  .tvik_user_column(meta, old, "renamed")
  .tvik_check_new_name(meta, new, replaces = old)
  .tvik_change_columns(meta, function(shape) {
    .tvik_alter(meta, "RENAME COLUMN", .tvik_qid(old), "TO", .tvik_qid(new))
    .tvik_shape_rename(shape, old, new)
  })
}

.tvik_delete_column <- function(meta, body) {
  column <- .required(body, "column")
  .tvik_user_column(meta, column, "deleted")
  .tvik_change_columns(meta, function(shape) {
    .tvik_alter(meta, "DROP COLUMN", .tvik_qid(column))
    .tvik_shape_set(shape, column, NULL)
  })
}

# The R type of each column that SQL computes with as R would, NA for the others.
.tvik_plain_columns <- function(meta) {
  types <- .tvik_column_types(meta$con, meta$table_name)
  plain <- stats::setNames(names(.TVIK_SQL_TYPES)[match(types, .TVIK_SQL_TYPES)], names(types))
  classed <- Filter(function(shape) !is.null(shape$kept %||% shape$attributes$class), .tvik_read_shape(meta)$columns)
  replace(plain, names(classed), NA)
}

# Gives `column` the SQL type and the values of `expression`, in its old place if there is a column of that name.
.tvik_set_column <- function(meta, column, type, expression = NULL) {
  quoted <- .tvik_qid(column)
  if (.tvik_has_col(meta$con, meta$table_name, column)) {
    return(.tvik_alter(meta, "ALTER COLUMN", quoted, "TYPE", type, "USING", expression %||% "NULL"))
  }
  .tvik_alter(meta, "ADD COLUMN", quoted, type)
  if (!is.null(expression)) .tvik_update(meta, quoted, "=", expression)
}

# The formula's value for every row, in the order of the keys.
.tvik_compute_column <- function(meta, formula, n) {
  columns <- as.list(if (.tvik_is_layer(meta)) .tvik_materialize_sf(meta, as_geos = FALSE) else .tvik_read_frame(meta))
  # The grid shows the geometry under the table's name for it.
  if (.tvik_is_layer(meta)) columns[[meta$geometry_column]] <- columns[[attr(columns, "sf_column")]]
  value <- suppressWarnings(eval(formula, columns, globalenv()))
  if (inherits(value, "POSIXlt")) value <- as.POSIXct(value)
  if (!(is.atomic(value) || is.list(value)) || !NROW(value) %in% c(1L, n) || is.null(value)) {
    stop(sprintf("The formula must give one value or one for each of the %d rows", n), call. = FALSE)
  }
  if (NROW(value) == n) value else .tvik_slice_column(value, rep(1L, n))
}

.tvik_add_computed_column <- function(meta, column, formula) {
  key <- .tvik_qid(meta$pk_column)
  keys <- .tvik_query(meta$con, "SELECT", key, "FROM", .tvik_qid(meta$table_name), "ORDER BY", key)[[1L]]
  value <- .tvik_compute_column(meta, formula, length(keys))
  encoded <- .tvik_encode_column(value)
  # Kept values are found by key, gaps included.
  if (!is.null(encoded$kept)) encoded$kept <- .tvik_slice_column(value, match(seq_len(max(0L, keys)), keys))
  .tvik_change_columns(meta, function(shape) {
    stage <- .tvik_stage(meta$con, list(id = keys, value = encoded$values))
    staged <- .tvik_staged_sql("staged.value", encoded)
    type <- .tvik_query(meta$con, "DESCRIBE SELECT", staged, "FROM", stage, "AS staged")$column_type
    .tvik_set_column(meta, column, type)
    .tvik_update(meta, .tvik_qid(column), "=", staged, "FROM", stage, "AS staged WHERE staged.id = stored.", key)
    .tvik_shape_set(shape, column, encoded)
  })
}

.tvik_add_column <- function(meta, body) {
  column <- .required(body, "newColumn")
  formula <- .parse_code(.required(body, "formula"))
  if (length(formula) != 1L) stop("The formula must be one R expression", call. = FALSE)
  .tvik_check_new_name(meta, column, replaces = column)
  term <- tryCatch(.tvik_formula_sql(formula[[1L]], .tvik_plain_columns(meta)), .tvik_unsupported = function(e) NULL)
  if (is.null(term)) {
    .tvik_add_computed_column(meta, column, formula[[1L]])
  } else {
    .tvik_change_columns(meta, function(shape) {
      .tvik_set_column(meta, column, .TVIK_SQL_TYPES[[term$type]], term$sql)
      .tvik_shape_set(shape, column, NULL)
    })
  }
  list(used_pushdown = !is.null(term))
}

# A WKT text in EPSG:4326 as the geometry for the row with that key.
.tvik_place_edit <- function(wkt, key, meta) {
  edit <- .tervik_parse_edits(wkt)
  if (!.tervik_needs_transform(.tvik_layer_crs(meta))) return(edit[[1L]])
  shape <- .tvik_read_shape(meta)
  own <- .tvik_layer_rows(meta, shape, where = .tvik_key_is(meta, key))
  around <- as.numeric(sf::st_bbox(edit)) + c(-1, -1, 1, 1) * 1e-4
  rows <- rbind(own, if (!anyNA(around)) .tvik_layer_rows(meta, shape, around))
  stored <- .tvik_layer_columns(rows, meta, shape, curves = TRUE)[[meta$geometry_column]]
  .tervik_place_edits(edit, stored, seq_len(nrow(own)))[[1L]]
}

.tvik_update_geometry <- function(meta, body) {
  edits <- .required(body, "edits")
  if (length(edits) == 0L) return(list(applied = 0L))
  keys <- vapply(edits, .tvik_whole_field, 0, "rowId")
  # The last edit of a row holds.
  edits <- edits[!duplicated(keys, fromLast = TRUE)]
  keys <- unique(keys, fromLast = TRUE)
  if (.tvik_has_zm(meta)) stop("'", meta$name, "' has Z or M coordinates, which an edit would lose", call. = FALSE)

  placed <- Map(function(edit, key) .tvik_place_edit(.required(edit, "wkt"), key, meta), edits, keys)
  straight <- .tervik_straighten(.tervik_rebuild_sfc(placed, .tvik_layer_crs(meta)))
  exact <- unlist(Map(function(edit, key) {
    if (.is_text(edit[["wktTrue"]])) .tervik_wkt(.tvik_place_edit(edit[["wktTrue"]], key, meta)) else NA_character_
  }, edits, keys))
  applied <- .tvik_with_rebinding(meta$handle, meta$name, .tvik_write_geometries(meta, keys, straight, exact))
  .tvik_refresh_bbox(meta$con, meta$name, meta$table_name, meta$geometry_column)
  list(applied = applied)
}

.tvik_write_geometries <- function(meta, keys, straight, exact) {
  has_curves <- .tvik_has_col(meta$con, meta$table_name, .TVIK_TRUE_WKT)
  first_curve <- !has_curves && !all(is.na(exact))
  write <- function() {
    if (first_curve) .tvik_alter(meta, "ADD COLUMN", .tvik_qid(.TVIK_TRUE_WKT), "VARCHAR")
    stage <- .tvik_stage(meta$con, list(id = keys, wkb = .tvik_wkb(straight), exact = exact))
    applied <- .tvik_update(
      meta, .tvik_qid(meta$geometry_column), "= ST_GeomFromWKB(edit.wkb)",
      if (has_curves || first_curve) c(",", .tvik_qid(.TVIK_TRUE_WKT), "= edit.exact"),
      "FROM", stage, "AS edit WHERE edit.id = stored.", .tvik_qid(meta$pk_column)
    )
    types <- toString(union(.tvik_stored_geometry_types(meta), .tervik_geometry_types(straight)))
    # Until it is measured again there is no extent: the old one would hide a feature that has left it.
    if (applied > 0L) .tvik_update_row(meta$con, meta$name, c(.tvik_bbox_fields(NULL), list(geometry_type = types)))
    applied
  }
  if (first_curve) .tvik_alter_table(meta, write()) else .tvik_transaction(meta$con, write())
}
