# Select by Query: which rows of an object does an expression keep? The expression runs on a copy
# that carries its row numbers in a hidden column; the user's object never changes.

.ROW_COLUMN <- ".tervik_row"

handle_selection_query <- function(body) {
  .reply_or_error(status = 200L, {
    path <- .required(body, "sourceName")
    env <- .env_of(body, "sourceEnv")
    source <- .selectable_table(.resolve_access_path(path, body[["sourceEnv"]]))

    steps <- .parse_access_path(path)
    scope <- new.env(parent = if (.sees_global(env)) env else globalenv())
    scope[[steps[[1L]]]] <- .replace_at(env[[steps[[1L]]]], steps[-1L], .with_row_numbers(source))
    kept <- suppressMessages(eval(.parse_code(.required(body, "code")), scope))
    .success_response(rowIndices = .json_array(.json_whole_numbers(sort(unique(.kept_rows(kept, source))) - 1L)))
  })
}

# The query may name other datasets of .GlobalEnv.
.sees_global <- function(env) .is_global(env) || (!identical(env, emptyenv()) && .sees_global(parent.env(env)))

.selectable_table <- function(x) {
  if (inherits(x, c("sfc", "sfg", "geos_geometry"))) return(sf::st_sf(geometry = .tervik_as_sfc(x)))
  if (inherits(x, "tbl_dbi")) {
    x <- tvik_collect(x)
    # The grid shows a database table in the order of its key.
    if ("_tvik_rowid" %in% names(x)) x <- x[order(x[["_tvik_rowid"]]), ]
    # With their keys, no two rows would be duplicates.
    x[["_tvik_rowid"]] <- NULL
  }
  .expect_kind(is.data.frame(x), x, "a data frame")
  if (inherits(x, "sf")) loadNamespace("sf")
  # "Top 5" means five rows, not five of each group.
  if (inherits(x, c("grouped_df", "rowwise_df"))) dplyr::ungroup(x) else x
}

.with_row_numbers <- function(frame) {
  # To dplyr all row numbers are equal, so that distinct() still finds the duplicates.
  if (requireNamespace("vctrs", quietly = TRUE)) {
    registerS3method("vec_proxy_equal", "tervik_row", function(x, ...) integer(length(x)), asNamespace("vctrs"))
  }
  frame[[.ROW_COLUMN]] <- structure(seq_len(nrow(frame)), class = "tervik_row")
  frame
}

# `container` with `value` at the end of `steps`. An environment on the way is copied into a list,
# since assigning into it would reach the user's.
.replace_at <- function(container, steps, value) {
  if (length(steps) == 0L) return(value)
  if (is.environment(container)) container <- .env_values(container)
  container[[steps[[1L]]]] <- .replace_at(container[[steps[[1L]]]], steps[-1L], value)
  container
}

.kept_rows <- function(kept, source) {
  if (!is.data.frame(kept)) stop("The query must give rows of the data, not a value of class ", .first_class(kept))
  if (.ROW_COLUMN %in% names(kept)) return(as.integer(unclass(kept[[.ROW_COLUMN]])))
  if (nrow(kept) == 0L) return(integer())

  # Row names that were counted afresh say nothing about where the rows came from.
  renumbered <- .row_names_info(kept) < 0L && nrow(kept) != nrow(source)
  rows <- match(row.names(kept), row.names(source))
  if (renumbered || anyNA(rows)) stop("The rows of the result can't be traced to the data: keep all its columns")
  rows
}
