# Vector layers as tables: straight geometry in a GEOMETRY column, exact curves as WKT beside it.

.tvik_geom_type <- function(obj) {
  types <- if (inherits(obj, c("sf", "sfc"))) unique(.tervik_geometry_types(sf::st_geometry(obj)))
  if (length(types) > 0L) toString(types) else NA_character_
}

.tvik_stored_geometry_types <- function(meta) {
  setdiff(strsplit(meta$row$geometry_type, ", ", fixed = TRUE)[[1L]], NA)
}

# GDAL would open a file or an address of that name, and a server can name a layer's CRS as it likes.
.tvik_parse_crs <- function(text) {
  .or_else(.reader_sealed(suppressWarnings(sf::st_crs(text))), sf::NA_crs_)
}

# A text from which the CRS can be made again. sf's `input` of a layer read from a file is a mere name.
.tvik_crs <- function(obj) {
  if (inherits(obj, "SpatRaster")) return(.or_else(terra::crs(obj, proj = TRUE), NA_character_))
  if (!inherits(obj, c("sf", "sfc")) || is.na(sf::st_crs(obj))) return(NA_character_)
  crs <- sf::st_crs(obj)
  if (!is.na(crs$epsg)) paste0("EPSG:", crs$epsg) else if (.tvik_parse_crs(crs$input) == crs) crs$input else crs$wkt
}

.tvik_layer_crs <- function(meta) {
  saved <- .tvik_read_shape(meta)$geometry$crs
  if (!is.null(saved)) return(saved)
  if (is.na(meta$crs) || !nzchar(meta$crs)) return(sf::NA_crs_)
  crs <- .tvik_parse_crs(meta$crs)
  if (is.na(crs)) .tvik_crs_by_name(meta$crs) else crs
}

# Earlier versions stored names such as "WGS 84".
.tvik_crs_by_name <- function(name) {
  databases <- Filter(file.exists, file.path(sf::sf_proj_search_paths(), "proj.db"))
  if (length(databases) == 0L) return(sf::NA_crs_)
  found <- suppressWarnings(sf::st_read(databases[1L], quiet = TRUE, query = paste(
    "SELECT auth_name || ':' || code AS id FROM crs_view WHERE name =", .tvik_literal(name),
    "ORDER BY deprecated, auth_name <> 'EPSG', type NOT IN ('projected', 'geographic 2D') LIMIT 1"
  )))
  if (nrow(found) > 0L) .tvik_parse_crs(found$id) else sf::NA_crs_
}

.tvik_wkb <- function(geometry) {
  wkb <- vector("list", length(geometry))
  for (rows in split(seq_along(geometry), .tervik_dimensions(geometry))) {
    wkb[rows] <- unclass(sf::st_as_binary(.tvik_slice_column(geometry, rows), precision = 0))
  }
  wkb
}

# Inside the caller's transaction; `.tvik_finish_layer` follows the commit.
.tvik_write_native_geom_table <- function(con, name, obj, kind) {
  .tvik_require("sf", "sf package required")
  if (inherits(obj, "geos_geometry")) obj <- sf::st_sf(.id = seq_along(obj), geometry = .tervik_as_sfc(obj))
  if (!inherits(obj, "sf")) stop("expected sf object", call. = FALSE)
  position <- match(attr(obj, "sf_column"), names(obj))
  taken <- grep("^geometry$", names(obj)[-position], ignore.case = TRUE, value = TRUE)
  if (length(taken) > 0L) {
    stop("A database keeps that name for the layer's shapes; rename the column '", taken[1L], "'", call. = FALSE)
  }
  exact <- sf::st_geometry(obj)
  straight <- .tervik_straighten(exact)
  curved <- .tervik_is_curved(exact)
  more <- list()
  if (any(curved)) {
    true_wkt <- replace(rep(NA_character_, length(exact)), curved, .tervik_wkt(exact[curved]))
    more[[.TVIK_TRUE_WKT]] <- list(values = true_wkt)
  }
  more$geometry <- list(values = .tvik_wkb(straight), cast = "ST_GeomFromWKB(CAST(%s AS BLOB))")

  table <- .tvik_table_name(con, name)
  shape <- .tvik_write_table(con, table, obj, as.list(obj)[-position], more)
  shape$geometry <- list(
    name = names(obj)[position], following = names(obj)[-seq_len(position)],
    crs = sf::st_crs(exact), precision = sf::st_precision(exact)
  )
  .tvik_update_row(con, name, c(.tvik_bbox_fields(NULL), list(
    kind = kind, geometry_type = .tvik_geom_type(straight), crs = .tvik_crs(exact), n_rows = length(exact),
    table_name = table, pk_column = .TVIK_KEY, geometry_column = "geometry", spatial_format = "duckdb_geometry",
    has_spatial_index = FALSE, editable = TRUE, format_version = .tvik_format_version, data = .tvik_serialize_rds(shape)
  )))
  table
}

# Index and extent are conveniences: the layer is saved whether or not they succeed.
.tvik_finish_layer <- function(con, name, handle = NULL) {
  table <- .tvik_obj_row(con, name)$table_name
  .tvik_create_index(con, table, handle)
  .tvik_refresh_bbox(con, name, table)
  table
}

# wk comes with sf, and reads WKB without building R objects.
.tvik_table_wkb <- function(con, table, column, limit = NULL) {
  column <- .tvik_qid(column)
  rows <- .tvik_query(con, "SELECT ST_AsWKB(", column, ") FROM", .tvik_qid(table), "WHERE", column, "IS NOT NULL", limit)
  wk::new_wk_wkb(rows[[1L]])
}

# NULL for a table without any geometry.
.tvik_table_extent <- function(con, table, column) {
  box <- unlist(unclass(wk::wk_bbox(.tvik_table_wkb(con, table, column))), use.names = FALSE)
  if (all(is.finite(box))) box
}

.tvik_refresh_bbox <- function(con, name, table, column = "geometry") {
  .or_else(.tvik_update_row(con, name, .tvik_bbox_fields(.tvik_table_extent(con, table, column))))
}

.tvik_layer_extent <- function(meta) {
  if (anyNA(meta$bbox)) .tvik_table_extent(meta$con, meta$table_name, meta$geometry_column) else meta$bbox
}

# The extent to fit the map to. For a layer of degrees that lies around the date line, its east passes 180.
.tvik_shortest_extent <- function(meta) {
  extent <- .tvik_layer_extent(meta)
  if (is.null(extent) || extent[[3L]] - extent[[1L]] <= 180) return(extent)
  if (!.tervik_can_be_degrees(extent) || .tervik_is_projected(.tvik_layer_crs(meta))) return(extent)
  # The first rows mostly tell a layer of the whole world, which spares reading the rest.
  for (limit in list("LIMIT 1000", NULL)) {
    wkb <- .tvik_table_wkb(meta$con, meta$table_name, meta$geometry_column, limit)
    pieces <- unclass(wk::wk_envelope(wk::wk_flatten(wkb, max_depth = 8L)))
    ends <- .tervik_finite(c(pieces$xmin, pieces$xmax) + 360 * (pieces$xmin < 0))
    if (length(ends) > 0L && diff(range(ends)) > 180) return(extent)
  }
  replace(extent, c(1L, 3L), range(ends))
}

# The third byte of WKB holds the thousands of the type code, which stand for Z and M.
.tvik_has_zm <- function(meta) {
  deep <- sprintf("ST_AsWKB(%s)[3:3] <> unhex('00')", .tvik_qid(meta$geometry_column))
  nrow(.tvik_query(meta$con, "SELECT 1 FROM", .tvik_qid(meta$table_name), "WHERE", deep, "LIMIT 1")) > 0L
}

.tvik_apply_true_wkt <- function(geometry, true_wkt) {
  rows <- which(!is.na(true_wkt) & nzchar(true_wkt))
  if (length(rows) == 0L) return(geometry)
  geometries <- unclass(geometry)
  geometries[rows] <- lapply(rows, function(row) {
    tryCatch(suppressWarnings(sf::st_as_sfc(true_wkt[row]))[[1L]], error = function(e) geometries[[row]])
  })
  .tervik_rebuild_sfc(geometries, sf::st_crs(geometry))
}

# The rows that meet a longitude/latitude `view` and the predicate `where`, by key, at most `limit`. SQL can only
# compare boxes, so rows are read in growing batches and counted after the exact test.
.tvik_layer_rows <- function(meta, shape, view = NULL, where = NULL, limit = Inf) {
  key <- .tvik_qid(meta$pk_column)
  filter <- if (!is.null(view)) .tvik_view_filter(meta, view)
  conditions <- c("TRUE", filter$sql, if (isTRUE(nzchar(where))) paste0("(", where, "\n)"))
  found <- NULL
  after <- NULL
  size <- limit
  repeat {
    batch <- .tvik_query(
      meta$con, "SELECT", .tvik_select_list(meta, shape), "FROM", .tvik_qid(meta$table_name),
      "WHERE", paste(c(conditions, after), collapse = " AND "), "ORDER BY", key,
      if (is.finite(size)) sprintf("LIMIT %.0f", size)
    )
    exhausted <- nrow(batch) < size
    after <- sprintf("%s > %.0f", key, batch[[meta$pk_column]][nrow(batch)])
    if (length(filter$rings) > 0L) {
      batch <- batch[.tervik_meets_rings(.tervik_wkb_to_sfc(batch[[meta$geometry_column]]), filter$rings), ]
    }
    found <- if (is.null(found)) batch else rbind(found, batch)
    if (exhausted || nrow(found) >= limit) break
    size <- size * 2
  }
  if (nrow(found) > limit) found[seq_len(limit), ] else found
}

# The `sql` condition for a view, and the `rings` that its rows must really meet.
.tvik_view_filter <- function(meta, view) {
  column <- .tvik_qid(meta$geometry_column)
  extent <- .tvik_layer_extent(meta)
  rings <- if (is.null(extent)) list() else .tervik_view_in_crs(view, .tvik_layer_crs(meta), extent)
  # Only an empty geometry misses its own box.
  if (is.null(rings)) return(list(sql = sprintf("ST_Intersects_Extent(%s, %s)", column, column)))
  tests <- vapply(rings, function(ring) {
    diagonal <- do.call(sprintf, c("LINESTRING(%.17g %.17g, %.17g %.17g)", as.list(.tervik_points_box(ring))))
    sprintf("ST_Intersects_Extent(%s, CAST('%s' AS GEOMETRY))", column, diagonal)
  }, "")
  list(sql = if (length(tests) > 0L) paste0("(", paste(tests, collapse = " OR "), ")") else "FALSE", rings = rings)
}

# Rows of a layer table as R columns, the geometry an sfc.
.tvik_layer_columns <- function(rows, meta, shape, curves) {
  columns <- .tvik_decode_columns(rows, shape)
  geometry <- .tervik_wkb_to_sfc(columns[[meta$geometry_column]], .tvik_layer_crs(meta))
  columns[[meta$geometry_column]] <- if (curves) .tvik_apply_true_wkt(geometry, columns[[.TVIK_TRUE_WKT]]) else geometry
  columns
}

# The sf object that was saved, its geometry column under its old name and in its old place.
.tvik_restore_layer <- function(columns, meta, shape) {
  columns[[.TVIK_TRUE_WKT]] <- NULL
  saved <- shape$geometry
  name <- setdiff(saved$name, names(columns))
  if (length(name) == 0L) name <- meta$geometry_column
  geometry <- columns[[meta$geometry_column]]
  attr(geometry, "precision") <- saved$precision %||% 0
  columns[[meta$geometry_column]] <- NULL
  before <- match(TRUE, names(columns) %in% saved$following, nomatch = length(columns) + 1L) - 1L
  columns <- append(columns, stats::setNames(list(geometry), name), after = before)

  # Whether a second geometry column has a relation depends on the version of sf that made the layer.
  by_row <- .tvik_shape_by_row(shape)
  others <- Filter(function(x) inherits(x, "sfc"), by_row$kept)
  unrelated <- setdiff(names(others), names(shape$frame$agr))
  attributes <- setdiff(names(columns), c(name, meta$pk_column, unrelated))
  relations <- stats::setNames((shape$frame$agr %||% sf::NA_agr_)[attributes], attributes)
  shape$frame[c("sf_column", "agr", "class")] <- list(name, relations, shape$frame$class %||% c("sf", "data.frame"))
  .tvik_restore_frame(columns, meta, shape, by_row)
}

.tvik_materialize_sf <- function(meta, bbox = NULL, where = NULL, as_geos = meta$kind == "geos") {
  .tvik_require("sf", "sf package required")
  if (is.na(meta$geometry_column)) stop("Object has no geometry column: ", meta$name, call. = FALSE)
  shape <- .tvik_read_shape(meta)
  rows <- .tvik_layer_rows(meta, shape, if (length(bbox) == 4L) .tvik_view(bbox), where)
  columns <- .tvik_layer_columns(rows, meta, shape, curves = !as_geos)
  if (!as_geos || !requireNamespace("geos", quietly = TRUE)) return(.tvik_restore_layer(columns, meta, shape))
  geos::as_geos_geometry(columns[[meta$geometry_column]])
}

.tvik_view <- function(bbox) {
  view <- suppressWarnings(as.numeric(unlist(bbox)))
  if (length(view) != 4L || !all(is.finite(view))) stop("bbox must be four numbers", call. = FALSE)
  view
}

.tvik_load_sf_from_table <- function(con, name, as_geos = FALSE) {
  meta <- .tvik_make_meta(NULL, name, con)
  if (anyNA(meta[c("table_name", "geometry_column")])) stop("Layer has no native geometry table: ", name, call. = FALSE)
  .tvik_materialize_sf(meta, as_geos = as_geos)
}

# The layer's table. Earlier versions stored layers whole; such a one is moved into a table first.
.tvik_ensure_sf_table <- function(con, name, handle = NULL) {
  meta <- .tvik_make_meta(handle, name, con)
  if (!meta$kind %in% .TVIK_LAYER_KINDS) stop("Cannot create dataset reference for kind: ", meta$kind, call. = FALSE)
  if (.tvik_is_layer(meta)) return(meta$table_name)
  .tvik_require("sf", "sf package required to build dataset reference")
  if (!meta$row$has_data) stop("Layer has no native table and no serialized backup", call. = FALSE)
  .tvik_move_layer(meta)
}

.tvik_move_layer <- function(meta) {
  layer <- .tvik_read_data(meta$con, meta$name)
  .tvik_load_spatial_ext(meta$con, meta$handle)
  .tvik_transaction(meta$con, .tvik_write_native_geom_table(meta$con, meta$name, layer, meta$kind))
  .tvik_finish_layer(meta$con, meta$name, meta$handle)
}

.tvik_migrate_legacy <- function(con, handle = NULL) {
  legacy <- .tvik_catalogue(con, "WHERE kind IN ('sf', 'geos') AND spatial_format IS DISTINCT FROM 'duckdb_geometry'")
  for (name in legacy$name) {
    broadcast_console(sprintf("[Tvik] Migrating layer '%s'...\n", name))
    tryCatch(.tvik_move_layer(.tvik_make_meta(handle, name, con)), error = function(e) {
      text <- "[Tvik] Migration failed for '%s': %s \u2014 falling back to load-copy.\n"
      broadcast_console(sprintf(text, name, .tvik_error_text(e)), "stderr")
      .or_else(.tvik_update_row(con, name, list(spatial_format = "serialized")))
    })
  }
}
