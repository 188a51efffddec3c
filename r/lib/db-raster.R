# Rasters as pyramids of compressed blocks. A raster is written and rebuilt strip by strip, never held whole.

.TVIK_RASTER_BLOCK <- 256L
.TVIK_BLOCKS_PER_APPEND <- 64L

# `nodata`: the code for missing cells when the raster declares none.
.TVIK_RASTER_DTYPES <- list(
  INT1U = list(size = 1L, integer = TRUE, signed = FALSE, nodata = 255),
  INT1S = list(size = 1L, integer = TRUE, signed = TRUE, nodata = -128),
  INT2U = list(size = 2L, integer = TRUE, signed = FALSE, nodata = 65535),
  INT2S = list(size = 2L, integer = TRUE, signed = TRUE, nodata = -32768),
  INT4S = list(size = 4L, integer = TRUE, signed = TRUE, nodata = -2147483647),
  FLT4S = list(size = 4L, integer = FALSE, signed = TRUE, nodata = NaN),
  FLT8S = list(size = 8L, integer = FALSE, signed = TRUE, nodata = NaN)
)

.tvik_raster_dtype_spec <- function(dtype) {
  .TVIK_RASTER_DTYPES[[dtype]] %||% .TVIK_RASTER_DTYPES$FLT8S
}

.tvik_raster_n_levels <- function(rows, cols) {
  1L + max(0L, as.integer(ceiling(log2(max(rows, cols) / .TVIK_RASTER_BLOCK))))
}

.tvik_raster_level_dims <- function(rows, cols, level) {
  cells <- ceiling(c(rows, cols) / 2^level)
  blocks <- ceiling(cells / .TVIK_RASTER_BLOCK)
  list(rows = cells[1L], cols = cells[2L], block_rows = blocks[1L], block_cols = blocks[2L])
}

# Blocks at the right and bottom edges are smaller, never padded.
.tvik_raster_block_edge <- function(cells, block) {
  min(.TVIK_RASTER_BLOCK, cells - block * .TVIK_RASTER_BLOCK)
}

# Where the cells of a block lie in a strip; `first_col` counts from 0.
.tvik_raster_block_idx <- function(level_width, first_col, w, h) {
  rep((seq_len(h) - 1) * level_width + first_col, each = w) + seq_len(w)
}

.tvik_raster_encode_block <- function(values, spec, nodata) {
  values <- as.vector(values, "double")
  values[is.na(values)] <- if (spec$integer) nodata else NaN
  # The lowest 32-bit integer, a common NoData code, is R's NA and is written as such.
  if (spec$integer) values <- suppressWarnings(as.integer(round(values)))
  memCompress(writeBin(values, raw(), size = spec$size, endian = "little"), "gzip")
}

.tvik_raster_decode_block <- function(bytes, spec, n, nodata) {
  what <- if (spec$integer) "integer" else "double"
  values <- readBin(memDecompress(bytes, "gzip"), what, n, size = spec$size, signed = spec$signed, endian = "little")
  if (length(values) != n) stop("A stored raster block is damaged", call. = FALSE)
  values[is.na(values) | values %in% nodata] <- NA
  values
}

# Calls `visit` with each strip of block height (a matrix with one column per band) and its block row.
.tvik_raster_each_strip <- function(raster, visit) {
  terra::readStart(raster)
  on.exit(terra::readStop(raster))
  rows <- terra::nrow(raster)
  for (brow in seq_len(ceiling(rows / .TVIK_RASTER_BLOCK)) - 1L) {
    height <- .tvik_raster_block_edge(rows, brow)
    visit(terra::readValues(raster, brow * .TVIK_RASTER_BLOCK + 1, height, mat = TRUE), brow)
  }
}

.tvik_raster_holds <- function(raster, value) {
  found <- FALSE
  .tvik_raster_each_strip(raster, function(strip, brow) found <<- found || any(strip == value, na.rm = TRUE))
  found
}

# The `dtype` and integer `nodata` code that hold every cell of the raster exactly.
.tvik_raster_storage_dtype <- function(raster) {
  doubles <- list(dtype = "FLT8S", nodata = NA_real_)
  dtype <- unique(.tervik_raster_dtypes(raster))
  if (length(dtype) > 1L || .tervik_raster_is_scaled(raster)) return(doubles)
  # Rebuilt as INT4U, the highest value would mean "missing".
  if (dtype == "INT4U" && .tvik_raster_holds(raster, 2^32 - 1)) return(doubles)
  spec <- .tvik_raster_dtype_spec(dtype)
  if (!spec$integer) return(list(dtype = dtype, nodata = NA_real_))
  lowest <- if (spec$signed) -256^spec$size / 2 else 0
  declared <- .tervik_raster_nodata(raster)
  usable <- !is.null(declared) && declared == round(declared) && declared >= lowest && declared < lowest + 256^spec$size
  nodata <- if (usable) declared else spec$nodata
  if (.tvik_raster_holds(raster, nodata)) doubles else list(dtype = dtype, nodata = nodata)
}

.tvik_raster_write_level <- function(con, stored, raster, level) {
  spec <- .tvik_raster_dtype_spec(stored$dtype)
  dims <- .tvik_raster_level_dims(terra::nrow(raster), terra::ncol(raster), 0L)
  queue <- list()
  flush_queue <- function() {
    places <- lapply(c(brow = "brow", bcol = "bcol"), function(field) vapply(queue, `[[`, 0L, field))
    stage <- .tvik_stage(con, c(places, list(data = lapply(queue, `[[`, "data"))))
    sql <- "INSERT INTO _tvik_raster_tiles SELECT ?, ?, brow, bcol, data FROM"
    .tvik_execute(con, sql, stage, params = list(stored$name, level))
    queue <<- list()
  }
  .tvik_raster_each_strip(raster, function(strip, brow) {
    for (bcol in seq_len(dims$block_cols) - 1L) {
      cells <- .tvik_raster_block_cells(dims, brow, bcol)
      data <- .tvik_raster_encode_block(strip[cells, ], spec, stored$nodata)
      queue[[length(queue) + 1L]] <<- list(brow = brow, bcol = bcol, data = data)
      if (length(queue) == .TVIK_BLOCKS_PER_APPEND) flush_queue()
    }
  })
  if (length(queue) > 0L) flush_queue()
}

.tvik_raster_block_cells <- function(dims, brow, bcol) {
  w <- .tvik_raster_block_edge(dims$cols, bcol)
  .tvik_raster_block_idx(dims$cols, bcol * .TVIK_RASTER_BLOCK, w, .tvik_raster_block_edge(dims$rows, brow))
}

.tvik_raster_write_levels <- function(con, stored, raster) {
  summary <- if (any(terra::is.factor(raster))) "modal" else "mean"
  files <- character()
  on.exit(.tervik_raster_unlink(files))
  raster <- .tervik_raster_plain(raster)
  for (level in seq_len(stored$n_levels) - 1L) {
    if (level > 0L) {
      files[level] <- .tervik_raster_tempfile("level-")
      raster <- terra::aggregate(
        raster, pmin(2L, dim(raster)[1:2]), summary,
        na.rm = TRUE, filename = files[level], wopt = list(datatype = "FLT8S", progress = 0L, gdal = "BIGTIFF=IF_SAFER")
      )
    }
    .tvik_raster_write_level(con, stored, raster, level)
  }
}

# What terra knows of the bands that no other column holds.
.tvik_raster_band_facts <- function(raster) {
  list(
    time = terra::time(raster), time_step = terra::timeInfo(raster)$step, units = terra::units(raster),
    categories = terra::cats(raster), active = terra::activeCat(raster, 0L), channels = .raster_rgb(raster)
  )
}

.tvik_with_band_facts <- function(raster, facts) {
  bands <- names(raster)
  for (band in which(lengths(facts$categories) > 0L)) {
    terra::set.cats(raster, band, facts$categories[[band]], facts$active[band])
  }
  # Categories bring a name of their own.
  names(raster) <- bands
  terra::units(raster) <- facts$units
  # terra takes these back only by name.
  named <- facts$time_step %in% c("years", "months")
  if (facts$time_step == "yearmonths") class(facts$time) <- "yearmon"
  if (!all(is.na(facts$time))) terra::time(raster, if (named) facts$time_step else "") <- facts$time
  .with_rgb(raster, facts$channels)
}

.tvik_raster_meta_row <- function(raster) {
  stats <- .tervik_raster_stats(raster)
  categories <- lapply(stats, `[[`, "levels")
  json <- function(x) as.character(jsonlite::toJSON(x, auto_unbox = TRUE, null = "null"))
  grid <- as.list(c(.tervik_raster_extent(raster), dim(raster)))
  names(grid) <- c("xmin", "ymin", "xmax", "ymax", "nrow", "ncol", "nbands")
  c(grid, .tvik_raster_storage_dtype(raster), list(
    crs = terra::crs(raster), block_size = .TVIK_RASTER_BLOCK, n_levels = .tvik_raster_n_levels(grid$nrow, grid$ncol),
    band_names = json(as.list(names(raster))),
    band_stats = json(lapply(stats, `[`, c("min", "max", "mean", "sd", "q02", "q98", "categorical"))),
    categories = if (any(lengths(categories) > 0L)) json(categories) else NA_character_,
    colour_tables = if (any(terra::has.colors(raster))) .tvik_serialize_rds(terra::coltab(raster)) else NA,
    band_facts = .tvik_serialize_rds(.tvik_raster_band_facts(raster)),
    compression = "gzip", created_at = Sys.time()
  ))
}

# The caller holds the transaction.
.tvik_write_raster_pyramid <- function(con, name, obj, notes = NA_character_) {
  .tvik_require("terra", "Raster storage requires the 'terra' package")
  raster <- if (inherits(obj, "SpatRaster")) obj else terra::rast(obj)
  if (!terra::hasValues(raster)) stop("The raster has no cell values", call. = FALSE)
  stored <- c(list(name = name), .tvik_raster_meta_row(raster))
  for (table in c("_tvik_raster_tiles", "_tvik_raster_meta")) {
    .tvik_execute(con, "DELETE FROM", .tvik_qid(table), "WHERE name = ?", params = list(name))
  }
  .tvik_insert(con, "_tvik_raster_meta", stored)
  .tvik_raster_write_levels(con, stored, raster)

  if (is.null(.tvik_obj_row(con, name))) {
    .tvik_insert(con, "_tvik_objects", list(name = name, notes = notes, created_at = Sys.time()))
  }
  .tvik_update_row(con, name, c(.tvik_bbox_fields(.tervik_raster_ext_4326(raster)), list(
    kind = "raster", spatial_format = "tvik_pyramid", format_version = .tvik_format_version, editable = FALSE,
    data = NA, crs = .or_else(.tervik_short_crs(raster), NA_character_), size_bytes = .object_size(obj)
  )))
}

.tvik_raster_read_meta <- function(con, name) {
  row <- .tvik_query(con, "SELECT * FROM _tvik_raster_meta WHERE name = ?", params = list(name))
  if (nrow(row) == 0L) return(NULL)
  stored <- as.list(row)
  parsed <- function(text) if (!is.na(text)) .or_else(jsonlite::parse_json(text))
  stored[c("band_names", "band_stats", "categories")] <- list(
    unlist(parsed(row$band_names)), parsed(row$band_stats), parsed(row$categories)
  )
  stored
}

# The raster's record. Earlier versions stored rasters whole; such a one becomes a pyramid first.
.tvik_ensure_raster_pyramid <- function(con, name) {
  stored <- .tvik_raster_read_meta(con, name)
  if (!is.null(stored)) return(stored)
  blobs <- .tvik_query(con, "SELECT data FROM _tvik_rasters WHERE name = ?", params = list(name))$data
  if (length(blobs) == 0L) stop("Raster not found in database: ", name, call. = FALSE)
  raster <- .tvik_unserialize_rds(blobs[[1L]])
  if (inherits(raster, "PackedSpatRaster")) raster <- terra::rast(raster)
  if (!inherits(raster, "SpatRaster")) {
    stop("Legacy raster '", name, "' cannot be upgraded (not a SpatRaster)", call. = FALSE)
  }
  broadcast_console(sprintf("[Tvik] Upgrading raster '%s' to tiled storage (one-time)...\n", name))
  .tvik_transaction(con, {
    .tvik_write_raster_pyramid(con, name, raster)
    .tvik_execute(con, "DELETE FROM _tvik_rasters WHERE name = ?", params = list(name))
    .tvik_execute(con, "UPDATE _tvik_meta SET last_modified = ?", params = list(Sys.time()))
  })
  .tvik_raster_read_meta(con, name)
}

# One block row of level 0, a column per band. Absent blocks stay missing.
.tvik_raster_read_strip <- function(con, stored, dims, brow) {
  spec <- .tvik_raster_dtype_spec(stored$dtype)
  strip <- matrix(NA_real_, .tvik_raster_block_edge(dims$rows, brow) * dims$cols, stored$nbands)
  blocks <- .tvik_query(
    con, "SELECT bcol, data FROM _tvik_raster_tiles WHERE name = ? AND level = 0 AND brow = ? ORDER BY bcol",
    params = list(stored$name, brow)
  )
  for (i in seq_len(nrow(blocks))) {
    cells <- .tvik_raster_block_cells(dims, brow, blocks$bcol[i])
    strip[cells, ] <- .tvik_raster_decode_block(blocks$data[[i]], spec, length(cells) * stored$nbands, stored$nodata)
  }
  strip
}

.tvik_raster_write_file <- function(con, stored, path) {
  raster <- terra::rast(
    nrows = stored$nrow, ncols = stored$ncol, nlyrs = stored$nbands, crs = if (is.na(stored$crs)) "" else stored$crs,
    xmin = stored$xmin, xmax = stored$xmax, ymin = stored$ymin, ymax = stored$ymax
  )
  if (length(stored$band_names) == stored$nbands) names(raster) <- stored$band_names
  # Not every terra and GDAL can write signed bytes or 64-bit integers.
  dtype <- sub("INT1S", "INT2S", stored$dtype)
  if (!dtype %in% c(names(.TVIK_RASTER_DTYPES), "INT4U")) dtype <- "FLT8S"
  options <- list(datatype = dtype, progress = 0L, gdal = c("TILED=YES", "COMPRESS=DEFLATE", "BIGTIFF=IF_SAFER"))
  if (!is.na(stored$nodata)) options$NAflag <- stored$nodata
  terra::writeStart(raster, path, wopt = options)
  is_open <- TRUE
  on.exit(if (is_open) terra::writeStop(raster))
  dims <- .tvik_raster_level_dims(stored$nrow, stored$ncol, 0L)
  for (brow in seq_len(dims$block_rows) - 1L) {
    strip <- .tvik_raster_read_strip(con, stored, dims, brow)
    # A write that fails closes the file, and closing it once more ends R.
    is_open <- FALSE
    terra::writeValues(raster, as.vector(strip), brow * .TVIK_RASTER_BLOCK + 1, nrow(strip) / dims$cols)
    is_open <- TRUE
  }
}

# What first went wrong in `work`, or NULL. terra passes GDAL's failures on as mere warnings, a full disk among them.
.tvik_first_failure <- function(work) {
  failure <- NULL
  note <- function(condition) failure <<- failure %||% .tvik_error_text(condition)
  tryCatch(error = note, withCallingHandlers(work, warning = function(w) {
    if (.tervik_is_gdal_error(w)) note(w)
    invokeRestart("muffleWarning")
  }))
  failure
}

# The stored raster as an ordinary SpatRaster on a temporary file.
.tvik_raster_rebuild <- function(con, name) {
  .tvik_require("terra", "Raster support requires the 'terra' package")
  stored <- .tvik_ensure_raster_pyramid(con, name)
  path <- .tervik_raster_tempfile("stored-")
  failure <- .tvik_first_failure(.tvik_raster_write_file(con, stored, path))
  if (!is.null(failure)) {
    .tervik_raster_unlink(path)
    stop("Could not rebuild the raster in ", dirname(path), ": ", failure, call. = FALSE)
  }
  .tvik_raster_open_file(stored, path)
}

.tvik_raster_open_file <- function(stored, path) {
  raster <- terra::rast(path)
  # terra takes a file without a CRS for longitude and latitude when its extent allows.
  if (stored$crs %in% c(NA, "")) raster <- terra::`crs<-`(raster, value = "")
  # A file has no place for an empty name.
  if (length(stored$band_names) == stored$nbands) names(raster) <- stored$band_names
  for (band in which(lengths(stored$categories) > 0L)) {
    field <- function(name) unlist(lapply(stored$categories[[band]], function(level) level[[name]] %||% NA))
    levels <- stats::setNames(data.frame(field("value"), field("label")), c("value", names(raster)[band]))
    .or_else(terra::set.cats(raster, band, levels))
  }
  facts <- stored$band_facts[[1L]]
  if (is.raw(facts)) raster <- .or_else(.tvik_with_band_facts(raster, .tvik_unserialize_rds(facts)), raster)
  tables <- stored$colour_tables[[1L]]
  if (is.raw(tables)) .with_colour_tables(raster, .tvik_unserialize_rds(tables)) else raster
}

.tvik_raster_connect <- function(handle, name, var, register_proxy = TRUE) {
  raster <- .tvik_raster_rebuild(.tvik_get_con(handle), name)
  .tvik_bind(var, raster, if (register_proxy) .tvik_make_meta(handle, name))
}

.tvik_raster_preview <- function(meta, body) {
  stored <- .tvik_raster_read_meta(meta$con, meta$name)
  if (is.null(stored)) stop("Raster metadata missing for ", meta$name, call. = FALSE)
  list(kind = "raster", preview = c(stored[c("nrow", "ncol", "nbands", "dtype", "crs")], list(
    extent = unname(stored[c("xmin", "ymin", "xmax", "ymax")]), bandNames = as.list(stored$band_names),
    bandStats = stored$band_stats, levels = stored$n_levels
  )))
}

.tvik_raster_translator <- function() {
  refusal <- function(text) function(meta, body) stop(text, call. = FALSE)
  tabular <- c("add_column", "delete_rows", "rename_column", "delete_column", "spatial_tile", "update_geometry")
  c(
    list(
      preview = .tvik_raster_preview,
      bbox = function(meta, body) list(bbox = if (!anyNA(meta$bbox)) meta$bbox, crs = meta$crs),
      collect = function(meta, body) {
        var <- .tvik_collect_name(meta, body)
        .tvik_raster_connect(meta$handle, meta$name, var, register_proxy = FALSE)
        list(varName = var, kind = "raster")
      },
      update_cell = refusal("Cells are not editable for raster")
    ),
    lapply(stats::setNames(paste(tabular, "not supported for raster"), tabular), refusal)
  )
}
