# What the readers of raster services have in common: sizes, chunks, downloads and the mosaic.

.reader_box <- function(bbox) {
  box <- suppressWarnings(as.numeric(bbox))
  if (length(box) != 4L || !all(is.finite(box)) || any(box[3:4] <= box[1:2])) {
    .reader_stop("bbox must be c(xmin, ymin, xmax, ymax) with xmax > xmin and ymax > ymin")
  }
  box
}

# The part of `box` within `limits`, or NULL when it has no area.
.reader_clamp <- function(box, limits) {
  box <- .tervik_box_overlap(box, limits)
  if (!is.null(box) && all(box[3:4] > box[1:2])) box
}

# Width and height with `size` on the long side. Halves round up, as in the window's estimate.
.reader_pixels <- function(box, size) {
  sides <- box[3:4] - box[1:2]
  pmax(1, floor(max(1, floor(size)) * sides / max(sides) + 0.5))
}

.reader_dimensions <- function(pixels, by = "x") paste(.reader_number(pixels), collapse = by)

# Equal shares of the box, row by row from the south-west, none larger than `cap` pixels (width, height).
.reader_chunks <- function(box, size, cap, max_tiles, operation, cap_text = .reader_dimensions(cap)) {
  pixels <- .reader_pixels(box, size)
  grid <- ceiling(pixels / cap)
  if (prod(grid) > max_tiles) {
    .reader_stop(
      "This export needs ", .reader_number(prod(grid)), " ", operation, " requests (", .reader_dimensions(pixels),
      " px against a ", cap_text, " per-request cap). Lower size=, shrink bbox=, or raise max_tiles=."
    )
  }
  x <- seq(box[1L], box[3L], length.out = grid[1L] + 1L)
  y <- seq(box[2L], box[4L], length.out = grid[2L] + 1L)
  chunk <- function(i, j) list(box = c(x[i], y[j], x[i + 1L], y[j + 1L]), pixels = ceiling(pixels / grid))
  Map(chunk, rep(seq_len(grid[1L]), grid[2L]), rep(seq_len(grid[2L]), each = grid[1L]))
}

# The rasters that `fetch(chunk)` gives. Each chunk has a second try.
.reader_fetch_chunks <- function(chunks, fetch, tag, operation) {
  lapply(seq_along(chunks), function(k) {
    if (length(chunks) > 1L) message(tag, " ", operation, " tile ", k, "/", length(chunks), "...")
    .reader_try_twice(
      function() fetch(chunks[[k]]),
      function(reason) message(tag, " tile ", k, " failed (", reason, ") \u2014 retrying...")
    )
  })
}

# Saves the reply in a temporary file and gives its path. Services send their errors with any status, but always as
# text, in which `reason(response)` finds what they say.
.reader_download <- function(url, extension, operation, reason = tervik_refusal, is_text = FALSE) {
  file <- tempfile("import-", tempdir(check = TRUE), extension)
  sound <- FALSE
  on.exit(if (!sound) unlink(file))
  request <- httr2::req_error(.reader_request(url, timeout = 600), is_error = function(response) FALSE)
  response <- httr2::req_perform(request, path = file)
  status <- httr2::resp_status(response)
  # Every image has a zero byte in its head, and no text has one.
  is_image <- any(readBin(file, "raw", 16L) == 0L)
  if (status >= 300L || is_image == is_text) {
    said <- if (!is_image) reason(response)
    .reader_stop(operation, " failed: ", said %||% paste0("the server sent no data (HTTP ", status, ")"))
  }
  sound <- TRUE
  file
}

# terra's writing options that keep a file's cells as they are. Left alone it writes single precision, and takes the
# largest value of a whole-number type for NoData.
.reader_cell_type <- function(raster) {
  # Scaled cells are read as the decimals that they stand for.
  if (.tervik_raster_is_scaled(raster)) return(list(datatype = "FLT8S"))
  type <- terra::datatype(raster)[1L]
  if (startsWith(type, "FLT")) return(list(datatype = type))
  list(datatype = type, NAflag = c(.tervik_file_nodata(terra::sources(raster)[1L]), NA)[1L])
}

# The rasters as one, in a GeoTIFF that the map can cut its tiles from.
.reader_write <- function(rasters, cell_type = .reader_cell_type(rasters[[1L]])) {
  # Within terra's functions a failed download would be wrapped in words about choosing a method.
  force(rasters)
  file <- tempfile("import-", tempdir(check = TRUE), ".tif")
  .reader_sealed({
    options <- c(cell_type, list(gdal = c("TILED=YES", "COMPRESS=DEFLATE", "BIGTIFF=IF_SAFER"), progress = 0L))
    if (length(rasters) == 1L) {
      terra::writeRaster(rasters[[1L]], file, overwrite = TRUE, wopt = options)
    } else {
      terra::merge(terra::sprc(rasters), filename = file, overwrite = TRUE, wopt = options)
    }
  })
  terra::rast(file)
}

# Downloaded GeoTIFFs as one raster; a single band is called `name`.
.reader_mosaic <- function(rasters, name) {
  raster <- if (length(rasters) == 1L) rasters[[1L]] else .reader_write(rasters)
  if (terra::nlyr(raster) == 1L) names(raster) <- gsub("[^[:alnum:]_.]+", "_", name)
  raster
}

.reader_report <- function(raster, tag, origin, content = NULL) {
  bands <- terra::nlyr(raster)
  content <- content %||% paste0(bands, " band", if (bands != 1L) "s")
  message(tag, " Imported ", .reader_dimensions(dim(raster)[2:1], " x "), " px (", content, ") ", origin)
  raster
}
