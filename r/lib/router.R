# Every HTTP request enters through `route`, every WebSocket through `ws_handler`.

# Handlers are named here and looked up when called. One that has a parameter gets the parsed body.
.ROUTES <- c(
  "POST /session/init" = "handle_session_init",
  "POST /session/resolve-path" = "handle_resolve_path",
  "POST /r/execute" = "handle_execute",
  "POST /r/condition" = "handle_condition",
  "POST /kaggle/files" = "handle_kaggle_files",
  "POST /r/plot/export" = "handle_plot_export",
  "GET /env/list" = "handle_env_list",
  "POST /env/remove" = "handle_env_remove",
  "POST /env/rename" = "handle_env_rename",
  "POST /env/copy" = "handle_env_copy",
  "POST /env/move" = "handle_env_move",
  "POST /env/create" = "handle_env_create",
  "POST /env/save" = "handle_env_save",
  "POST /env/load" = "handle_env_load",
  "POST /session/reset" = "handle_session_reset",
  "GET /packages/list" = "handle_packages_list",
  "POST /packages/load" = "handle_packages_load",
  "POST /packages/unload" = "handle_packages_unload",
  "POST /packages/install" = "handle_packages_install",
  "POST /packages/addlibpath" = "handle_packages_addlibpath",
  "GET /packages/cran-list" = "handle_packages_cran_list",
  "POST /packages/check-version" = "handle_packages_check_version",
  "POST /object/function" = "handle_object_function",
  "POST /object/formals" = "handle_object_formals",
  "POST /object/dataframe" = "handle_object_dataframe",
  "POST /object/matrix" = "handle_object_matrix",
  "POST /object/vector" = "handle_object_vector",
  "GET /spatial/list" = "handle_spatial_list",
  "POST /spatial/geojson" = "handle_spatial_geojson",
  "POST /spatial/wkt" = "handle_spatial_wkt",
  "POST /spatial/column" = "handle_spatial_column",
  "POST /spatial/place" = "handle_spatial_place",
  "POST /spatial/rows" = "handle_spatial_rows",
  "POST /data/preview" = "handle_data_preview",
  "POST /data/layout" = "handle_data_layout",
  "POST /data/layers" = "handle_data_layers",
  "POST /r/plot-preview" = "handle_plot_preview",
  "POST /help/search" = "handle_help_search",
  "POST /help/doc" = "handle_help_doc",
  "POST /help/package" = "handle_help_package",
  "POST /help/vignettes" = "handle_help_vignettes",
  "POST /help/vignette" = "handle_help_vignette",
  "POST /selection/query" = "handle_selection_query",
  "POST /db/create" = "handle_db_create",
  "POST /db/open" = "handle_db_open",
  "POST /db/close" = "handle_db_close",
  "POST /db/list-objects" = "handle_db_list_objects",
  "POST /db/delete-object" = "handle_db_delete_object",
  "POST /db/connect-object" = "handle_db_connect_object",
  "POST /db/preview-object" = "handle_db_preview_object",
  "POST /db/import-object" = "handle_db_import_object",
  "POST /db/preview-tbl" = "handle_db_preview_tbl",
  "GET /db/proxies" = "handle_db_proxies",
  "POST /db/reconnect" = "handle_db_reconnect",
  "GET /db/recents" = "handle_db_recents",
  "POST /db/recents-add" = "handle_db_recents_add",
  "POST /dataset/preview" = "handle_dataset_preview",
  "POST /dataset/update-cell" = "handle_dataset_update_cell",
  "POST /dataset/add-column" = "handle_dataset_add_column",
  "POST /dataset/delete-rows" = "handle_dataset_delete_rows",
  "POST /dataset/rename-column" = "handle_dataset_rename_column",
  "POST /dataset/delete-column" = "handle_dataset_delete_column",
  "POST /dataset/spatial-tile" = "handle_dataset_spatial_tile",
  "POST /dataset/update-geometry" = "handle_dataset_update_geometry",
  "POST /dataset/row-wkt" = "handle_dataset_row_wkt",
  "POST /dataset/has-zm" = "handle_dataset_has_zm",
  "POST /dataset/collect" = "handle_dataset_collect",
  "POST /dataset/bbox" = "handle_dataset_bbox",
  "POST /raster/info" = "handle_raster_info",
  "POST /raster/register" = "handle_raster_register",
  "POST /raster/unregister" = "handle_raster_unregister",
  "POST /raster/histogram" = "handle_raster_histogram",
  "POST /raster/value" = "handle_raster_value"
)

# Read-only addresses that frames and map tiles load, where no header can be set: they need no token.
# Each function gets the rest of the path, still percent-encoded, and the query text.
.PREFIX_ROUTES <- list(
  "/raster/tile/" = function(rest, query) {
    parts <- regmatches(rest, regexec("^([^/]+)/([0-9]{1,9})/([0-9]{1,9})/([0-9]{1,9})\\.png$", rest))[[1L]]
    if (length(parts) == 0L) return(error_response("Bad tile path", 404L))
    tile <- as.integer(parts[3:5])
    .find_handler("handle_raster_tile")(parts[[2L]], tile[[1L]], tile[[2L]], tile[[3L]], query)
  },
  "/widget/" = function(rest, query) .find_handler("handle_widget_serve")(rest),
  "/widget-files/" = function(rest, query) {
    pieces <- httpuv::decodeURIComponent(strsplit(rest, "/", fixed = TRUE)[[1L]])
    if (any(grepl("/", pieces, fixed = TRUE))) return(.text_response("Forbidden", 403L))
    .find_handler("handle_widget_files")(pieces[1L], paste(pieces[-1L], collapse = "/"))
  }
)

# A site can point a name of its own at this machine, and would then count as the origin of our replies.
.is_own_host <- function(req) isTRUE(req$HTTP_HOST %in% paste0(c("127.0.0.1:", "localhost:"), req$SERVER_PORT))

route <- function(req) {
  if (!.is_own_host(req)) return(error_response("Forbidden", 403L))
  if (req$REQUEST_METHOD == "OPTIONS") return(options_response())
  before <- .tervik_env$message_seq
  reply <- tryCatch(.dispatch(req), error = function(e) {
    cat("Router error: ", conditionMessage(e), "\n", sep = "", file = stderr())
    error_response(conditionMessage(e))
  })
  if (req$REQUEST_METHOD == "POST") .forget_changed_objects()
  if (.tervik_env$message_seq > before) {
    reply$headers[["X-Last-Message"]] <- sprintf("%d", .tervik_env$message_seq)
    reply$headers[["Access-Control-Expose-Headers"]] <- "X-Last-Message"
  }
  reply
}

.dispatch <- function(req) {
  method <- req$REQUEST_METHOD
  path <- req$PATH_INFO
  prefix <- Find(function(prefix) startsWith(path, prefix), names(.PREFIX_ROUTES))
  if (method == "GET" && !is.null(prefix)) {
    return(.PREFIX_ROUTES[[prefix]](substring(path, nchar(prefix) + 1L), req$QUERY_STRING %||% ""))
  }
  if (!.is_access_token(req$HTTP_X_SESSION_TOKEN)) return(error_response("Forbidden", 403L))
  if (path == "/health") return(ok_response(message = "ok"))

  name <- .ROUTES[paste(method, path)]
  if (is.na(name)) return(error_response("Not found", 404L))
  handler <- .find_handler(name)
  if (length(formals(handler)) == 0L) handler() else handler(parse_body(req))
}

.find_handler <- function(name) {
  get0(name, environment(.find_handler), mode = "function") %||% stop("The handler ", name, " is not available")
}

.is_access_token <- function(token) nzchar(.tervik_env$access_token) && identical(token, .tervik_env$access_token)

.query_parameter <- function(query, name) {
  pairs <- strsplit(sub("^\\?", "", query %||% ""), "&", fixed = TRUE)[[1L]]
  found <- pairs[startsWith(pairs, paste0(name, "="))]
  if (length(found) > 0L) substring(found[[1L]], nchar(name) + 2L)
}

ws_handler <- function(ws) {
  token <- .query_parameter(ws$request$QUERY_STRING, "token")
  if (!.is_own_host(ws$request) || !.is_access_token(token)) return(ws$close())

  .tervik_env$ws_seq <- .tervik_env$ws_seq + 1L
  id <- sprintf("%d", .tervik_env$ws_seq)
  .tervik_env$ws_clients[[id]] <- ws
  .log_line("[WS] Client connected: ", id)
  after <- .query_parameter(ws$request$QUERY_STRING, "after")
  if (!is.null(after)) .tervik_env$backlog$send(ws, as.integer(after))

  ws$onMessage(function(binary, message) {
    if (binary) return(invisible())
    if (identical(message, "ping")) ws$send('{"type":"pong"}')
    if (startsWith(message, "stored ")) .tervik_env$backlog$forget(as.integer(substring(message, 8L)))
  })
  ws$onClose(function() {
    .tervik_env$ws_clients[[id]] <- NULL
    .log_line("[WS] Client disconnected: ", id)
  })
}
