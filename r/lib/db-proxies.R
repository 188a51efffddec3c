# Variables of the global environment that stand for objects of a project database.

# The connection and table behind a lazy table; NULL for a derived query and for anything else.
.tvik_lazy_source <- function(x) {
  if (!inherits(x, "tbl_dbi")) return(NULL)
  table <- as.character(.or_else(dbplyr::remote_name(x)))
  if (length(table) == 1L) list(con = .or_else(dbplyr::remote_con(x)) %||% x$src$con, table = table)
}

.tvik_handle_of_con <- function(con) {
  Find(function(handle) identical(.tervik_env$db_conns[[handle]]$con, con), names(.tervik_env$db_conns))
}

.tvik_object_of_table <- function(con, table) {
  name <- .or_else(.tvik_query(con, "SELECT name FROM _tvik_objects WHERE table_name =", .tvik_literal(table))$name)
  if (length(name) > 0L) name[1L]
}

.tvik_resolve_proxy <- function(x) {
  source <- .tvik_lazy_source(x)
  if (is.null(source)) return(NULL)
  handle <- .tvik_handle_of_con(source$con)
  name <- if (!is.null(handle)) .tvik_object_of_table(source$con, source$table)
  if (!is.null(name)) list(handle = handle, name = name)
}

# Binds a variable; it is a proxy from now on exactly when the record of its object is given.
.tvik_bind <- function(var, value, meta = NULL) {
  assign(var, value, envir = globalenv())
  if (is.null(meta)) .tvik_drop_proxies(var) else .tvik_set_proxy(var, .tvik_proxy_record(meta, value))
  .tvik_proxies_changed()
  invisible(value)
}

# A change of a proxy record keeps the variable's class and shape, so the next broadcast has to be forced.
.tvik_proxies_changed <- function() {
  .tervik_env$env_fingerprint <- NULL
}

.tvik_proxy_record <- function(meta, value) {
  of_layer <- function(field) if (.tvik_is_layer(meta)) field else NA_character_
  record <- list(
    handle = meta$handle, name = meta$name, kind = meta$kind, spatial_format = meta$spatial_format,
    geometry_type = of_layer(meta$row$geometry_type), geometry_column = of_layer(meta$geometry_column),
    crs = of_layer(meta$crs), pk_column = meta$pk_column, n_rows = meta$row$n_rows
  )
  if (meta$kind != "raster") return(record)
  c(record, list(path = terra::sources(value)[1L], fingerprint = .tervik_raster_fingerprint(value)))
}

# Binds `var` to the stored object, or to a copy of one that has no table. Tells whether it became a proxy.
.tvik_connect_variable <- function(handle, name, var) {
  meta <- .tvik_current_meta(handle, name)
  if (meta$kind == "raster") {
    .tvik_raster_connect(handle, name, var)
  } else if (.tvik_is_layer(meta) || .tvik_is_frame(meta)) {
    .tvik_require("dbplyr")
    .tvik_bind(var, dplyr::tbl(meta$con, meta$table_name), meta)
  } else {
    .tvik_bind(var, .tvik_load_object(meta))
  }
  !is.null(.tervik_env$tvik_proxies[[var]])
}

# Makes a change to a stored object, then binds its variables again: a lazy table keeps the column names it was made
# with. Where the object is gone, or can no longer be connected, they stop being proxies.
.tvik_with_rebinding <- function(handle, name, change) {
  if (.tvik_prune_proxies(only_reassigned = TRUE)) .tvik_proxies_changed()
  variables <- names(Filter(function(record) record$handle == handle && record$name == name, .tervik_env$tvik_proxies))
  force(change)
  if (length(variables) == 0L) return(change)
  .tvik_drop_proxies(variables)
  .tvik_proxies_changed()
  if (.or_else(.tvik_make_meta(handle, name)$kind, NA) %in% c(.TVIK_LAYER_KINDS, .TVIK_FRAME_KINDS, "raster")) {
    for (var in variables) .or_else(.tvik_connect_variable(handle, name, var))
  }
  change
}

# For generated code: a database layer as an sf object, limited to a longitude/latitude box and an SQL predicate.
# A table comes as it was saved. Whatever is no proxy comes back as it is, so wrapping is always safe.
tvik_materialize <- function(x, bbox = NULL, where = NULL) {
  proxy <- .tvik_resolve_proxy(x)
  if (is.null(proxy)) return(x)
  meta <- .tvik_make_meta(proxy$handle, proxy$name)
  if (.tvik_is_layer(meta)) .tvik_materialize_sf(meta, bbox, where) else .tvik_read_frame(meta)
}
