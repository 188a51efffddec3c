# Objects in a project database: their kinds, the catalogue, storing and loading.

# In order: an sf object is a data frame too.
.TVIK_KIND_CLASSES <- list(
  sf = "sf",
  geos = "geos_geometry",
  data.table = "data.table",
  tibble = "tbl_df",
  data.frame = "data.frame",
  raster = c("SpatRaster", "RasterLayer", "RasterStack", "RasterBrick"),
  image = c("magick-image", "raster", "nativeRaster")
)
.TVIK_LAYER_KINDS <- c("sf", "geos")
.TVIK_FRAME_KINDS <- c("data.frame", "tibble", "data.table")

.tvik_detect_kind <- function(obj) {
  Find(function(kind) inherits(obj, .TVIK_KIND_CLASSES[[kind]]), names(.TVIK_KIND_CLASSES)) %||% "rds"
}

.tvik_unsupported <- function(reason) {
  stop(errorCondition(reason, class = ".tvik_unsupported"))
}

.tvik_catalogue <- function(con, ..., params = NULL) {
  .tvik_query(con, "SELECT * EXCLUDE (data) FROM _tvik_objects", ..., params = params)
}

# `data` can be a whole object; it comes along only as the `shape` of a table.
.tvik_obj_row <- function(con, name) {
  row <- .tvik_query(
    con, "SELECT * EXCLUDE (data) REPLACE (coalesce(CAST(created_at AS VARCHAR), '') AS created_at),",
    "data IS NOT NULL AS has_data,",
    "CASE WHEN table_name IS NOT NULL THEN data END AS shape FROM _tvik_objects WHERE name =", .tvik_literal(name)
  )
  if (nrow(row) > 0L) as.list(row)
}

.tvik_update_row <- function(con, name, values) {
  .tvik_execute(
    con, "UPDATE _tvik_objects SET", .tvik_commas(paste(.tvik_qid(names(values)), "= ?")), "WHERE name = ?",
    params = .tvik_params(c(values, list(name)))
  )
}

.tvik_bbox_fields <- function(box) {
  stats::setNames(as.list(box %||% rep(NA_real_, 4L)), .TVIK_BBOX_COLUMNS)
}

.tvik_read_data <- function(con, name) {
  blob <- .tvik_query(con, "SELECT data FROM _tvik_objects WHERE name = ?", params = list(name))$data[[1L]]
  if (is.raw(blob)) .tvik_unserialize_rds(blob) else stop("missing serialized data", call. = FALSE)
}

.tvik_list_objects <- function(con) {
  rows <- .tvik_catalogue(con, "ORDER BY name")
  lapply(seq_len(nrow(rows)), function(i) {
    row <- lapply(rows, `[`, i)
    bbox <- unname(row[.TVIK_BBOX_COLUMNS])
    c(
      row[c("name", "kind", "geometry_type", "crs", "n_rows", "size_bytes", "notes", "r_class")],
      row[c("pk_column", "geometry_column")],
      list(bbox = if (!anyNA(bbox)) bbox),
      row[c("spatial_format", "has_spatial_index", "editable")]
    )
  })
}

.tvik_make_meta <- function(handle, name, con = .tvik_get_con(handle)) {
  force(con)
  row <- .tvik_obj_row(con, name) %||% stop("Object not found: ", name, call. = FALSE)
  c(
    list(con = con, handle = handle, pk_column = if (is.na(row$pk_column)) .TVIK_KEY else row$pk_column),
    row[c("name", "kind", "table_name", "geometry_column", "crs", "spatial_format")],
    list(editable = isTRUE(row$editable), bbox = unlist(row[.TVIK_BBOX_COLUMNS], use.names = FALSE), row = row)
  )
}

.tvik_is_layer <- function(meta) {
  meta$kind %in% .TVIK_LAYER_KINDS && meta$spatial_format %in% "duckdb_geometry" && !is.na(meta$table_name)
}

.tvik_is_frame <- function(meta) {
  meta$kind %in% .TVIK_FRAME_KINDS && !is.na(meta$table_name)
}

# Table names ignore case and lose characters, so "Roads" and "roads" would share one.
.tvik_table_name <- function(con, name) {
  taken <- .tvik_query(con, "SELECT lower(table_name) AS id FROM _tvik_objects WHERE name <> ?", params = list(name))$id
  candidates <- paste0("data_", .tvik_sanitize_id(name), c("", paste0("_", seq_along(taken) + 1L)))
  candidates[!tolower(candidates) %in% taken][1L]
}

# Removes all that is stored for an object. The caller holds the transaction.
.tvik_remove_object <- function(con, row) {
  # In files of earlier versions two objects can share a table.
  owners <- .tvik_catalogue(con, "WHERE lower(table_name) = lower(?)", params = list(row$table_name))
  if (nrow(owners) == 1L) .tvik_execute(con, "DROP TABLE IF EXISTS", .tvik_qid(row$table_name))
  for (table in setdiff(names(.TVIK_SCHEMA), "_tvik_meta")) {
    .tvik_execute(con, "DELETE FROM", .tvik_qid(table), "WHERE name = ?", params = list(row$name))
  }
}

.tvik_write_frame <- function(con, name, frame) {
  table <- .tvik_table_name(con, name)
  shape <- .tvik_write_table(con, table, frame)
  .tvik_update_row(con, name, list(
    table_name = table, pk_column = .TVIK_KEY, n_rows = nrow(frame), data = .tvik_serialize_rds(shape)
  ))
}

# What collect() makes of a layer is a table, with bytes or texts where the geometries were.
.tvik_keep_geometry <- function(layer, frame) {
  is_remnant <- function(name) {
    column <- frame[[name]]
    if (is.list(column)) any(vapply(column, is.raw, NA)) else is.character(column) && name == layer$geometry_column
  }
  remnants <- Filter(is_remnant, names(frame))
  if (length(remnants) == 0L) return(invisible())
  stop(
    "Not saved over the layer: '", remnants[1L], "' holds bytes or text where a layer has geometries. ",
    "Load the layer to the environment, make the change there and save that, or give this table another name.",
    call. = FALSE
  )
}

# Stores `obj` under `name`, in place of whatever had that name.
.tvik_store_object <- function(handle, name, obj, notes = NA_character_) {
  con <- .tvik_get_con(handle)
  kind <- .tvik_detect_kind(obj)
  if (kind %in% .TVIK_LAYER_KINDS) .tvik_load_spatial_ext(con, handle)
  old <- .tvik_obj_row(con, name)
  if (isTRUE(old$kind %in% .TVIK_LAYER_KINDS) && kind %in% .TVIK_FRAME_KINDS) .tvik_keep_geometry(old, obj)
  # A pyramid written over a pyramid keeps its notes and date.
  keeps_row <- kind == "raster" && identical(old$spatial_format, "tvik_pyramid") && is.na(notes)
  .tvik_transaction(con, {
    if (!is.null(old) && !keeps_row) .tvik_remove_object(con, old)
    .tvik_write_object(con, name, obj, kind, notes)
  })
  if (kind %in% .TVIK_LAYER_KINDS) .tvik_finish_layer(con, name, handle)
}

.tvik_write_object <- function(con, name, obj, kind, notes) {
  if (kind == "raster") return(.tvik_write_raster_pyramid(con, name, obj, notes))
  .tvik_insert(con, "_tvik_objects", list(
    name = name, kind = kind, r_class = class(obj)[1L], size_bytes = .object_size(obj),
    notes = notes, created_at = Sys.time()
  ))
  if (kind %in% .TVIK_LAYER_KINDS) {
    .tvik_write_native_geom_table(con, name, obj, kind)
  } else if (kind %in% .TVIK_FRAME_KINDS) {
    .tvik_write_frame(con, name, obj)
  } else {
    .tvik_update_row(con, name, list(data = .tvik_serialize_rds(obj)))
  }
}

.tvik_read_frame <- function(meta) {
  shape <- .tvik_read_shape(meta)
  rows <- .tvik_query(
    meta$con, "SELECT", .tvik_select_list(meta, shape), "FROM", .tvik_qid(meta$table_name),
    "ORDER BY", .tvik_qid(meta$pk_column)
  )
  .tvik_restore_frame(.tvik_decode_columns(rows, shape), meta, shape)
}

# The object's record, after one more try to move a layer that is stored whole into a table.
.tvik_current_meta <- function(handle, name) {
  meta <- .tvik_make_meta(handle, name)
  if (!meta$kind %in% .TVIK_LAYER_KINDS || .tvik_is_layer(meta)) return(meta)
  tryCatch(.tvik_ensure_sf_table(meta$con, name, handle), error = function(e) if (!meta$row$has_data) stop(e))
  .tvik_make_meta(handle, name)
}

# An in-memory copy of any stored object.
.tvik_load_object <- function(meta) {
  if (.tvik_is_layer(meta)) return(.tvik_load_sf_from_table(meta$con, meta$name, as_geos = meta$kind == "geos"))
  if (.tvik_is_frame(meta)) return(.tvik_read_frame(meta))
  if (meta$kind == "raster") return(.tvik_raster_rebuild(meta$con, meta$name))
  .tvik_read_data(meta$con, meta$name)
}
