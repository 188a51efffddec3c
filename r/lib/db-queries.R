# Queries on stored tables, such as dplyr::filter(trips, km > 5). SQL knows nothing of time zones, units, labels or list
# columns, so each column that a query hands on unchanged is restored by the shape of the table that it comes from.

# The stored `table` and `column` behind a column of a lazy query; NULL for a computed one. `side` tells the tables of a
# join apart, which may be the same one twice.
.tvik_column_origin <- function(query, name, side = "") {
  if (inherits(query, "lazy_base_remote_query")) return(list(table = as.character(query$x), column = name, side = side))
  if (inherits(query, "lazy_select_query")) {
    expr <- query$select$expr[[match(name, query$select$name)]]
    if (is.symbol(expr)) .tvik_column_origin(query$x, as.character(expr), side)
  } else if (inherits(query, c("lazy_multi_join_query", "lazy_semi_join_query"))) {
    from <- as.list(query$vars[match(name, query$vars$name), ])
    position <- from$table %||% 1L
    .tvik_column_origin(c(list(query$x), query$joins$table)[[position]], from$var, paste(side, position))
  }
}

.tvik_table_shape <- function(con, table) {
  name <- .tvik_object_of_table(con, table)
  if (!is.null(name)) .tvik_read_shape(.tvik_make_meta(.tvik_handle_of_con(con), name))
}

.tvik_query_types <- function(query) {
  described <- .tvik_query(dbplyr::remote_con(query), "DESCRIBE", dbplyr::remote_query(query))
  stats::setNames(described$column_type, described$column_name)
}

.tvik_is_own_query <- function(x) inherits(x, "tbl_dbi") && !is.null(.tvik_handle_of_con(dbplyr::remote_con(x)))

# The driver would round 64-bit integers, and give geometries as bare bytes.
.tvik_read_query <- function(query) {
  types <- .tvik_query_types(query)
  wide <- names(types)[types == "BIGINT"]
  as_text <- .tvik_qid(c(wide, names(types)[startsWith(types, "GEOMETRY")]))
  replaced <- if (length(as_text) > 0L) c("REPLACE (", .tvik_commas(sprintf("%s::VARCHAR AS %1$s", as_text)), ")")
  rows <- .tvik_query(dbplyr::remote_con(query), "SELECT *", replaced, "FROM (", dbplyr::remote_query(query), ")")
  rows[wide] <- lapply(rows[wide], function(digits) {
    numbers <- as.numeric(digits)
    if (any(abs(numbers) >= 2^53, na.rm = TRUE)) bit64::as.integer64(digits) else numbers
  })
  rows
}

# For whoever saves the rows: a column such as a list is no more than a text in a query that has lost the key.
.tvik_signal_text <- function(column) {
  signalCondition(structure(list(message = column, call = NULL), class = c(".tvik_text", "condition")))
}

# `origins` are those of the columns that come from one table. What is stored beside it is found by its key.
.tvik_restore_columns <- function(rows, origins, shape) {
  stored <- vapply(origins, `[[`, "", "column")
  keys <- if (.TVIK_KEY %in% stored) rows[[names(stored)[match(.TVIK_KEY, stored)]]]
  by_row <- if (!is.null(keys)) .tvik_shape_by_row(shape)
  for (name in names(stored)) {
    kept <- by_row$kept[[stored[[name]]]]
    rows[[name]] <- if (is.null(kept)) {
      described <- shape$columns[[stored[[name]]]]
      if (!is.null(described$kept)) .tvik_signal_text(name)
      .tvik_decode_column(rows[[name]], described)
    } else {
      .tvik_slice_column(kept, keys)
    }
  }
  row_names <- by_row$row_names[keys]
  if (is.character(row_names) && !anyNA(row_names) && !anyDuplicated(row_names)) attr(rows, "row.names") <- row_names
  rows
}

# For generated code: dplyr::collect(), with the values as they were saved and geometries as text.
tvik_collect <- function(x) {
  if (!.tvik_is_own_query(x)) return(dplyr::collect(x))
  rows <- .tvik_read_query(x)
  origins <- lapply(stats::setNames(nm = names(rows)), function(name) .tvik_column_origin(x$lazy_query, name))
  origins <- Filter(Negate(is.null), origins)
  for (of_table in split(origins, vapply(origins, `[[`, "", "side"))) {
    rows <- .tvik_restore_columns(rows, of_table, .tvik_table_shape(dbplyr::remote_con(x), of_table[[1L]]$table))
  }
  # A tibble would lose the row names at its next change.
  if (.row_names_info(rows) > 0L) rows else dplyr::grouped_df(rows, dplyr::group_vars(x))
}
