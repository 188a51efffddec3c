# Open project databases: the one way to open a file, to change it and to get it back after a fatal error.

.TVIK_STAGE <- "_tvik_stage"

# DuckDB's message without the statement and the driver's notes that follow it.
.tvik_error_text <- function(error) {
  trimws(sub("(?s)\\s*(\nLINE [0-9]+:|(\u2139|\ni) Context).*", "", conditionMessage(error), perl = TRUE))
}

.tvik_get_con <- function(handle) {
  entry <- if (.is_text(handle)) .tervik_env$db_conns[[handle]]
  entry$con %||% stop("Unknown database handle: ", handle, call. = FALSE)
}

# What tells a file from another one of the same path; NA where that can't be known. Opening the file to look would
# release its lock. Windows lets nobody replace an open file.
.tvik_inode <- function(path) {
  if (.Platform$OS.type == "windows") return(NA_character_)
  listed <- .or_else(suppressWarnings(system2("ls", c("-iL", "--", shQuote(path)), stdout = TRUE, stderr = FALSE)))
  sub("^ *([0-9]+) .*", "\\1", as.character(listed)[1L], useBytes = TRUE)
}

# DuckDB would go on writing into a file that was deleted or replaced, and report success.
.tvik_check_file <- function(con) {
  path <- con@driver@dbdir
  if (!file.exists(path)) stop("The database file was moved or deleted: ", path, call. = FALSE)
  if (isTRUE(.tvik_inode(path) != attr(con, "inode"))) {
    stop("The database file was replaced on disk; close it and open it again: ", path, call. = FALSE)
  }
}

# Creates the file when there is none. Without a lasting home DuckDB would download its extensions in every process.
.tvik_connect_file <- function(path) {
  .tvik_require_db_pkgs()
  driver <- duckdb::duckdb(path, home = file.path(.tvik_user_dir(), "duckdb"))
  con <- DBI::dbConnect(driver)
  attr(con, "inode") <- .tvik_inode(driver@dbdir)
  withCallingHandlers(
    {
      .tvik_prepare_spatial(con)
      .tvik_init_schema(con)
      .tvik_seed_meta(con)
    },
    error = function(e) .tvik_disconnect(con)
  )
  con
}

.tvik_disconnect <- function(con) {
  suppressWarnings({
    .or_else(DBI::dbDisconnect(con, shutdown = TRUE))
    .or_else(duckdb::duckdb_shutdown(con@driver))
  })
}

.tvik_create <- function(path) {
  if (file.exists(path)) stop("A file of this name already exists: ", path, call. = FALSE)
  # The driver would hand back the open database whose file was deleted, and create nothing.
  if (!is.null(.tvik_handle_of(path))) stop("A database of this name is still open: ", path, call. = FALSE)
  .tvik_disconnect(.tvik_connect_file(path))
}

.tvik_handle_of <- function(path) {
  open <- vapply(.tervik_env$db_conns, `[[`, "", "file_path")
  known <- names(open)[normalizePath(open, mustWork = FALSE) == normalizePath(path, mustWork = FALSE)]
  if (length(known) > 0L) known[1L]
}

# DuckDB "opens" a CSV or Parquet file as a database in memory, where all that is saved is lost.
.tvik_is_database <- function(path) {
  identical(readBin(path, "raw", 12L)[9:12], charToRaw("DUCK"))
}

# The file's handle; a file that is open already keeps the one it has.
.tvik_open <- function(path) {
  .tvik_require_db_pkgs()
  if (!utils::file_test("-f", path)) stop("Database file not found: ", path, call. = FALSE)
  known <- .tvik_handle_of(path)
  if (!is.null(known)) return(known)
  # Only now: closing a second descriptor of an open file would release its lock.
  if (!.tvik_is_database(path)) stop("Not a project database: ", path, call. = FALSE)
  con <- .tvik_connect_file(path)
  handle <- .tvik_query(con, "SELECT CAST(uuid() AS VARCHAR) AS id")$id
  .tervik_env$db_conns[[handle]] <- list(con = con, file_path = path)
  .tvik_migrate_legacy(con, handle)
  handle
}

.tvik_close <- function(handle) {
  .tvik_disconnect(.tvik_get_con(handle))
  .tervik_env$db_conns[[handle]] <- NULL
  .tvik_drop_proxies(names(Filter(function(record) record$handle == handle, .tervik_env$tvik_proxies)))
  .tvik_proxies_changed()
}

.tvik_close_all <- function() {
  for (handle in names(.tervik_env$db_conns)) .tvik_close(handle)
}

# Runs `work` in one transaction and gives its value. Any failed statement aborts the transaction, even one whose error
# was caught, and COMMIT then "succeeds" by rolling back: the SELECT before it raises in that case.
.tvik_transaction <- function(con, work) {
  .tvik_check_file(con)
  committed <- FALSE
  .tvik_execute(con, "BEGIN")
  on.exit({
    if (!committed) .or_else(.tvik_execute(con, "ROLLBACK"))
    .or_else(duckdb::duckdb_unregister(con, .TVIK_STAGE))
  })
  force(work)
  .tvik_query(con, "SELECT 1")
  .tvik_execute(con, "COMMIT")
  committed <- TRUE
  work
}

# Shows a list of columns to SQL until the transaction ends, and gives the name to select from. duckdb's dbWriteTable
# and dbAppendTable would draw random numbers, and hide the cause of a failure inside a transaction.
.tvik_stage <- function(con, columns) {
  duckdb::duckdb_register(con, .TVIK_STAGE, list2DF(columns), overwrite = TRUE)
  .tvik_qid(.TVIK_STAGE)
}

# Moves what was committed from the log into the file itself, so that a copy of the file holds it. When this fails
# the changes are still safe in the log.
.tvik_checkpoint <- function(handle) {
  tryCatch(.tvik_execute(.tvik_get_con(handle), "CHECKPOINT"), error = function(e) .tvik_revive(handle))
  invisible()
}

# After a fatal error DuckDB refuses every statement until the file is opened again.
.tvik_revive <- function(handle) {
  entry <- .tervik_env$db_conns[[handle]]
  if (!is.null(.or_else(.tvik_query(entry$con, "SELECT 1")))) return(invisible())
  on_old_connection <- function(var) identical(.tvik_lazy_source(get0(var, globalenv()))$con, entry$con)
  variables <- Filter(on_old_connection, names(.tervik_env$tvik_proxies))
  .tvik_disconnect(entry$con)
  tryCatch(
    {
      if (!file.exists(entry$file_path)) stop("the file is gone")
      .tervik_env$db_conns[[handle]] <- list(con = .tvik_connect_file(entry$file_path), file_path = entry$file_path)
      for (var in variables) .tvik_connect_variable(handle, .tervik_env$tvik_proxies[[var]]$name, var)
    },
    error = function(e) {
      broadcast_console(sprintf("[Tvik] Could not reopen %s: %s\n", entry$file_path, .tvik_error_text(e)), "stderr")
    }
  )
}
