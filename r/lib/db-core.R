# The layout of a project database file.

.tvik_format_version <- 3L
.TVIK_KEY <- "_tvik_rowid"
.TVIK_TRUE_WKT <- "_tvik_wkt_true"
.TVIK_RECENTS_MAX <- 20L

.TVIK_SCHEMA <- c(
  "_tvik_meta" = "format_version INTEGER, created_at TIMESTAMP, last_modified TIMESTAMP, app_version VARCHAR",
  "_tvik_objects" = "name VARCHAR PRIMARY KEY, kind VARCHAR, geometry_type VARCHAR, crs VARCHAR, n_rows BIGINT,
    size_bytes BIGINT, notes VARCHAR, created_at TIMESTAMP, table_name VARCHAR, data BLOB",
  "_tvik_rasters" = "name VARCHAR PRIMARY KEY, data BLOB, crs VARCHAR, xmin DOUBLE, ymin DOUBLE, xmax DOUBLE,
    ymax DOUBLE, nrow BIGINT, ncol BIGINT, nbands INTEGER, dtype VARCHAR",
  "_tvik_images" = "name VARCHAR PRIMARY KEY, data BLOB, format VARCHAR, width BIGINT, height BIGINT",
  "_tvik_raster_meta" = "name VARCHAR PRIMARY KEY, crs VARCHAR, xmin DOUBLE, ymin DOUBLE, xmax DOUBLE, ymax DOUBLE,
    nrow BIGINT, ncol BIGINT, nbands INTEGER, dtype VARCHAR, nodata DOUBLE, block_size INTEGER, n_levels INTEGER,
    band_names VARCHAR, band_stats VARCHAR, categories VARCHAR, compression VARCHAR, created_at TIMESTAMP,
    colour_tables BLOB, band_facts BLOB",
  "_tvik_raster_tiles" = "name VARCHAR NOT NULL, level INTEGER NOT NULL, brow INTEGER NOT NULL, bcol INTEGER NOT NULL,
    data BLOB NOT NULL, PRIMARY KEY (name, level, brow, bcol)"
)

# The catalogue's columns that files of earlier versions lack.
.TVIK_NEWER_COLUMNS <- c(
  r_class = "VARCHAR", pk_column = "VARCHAR", geometry_column = "VARCHAR",
  bbox_minx = "DOUBLE", bbox_miny = "DOUBLE", bbox_maxx = "DOUBLE", bbox_maxy = "DOUBLE",
  spatial_format = "VARCHAR", has_spatial_index = "BOOLEAN", editable = "BOOLEAN", format_version = "INTEGER"
)
.TVIK_BBOX_COLUMNS <- c("bbox_minx", "bbox_miny", "bbox_maxx", "bbox_maxy")

.tvik_require <- function(package, message = paste("Required package not installed:", package)) {
  if (!requireNamespace(package, quietly = TRUE)) stop(message, call. = FALSE)
}

.tvik_require_db_pkgs <- function() {
  for (package in c("DBI", "duckdb", "dplyr")) .tvik_require(package)
}

.tvik_sanitize_id <- function(name) {
  id <- gsub("[^A-Za-z0-9_]", "_", enc2utf8(name), perl = TRUE)
  if (grepl("^[A-Za-z_]", id, perl = TRUE)) id else paste0("t_", id)
}

.tvik_qid <- function(x) {
  paste0('"', gsub('"', '""', x, fixed = TRUE), '"', recycle0 = TRUE)
}

.tvik_literal <- function(x) {
  paste0("'", gsub("'", "''", x, fixed = TRUE), "'", recycle0 = TRUE)
}

# The pieces in `...` are joined by blanks; values go in `params`.
.tvik_query <- function(con, ..., params = NULL) {
  sql <- paste(c(...), collapse = " ")
  DBI::dbGetQuery(con, sql, params = params)
}

.tvik_execute <- function(con, ..., params = NULL) {
  sql <- paste(c(...), collapse = " ")
  DBI::dbExecute(con, sql, params = params)
}

.tvik_commas <- function(...) {
  paste(c(...), collapse = ", ")
}

# Raw bytes are bound as a list of one, or they would count as many values.
.tvik_params <- function(values) {
  lapply(unname(values), function(value) if (is.raw(value)) list(value) else value)
}

.tvik_insert <- function(con, table, values) {
  .tvik_execute(
    con, "INSERT INTO", .tvik_qid(table), "(", .tvik_commas(.tvik_qid(names(values))), ")",
    "VALUES (", .tvik_commas(rep("?", length(values))), ")",
    params = .tvik_params(values)
  )
}

# The DuckDB type of each column, by name.
.tvik_column_types <- function(con, table) {
  described <- .tvik_query(con, "DESCRIBE", .tvik_qid(table))
  stats::setNames(described$column_type, described$column_name)
}

.tvik_has_col <- function(con, table, column) {
  columns <- .or_else(names(.tvik_query(con, "SELECT * FROM", .tvik_qid(table), "LIMIT 0")))
  column %in% columns
}

.tvik_init_schema <- function(con) {
  .tvik_execute(con, sprintf("CREATE TABLE IF NOT EXISTS %s (%s);", .tvik_qid(names(.TVIK_SCHEMA)), .TVIK_SCHEMA))
  for (column in setdiff(names(.TVIK_NEWER_COLUMNS), names(.tvik_column_types(con, "_tvik_objects")))) {
    type <- .TVIK_NEWER_COLUMNS[[column]]
    .or_else(.tvik_execute(con, "ALTER TABLE _tvik_objects ADD COLUMN", .tvik_qid(column), type))
  }
  for (column in c("colour_tables", "band_facts")) {
    if (.tvik_has_col(con, "_tvik_raster_meta", column)) next
    .tvik_execute(con, "ALTER TABLE _tvik_raster_meta ADD COLUMN", column, "BLOB")
  }
}

.tvik_seed_meta <- function(con) {
  if (.tvik_query(con, "SELECT count(*) AS n FROM _tvik_meta")$n > 0) return(invisible())
  now <- Sys.time()
  .tvik_insert(con, "_tvik_meta", list(
    format_version = .tvik_format_version, created_at = now, last_modified = now, app_version = "Tervik"
  ))
}

# The bytes of an RDS file. Objects of terra and geos are packed, as they would load dead. `name` is for the refusal.
.tvik_serialize_rds <- function(obj, name = class(obj)[1L]) {
  packer <- .new_packer()
  on.exit(packer$restore())
  packed <- packer$pack_all(stats::setNames(list(obj), name), quiet = character())
  if (length(packed$problems) > 0L) stop("Not saved: this ", packed$problems, call. = FALSE)
  .tvik_gzip(serialize(packed$objects[[1L]], NULL))
}

# R writes gzip only into a file.
.tvik_gzip <- function(plain) {
  path <- tempfile("tervik-rds-", tempdir(check = TRUE))
  on.exit(unlink(path))
  .write_gzip(path, function(stream) writeBin(plain, stream))
  .read_bytes(path)
}

.tvik_unserialize_rds <- function(blob) {
  stream <- gzcon(rawConnection(blob))
  on.exit(close(stream))
  .unpack_all(list(object = readRDS(stream)), "object")$object
}

.tvik_user_dir <- function() {
  dir <- tools::R_user_dir("Tervik", "data")
  dir.create(dir, showWarnings = FALSE, recursive = TRUE)
  dir
}

.tvik_recents_path <- function() {
  file.path(.tvik_user_dir(), "tvik_recents.json")
}

# Newest first.
.tvik_read_recents <- function() {
  files <- .or_else(suppressWarnings(jsonlite::read_json(.tvik_recents_path())))
  unique(as.character(Filter(is.character, files)))
}
