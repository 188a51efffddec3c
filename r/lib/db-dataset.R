# Operations on the stored tables behind the grid and the map. Each takes the object's record and the request, and
# gives the fields of the reply.

.tvik_translator <- function(meta) {
  if (meta$kind == "raster" && meta$spatial_format %in% "tvik_pyramid") return(.tvik_raster_translator())
  if (!.tvik_is_frame(meta) && !.tvik_is_layer(meta)) {
    stop("'", meta$name, "' is not stored as a dataset (kind ", meta$kind, ")", call. = FALSE)
  }
  operations <- list(
    preview = .tvik_preview, collect = .tvik_collect, bbox = .tvik_bbox,
    update_cell = .tvik_update_cell, delete_rows = .tvik_delete_rows,
    add_column = .tvik_add_column, rename_column = .tvik_rename_column, delete_column = .tvik_delete_column
  )
  if (!.tvik_is_layer(meta)) return(operations)
  c(operations, list(
    spatial_tile = .tvik_spatial_tile, row_wkt = .tvik_row_wkt, update_geometry = .tvik_update_geometry,
    has_zm = function(meta, body) {
      list(hasZM = .tvik_has_zm(meta), projected = .tervik_is_projected(.tvik_layer_crs(meta)))
    }
  ))
}

.tvik_whole_numbers <- function(values, field) {
  numbers <- suppressWarnings(as.numeric(unlist(values)))
  if (length(numbers) != length(values) || !all(is.finite(numbers) & numbers == round(numbers))) {
    stop(field, " must be a whole number", call. = FALSE)
  }
  numbers
}

.tvik_whole_field <- function(body, field, default = NULL) {
  .tvik_whole_numbers(list(body[[field]] %||% default %||% .required(body, field)), field)
}

.tvik_count_field <- function(body, field, default) {
  max(0, .tvik_whole_field(body, field, default))
}

.tvik_key_is <- function(meta, key) {
  sprintf("%s = %.0f", .tvik_qid(meta$pk_column), key)
}

# `columns` and `rows` of a reply, from a list of R columns. A missing value is null.
.tvik_grid <- function(columns, n, types = vapply(columns, .first_class, "")) {
  texts <- lapply(columns, function(column) {
    text <- .cell_texts(column)
    if (is.atomic(column) && is.null(dim(column))) replace(text, is.na(column) & !text %in% "NaN", NA) else text
  })
  described <- .json_objects(list(name = .json_strings(names(columns)), type = .json_strings(types)))
  list(columns = .json_array(described), rows = .rows_json(texts, n))
}

# The page that the user waits for, in one query; NULL where edits have left gaps or disorder in its keys.
.tvik_read_first_page <- function(meta, shape, limit) {
  table <- .tvik_qid(meta$table_name)
  rows <- .tvik_query(
    meta$con, "SELECT", .tvik_select_list(meta, shape), ", (SELECT count(*) FROM", table, ")",
    "FROM", table, sprintf("WHERE %s <= %.0f", .tvik_qid(meta$pk_column), limit)
  )
  total <- rows[[ncol(rows)]][1L]
  in_order <- isTRUE(nrow(rows) == min(limit, total)) && !is.unsorted(rows[[meta$pk_column]])
  if (in_order) list(rows = rows[-ncol(rows)], total = total)
}

# Keys count from 1 and only deletions leave gaps, so the keys of a page are known to within the number of gaps. That
# spares DuckDB sorting all the rows before it.
.tvik_read_page <- function(meta, shape, offset, limit) {
  key <- .tvik_qid(meta$pk_column)
  table <- .tvik_qid(meta$table_name)
  keys <- .tvik_query(meta$con, sprintf("SELECT count(*) AS n, min(%s) AS first, max(%1$s) AS last FROM", key), table)
  gaps <- keys$last - keys$first + 1 - keys$n
  from <- keys$first + offset
  window <- if (isTRUE(gaps >= 0)) sprintf("WHERE %s BETWEEN %.0f AND %.0f", key, from, from + limit + gaps)
  if (isTRUE(gaps == 0)) offset <- 0
  if (isTRUE(gaps > 0)) {
    before <- .tvik_query(meta$con, sprintf("SELECT count(*) AS n FROM %s WHERE %s < %.0f", table, key, from))
    offset <- offset - before$n
  }
  rows <- .tvik_query(
    meta$con, "SELECT", .tvik_select_list(meta, shape), "FROM", table, window,
    "ORDER BY", key, sprintf("LIMIT %.0f OFFSET %.0f", limit, offset)
  )
  list(rows = rows, total = keys$n)
}

.tvik_page <- function(meta, offset, limit, hidden = character()) {
  shape <- .tvik_read_shape(meta)
  page <- (if (offset == 0) .tvik_read_first_page(meta, shape, limit)) %||% .tvik_read_page(meta, shape, offset, limit)
  columns <- if (.tvik_is_layer(meta)) {
    .tvik_layer_columns(page$rows, meta, shape, curves = TRUE)
  } else {
    .tvik_decode_columns(page$rows, shape)
  }
  columns <- columns[!names(columns) %in% hidden]
  types <- vapply(names(columns), function(name) shape$columns[[name]]$kept %||% class(columns[[name]])[1L], "")
  if (.tvik_is_layer(meta)) {
    # The type of the whole column, not of this page.
    stored <- .tvik_stored_geometry_types(meta)
    types[[meta$geometry_column]] <- paste0("sfc_", if (length(stored) == 1L) stored else "GEOMETRY")
  }
  about <- list(totalRows = page$total, pkColumn = meta$pk_column, storedAt = meta$row$created_at)
  c(.tvik_grid(columns, nrow(page$rows), types), about)
}

.tvik_preview <- function(meta, body) {
  .tvik_page(meta, .tvik_count_field(body, "offset", 0), .tvik_count_field(body, "limit", 500))
}

.tvik_collect_name <- function(meta, body) {
  if (.is_text(body[["varName"]])) body[["varName"]] else paste0(meta$name, "_local")
}

.tvik_collect <- function(meta, body) {
  value <- if (.tvik_is_layer(meta)) .tvik_materialize_sf(meta, body[["bbox"]]) else .tvik_load_object(meta)
  .tvik_bind(.tvik_collect_name(meta, body), value)
  list(nRows = NROW(value))
}

.tvik_bbox <- function(meta, body) {
  extent <- if (.tvik_is_layer(meta)) .tvik_shortest_extent(meta)
  list(bbox = if (!is.null(extent)) .or_else(.tervik_extent_lonlat(extent, .tvik_layer_crs(meta))), crs = meta$crs)
}

.tvik_spatial_tile <- function(meta, body) {
  limit <- .tvik_count_field(body, "limit", 5000)
  .tervik_check_mappable(.tvik_layer_crs(meta), .tvik_layer_extent(meta))
  shape <- .tvik_read_shape(meta)
  rows <- .tvik_layer_rows(meta, shape, .tvik_view(body[["bbox"]] %||% .TERVIK_WORLD), limit = limit + 1)
  columns <- .tvik_layer_columns(utils::head(rows, limit), meta, shape, curves = FALSE)
  has_curves <- .TVIK_TRUE_WKT %in% names(columns)
  columns[[.TVIK_TRUE_WKT]] <- NULL
  geojson <- .tervik_geojson(columns[[meta$geometry_column]], columns)
  list(geojson = .json_verbatim(geojson), truncated = nrow(rows) > limit, hasCurves = has_curves)
}

.tvik_row_wkt <- function(meta, body) {
  key <- .tvik_whole_field(body, "rowId")
  shape <- .tvik_read_shape(meta)
  row <- .tvik_layer_rows(meta, shape, where = .tvik_key_is(meta, key))
  if (nrow(row) == 0L) stop(sprintf("Row %.0f not found in '%s'", key, meta$name), call. = FALSE)
  geometry <- .tvik_layer_columns(row, meta, shape, curves = TRUE)[[meta$geometry_column]]
  list(wkt = .tervik_lonlat_wkt(geometry), hasCurve = .tervik_is_curved(geometry))
}
