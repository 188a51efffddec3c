# The registry of variables in .GlobalEnv that stand for objects of a project database.

.tvik_set_proxy <- function(var_name, record) .tervik_env$tvik_proxies[[var_name]] <- record

.tvik_drop_proxies <- function(var_names) {
  records <- .tervik_env$tvik_proxies
  .tervik_env$tvik_proxies <- records[!names(records) %in% var_names]
}

# `to` gets the record of `from`, or loses its own when `from` has none.
.tvik_move_proxy <- function(from, to) {
  record <- .tervik_env$tvik_proxies[[from]]
  .tvik_drop_proxies(c(from, to))
  if (!is.null(record)) .tvik_set_proxy(to, record)
}

# The link of a project's variable that can't be bound now: its drive may only be missing today. While the variable
# stays as it was loaded, the next save knows its link, and nothing else does. `file` is what that save wrote of the file.
.tvik_keep_link <- function(var_name, name, file) {
  loaded <- get0(var_name, envir = globalenv(), inherits = FALSE)
  .tvik_set_proxy(var_name, list(handle = NA, name = name, file = file, loaded = loaded))
}

.tvik_bound_proxies <- function() Filter(function(record) !is.na(record$handle), .tervik_env$tvik_proxies)

.tvik_proxy_holds <- function(record, value) {
  if (is.na(record$handle)) return(identical(value, record$loaded))
  if (identical(record$kind, "raster")) {
    # Not the file alone: one band of it, or another CRS, would be replaced by the stored raster on reconnecting.
    if (!inherits(value, "SpatRaster")) return(FALSE)
    now <- .tervik_raster_fingerprint(value)
    # Its copy in the temporary folder may have been cleared away by age. The next loading makes a new one.
    if (!file.exists(record$path)) now$modified <- record$fingerprint$modified
    return(identical(now, record$fingerprint))
  }
  found <- .tvik_resolve_proxy(value)
  identical(found$handle, record$handle) && identical(found$name, record$name)
}

# Drops the records of variables that hold something else by now, or an edit of `roads` would still
# change the file after `roads <- collect(roads)`. Says whether any went. A check asks the database,
# so `only_reassigned` passes over the values that passed the last time.
.tvik_prune_proxies <- function(only_reassigned = FALSE) {
  records <- .tervik_env$tvik_proxies
  values <- mget(as.character(names(records)), envir = globalenv(), ifnotfound = list(NULL))
  holds <- vapply(names(records), function(name) {
    value <- values[[name]]
    unchanged <- only_reassigned && inherits(value, "tbl_dbi") && identical(value, .tervik_env$checked_proxies[[name]])
    unchanged || .or_else(.tvik_proxy_holds(records[[name]], value), FALSE)
  }, NA)
  .tervik_env$checked_proxies <- values[holds]
  .tervik_env$tvik_proxies <- records[holds]
  !all(holds)
}

# A record as the window knows it.
.tvik_describe_proxy <- function(record) {
  fields <- c(
    handle = "handle", name = "name", kind = "kind", spatialFormat = "spatial_format", geometryType = "geometry_type",
    geometryColumn = "geometry_column", pkColumn = "pk_column", crs = "crs"
  )
  lapply(fields, function(field) record[[field]])
}
