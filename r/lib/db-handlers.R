# The routes of project databases and their datasets.

# Answers with the list of `fields`, or with the failure that computing it ends in.
.tvik_reply <- function(fields) {
  .reply_or_error(tryCatch(json_response(c(list(success = TRUE), fields)), error = function(e) {
    for (handle in names(.tervik_env$db_conns)) .tvik_revive(handle)
    error_response(.tvik_error_text(e))
  }))
}

# As `.tvik_reply`, for a route that writes to the file or binds a variable.
.tvik_change_reply <- function(body, fields) {
  .tvik_reply({
    force(fields)
    .tvik_checkpoint(body[["handle"]])
    broadcast_env_if_changed()
    fields
  })
}

.tvik_text_field <- function(body, field) {
  if (.is_text(body[[field]])) body[[field]] else stop(field, " required", call. = FALSE)
}

.tvik_request_meta <- function(body) {
  .tvik_make_meta(body[["handle"]], .tvik_text_field(body, "name"))
}

# Any expression will do, but an access path is followed step by step: `$` gives NULL for an object that is gone.
.tvik_evaluate_path <- function(path) {
  expr <- .or_else(str2lang(path), as.name(path))
  if (is.null(.path_steps(expr))) eval(expr, globalenv()) else .resolve_access_path(path, inherits = TRUE)
}

handle_db_create <- function(body) {
  .tvik_reply({
    .tvik_create(.tvik_text_field(body, "filePath"))
    list()
  })
}

handle_db_open <- function(body) {
  .tvik_reply({
    handle <- .tvik_open(.tvik_text_field(body, "filePath"))
    list(handle = handle, objects = .tvik_list_objects(.tvik_get_con(handle)))
  })
}

handle_db_close <- function(body) {
  .tvik_reply({
    .tvik_close(body[["handle"]])
    broadcast_env_if_changed()
    list()
  })
}

handle_db_list_objects <- function(body) {
  .tvik_reply(list(objects = .tvik_list_objects(.tvik_get_con(body[["handle"]]))))
}

handle_db_delete_object <- function(body) {
  .tvik_change_reply(body, {
    meta <- .tvik_request_meta(body)
    .tvik_with_rebinding(meta$handle, meta$name, .tvik_transaction(meta$con, .tvik_remove_object(meta$con, meta$row)))
    list()
  })
}

handle_db_connect_object <- function(body) {
  .tvik_change_reply(body, {
    meta <- .tvik_request_meta(body)
    var <- .tvik_text_field(body, "varName")
    connected <- switch(body[["mode"]] %||% "connect",
      connect = .tvik_connect_variable(meta$handle, meta$name, var),
      load = {
        .tvik_bind(var, .tvik_load_object(.tvik_current_meta(meta$handle, meta$name)))
        FALSE
      },
      stop('mode must be "connect" or "load"')
    )
    template <- if (connected) "# %s is connected to %s (%s)" else "# %s is a copy of %s (%s)"
    list(code = sprintf(template, encodeString(var), encodeString(meta$name, quote = '"'), meta$kind))
  })
}

.tvik_describe_object <- function(meta) {
  raster <- if (meta$kind == "raster") .tvik_raster_read_meta(meta$con, meta$name)
  what <- if (is.null(raster)) {
    paste("an R object of class", if (is.na(meta$row$r_class)) meta$kind else meta$row$r_class)
  } else {
    sprintf("a raster of %.0f rows, %.0f columns and %d band(s)", raster$nrow, raster$ncol, raster$nbands)
  }
  sprintf("'%s' is %s; load it to see its content.", meta$name, what)
}

handle_db_preview_object <- function(body) {
  .tvik_reply({
    meta <- .tvik_request_meta(body)
    if (.tvik_is_frame(meta) || .tvik_is_layer(meta)) {
      page <- .tvik_page(meta, 0, .tvik_count_field(body, "n", 100), hidden = c(meta$pk_column, .TVIK_TRUE_WKT))
      page[c("columns", "rows")]
    } else {
      list(message = .tvik_describe_object(meta))
    }
  })
}

# The first geometry column of a lazy table in DuckDB.
.tvik_query_geometry <- function(query) {
  if (!inherits(dbplyr::remote_con(query), "duckdb_connection")) return(NULL)
  types <- .tvik_query_types(query)
  c(names(types)[startsWith(types, "GEOMETRY")], list(NULL))[[1L]]
}

# A lazy table is read before anything is dropped: it may be saved over its own object.
.tvik_collect_lazy <- function(obj) {
  proxy <- .tvik_resolve_proxy(obj)
  if (!is.null(proxy)) return(.tvik_load_object(.tvik_make_meta(proxy$handle, proxy$name)))
  if (!inherits(obj, "tbl_lazy")) return(obj)
  # It would come as bare bytes, without its CRS.
  if (!is.null(.tvik_query_geometry(obj))) {
    stop(
      "Not saved: a layer loses its geometry in a query. ",
      "Load the layer to the environment, make the change there and save that.", call. = FALSE
    )
  }
  withCallingHandlers(tvik_collect(obj), .tvik_text = function(found) {
    stop(
      "Not saved: this query has only a text for each value of '", conditionMessage(found), "'. Keep '", .TVIK_KEY,
      "' among its columns, or load the table to the environment and make the change there.", call. = FALSE
    )
  })
}

handle_db_import_object <- function(body) {
  .tvik_change_reply(body, {
    handle <- body[["handle"]]
    .tvik_get_con(handle)
    name <- .tvik_text_field(body, "targetName")
    obj <- .tvik_collect_lazy(.tvik_evaluate_path(.tvik_text_field(body, "sourceVarName")))
    notes <- if (.is_text(body[["notes"]])) body[["notes"]] else NA_character_
    .tvik_with_rebinding(handle, name, .tvik_store_object(handle, name, obj, notes))
    list()
  })
}

handle_db_preview_tbl <- function(body) {
  .tvik_reply({
    path <- .tvik_text_field(body, "varName")
    table <- .tvik_evaluate_path(path)
    if (!inherits(table, "tbl_lazy")) stop("'", path, "' is not a lazy database table")
    rows <- tvik_collect(utils::head(table, .tvik_count_field(body, "n", 500)))
    c(.tvik_grid(as.list(rows), nrow(rows)), list(sfColumn = .tvik_query_geometry(table)))
  })
}

handle_db_proxies <- function() {
  .tvik_reply({
    .tvik_prune_proxies()
    records <- .tervik_env$tvik_proxies
    list(proxies = lapply(names(records), function(var) {
      record <- records[[var]]
      file <- record$file %||% list(filePath = .tervik_env$db_conns[[record$handle]]$file_path)
      c(file, varName = var, name = record$name)
    }))
  })
}

handle_db_reconnect <- function(body) {
  .tvik_reply({
    handles <- stats::setNames(list(), character())
    errors <- list()
    attempt <- function(label, work) {
      tryCatch(work, error = function(e) {
        errors <<- c(errors, paste0(label, ": ", .tvik_error_text(e)))
        NULL
      })
    }
    for (database in body[["databases"]]) {
      handle <- attempt(database[["filePath"]], .tvik_open(.tvik_text_field(database, "filePath")))
      if (!is.null(handle)) handles[[database[["filePath"]]]] <- handle
      file <- database[names(database) != "proxies"]
      for (proxy in database[["proxies"]]) {
        var <- .tvik_text_field(proxy, "varName")
        name <- .tvik_text_field(proxy, "name")
        attempt(var, {
          # Until it is bound again. An object that is gone from its database has no link to keep.
          if (is.null(handle) || !is.null(.tvik_obj_row(.tvik_get_con(handle), name))) .tvik_keep_link(var, name, file)
          if (!is.null(handle)) .tvik_connect_variable(handle, name, var)
        })
      }
    }
    broadcast_env_if_changed()
    list(handles = handles, errors = errors)
  })
}

handle_db_recents <- function() {
  .tvik_reply(list(files = as.list(.tvik_read_recents())))
}

handle_db_recents_add <- function(body) {
  .tvik_reply({
    files <- utils::head(union(.tvik_text_field(body, "filePath"), .tvik_read_recents()), .TVIK_RECENTS_MAX)
    .replace_file(.tvik_recents_path(), function(path) writeLines(.to_json(as.list(files)), path, useBytes = TRUE))
    list()
  })
}

.tvik_operate <- function(body, operation) {
  meta <- .tvik_request_meta(body)
  # In a table that has been overwritten, the keys that were shown are those of other rows.
  if (!identical(body[["storedAt"]] %||% meta$row$created_at, meta$row$created_at)) {
    stop(meta$name, " was overwritten after it was shown, so this edit was not made. Please repeat it.", call. = FALSE)
  }
  operate <- .tvik_translator(meta)[[operation]] %||% stop(operation, " not supported for ", meta$kind, call. = FALSE)
  operate(meta, body)
}

handle_dataset_preview <- function(body) .tvik_reply(.tvik_operate(body, "preview"))
handle_dataset_spatial_tile <- function(body) .tvik_reply(.tvik_operate(body, "spatial_tile"))
handle_dataset_row_wkt <- function(body) .tvik_reply(.tvik_operate(body, "row_wkt"))
handle_dataset_has_zm <- function(body) .tvik_reply(.tvik_operate(body, "has_zm"))
handle_dataset_bbox <- function(body) .tvik_reply(.tvik_operate(body, "bbox"))
handle_dataset_collect <- function(body) .tvik_change_reply(body, .tvik_operate(body, "collect"))
handle_dataset_update_cell <- function(body) .tvik_change_reply(body, .tvik_operate(body, "update_cell"))
handle_dataset_add_column <- function(body) .tvik_change_reply(body, .tvik_operate(body, "add_column"))
handle_dataset_delete_rows <- function(body) .tvik_change_reply(body, .tvik_operate(body, "delete_rows"))
handle_dataset_rename_column <- function(body) .tvik_change_reply(body, .tvik_operate(body, "rename_column"))
handle_dataset_delete_column <- function(body) .tvik_change_reply(body, .tvik_operate(body, "delete_column"))
handle_dataset_update_geometry <- function(body) .tvik_change_reply(body, .tvik_operate(body, "update_geometry"))
