# All that depends on DuckDB's spatial extension. It is downloaded on first use and may be out of reach, so layers are
# stored and searched with DuckDB's own geometry type and with sf. The extension adds the R-tree that speeds searches
# up, and its functions for the user's own SQL.

# Never inside a transaction: a failing LOAD would abort it.
.tvik_load_spatial_ext <- function(con, handle = NULL, install = TRUE) {
  if (!is.null(handle) && isTRUE(.tervik_env$db_conns[[handle]]$spatial_loaded)) return(TRUE)
  succeeds <- function(sql) !is.null(.or_else(.tvik_execute(con, sql)))
  loaded <- succeeds("LOAD spatial")
  # Offline, each try costs seconds.
  if (!loaded && install && is.null(.tervik_env$spatial_install_tried)) {
    .tervik_env$spatial_install_tried <- TRUE
    loaded <- succeeds("INSTALL spatial") && succeeds("LOAD spatial")
  }
  if (loaded && !is.null(handle)) .tervik_env$db_conns[[handle]]$spatial_loaded <- TRUE
  loaded
}

# Without the extension an R-tree blocks every edit of its table, and the next checkpoint invalidates the database.
.tvik_prepare_spatial <- function(con) {
  trees <- .tvik_query(con, "SELECT index_name, table_name FROM duckdb_indexes() WHERE sql ILIKE '%USING RTREE%'")
  if (.tvik_load_spatial_ext(con, install = nrow(trees) > 0L)) return(invisible())
  for (i in seq_len(nrow(trees))) .tvik_drop_index(con, trees$table_name[i], trees$index_name[i])
}

.tvik_index_name <- function(table) {
  paste0(table, "_geom_idx")
}

.tvik_record_index <- function(con, table, exists) {
  sql <- "UPDATE _tvik_objects SET has_spatial_index = ? WHERE table_name = ?"
  .tvik_execute(con, sql, params = list(exists, table))
}

.tvik_drop_index <- function(con, table, index = .tvik_index_name(table)) {
  .tvik_execute(con, "DROP INDEX IF EXISTS", .tvik_qid(index))
  .tvik_record_index(con, table, FALSE)
}

# After the commit: CREATE INDEX fails in a transaction that updated the table. A layer works without its index.
.tvik_create_index <- function(con, table, handle = NULL) {
  if (!.tvik_load_spatial_ext(con, handle)) return(invisible())
  index <- .tvik_qid(.tvik_index_name(table))
  .or_else({
    .tvik_execute(con, "CREATE INDEX", index, "ON", .tvik_qid(table), "USING RTREE (geometry)")
    .tvik_record_index(con, table, TRUE)
  })
}

# A transaction that alters the columns of a table, which an index on it would block.
.tvik_alter_table <- function(meta, work) {
  if (isTRUE(meta$row$has_spatial_index)) {
    .tvik_drop_index(meta$con, meta$table_name)
    on.exit(.tvik_create_index(meta$con, meta$table_name, meta$handle))
  }
  .tvik_transaction(meta$con, work)
}
