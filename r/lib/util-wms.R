# Reading WMS layers, for the code that the data import generates.

.wms_chunk_px <- 2048L

tervik_read_wms <- function(base_url, layer, bbox, size = 2048L, format = "image/png", time = NULL, max_tiles = 64L) {
  .reader_require("terra", "httr2")
  if (missing(bbox) || is.null(bbox)) .reader_stop("bbox is required: c(xmin, ymin, xmax, ymax) in EPSG:4326")
  chunks <- .reader_chunks(.reader_box(bbox), size, .wms_chunk_px, max_tiles, "GetMap", paste0(.wms_chunk_px, "px"))
  fetch <- function(chunk) {
    # Version 1.1.1 keeps longitude before latitude.
    url <- .reader_url(base_url, list(
      service = "WMS", version = "1.1.1", request = "GetMap", layers = layer, styles = "", srs = I("EPSG:4326"),
      bbox = chunk$box, width = chunk$pixels[1L], height = chunk$pixels[2L], format = format, transparent = "TRUE",
      time = if (length(time) > 0L) as.character(time)
    ))
    file <- .reader_download(url, .wms_extension(format), "GetMap")
    .wms_open(file, chunk)
  }
  raster <- .reader_write(.reader_fetch_chunks(chunks, fetch, "[WMS]", "GetMap"))
  if (terra::nlyr(raster) %in% 3:4) {
    names(raster) <- c("red", "green", "blue", "alpha")[seq_len(terra::nlyr(raster))]
    terra::RGB(raster) <- 1:3
  }
  .reader_report(raster, "[WMS]", paste("of rendered imagery from", layer))
}

.wms_extension <- function(format) {
  format <- tolower(format)
  if (grepl("tiff", format)) ".tif" else if (grepl("jpe?g", format)) ".jpg" else ".png"
}

# A picture without a place of its own lies on the box that was asked for. A world file says so, since newer terra
# turns a picture without one upside down.
.wms_open <- function(file, chunk) {
  # terra warns of such a picture.
  raster <- suppressWarnings(.reader_open_raster(file))
  if (!nzchar(terra::crs(raster))) {
    box <- chunk$box
    step <- (box[3:4] - box[1:2]) / chunk$pixels
    world <- c(step[1L], 0, 0, -step[2L], box[1L] + step[1L] / 2, box[4L] - step[2L] / 2)
    writeLines(.reader_number(world), sub("[^.]+$", "wld", file))
    raster <- .reader_open_raster(file)
    terra::ext(raster) <- box[c(1L, 3L, 2L, 4L)]
    terra::crs(raster) <- "EPSG:4326"
  }
  if (terra::nlyr(raster) == 1L && terra::has.colors(raster)) .wms_expand_palette(raster) else raster
}

# Each chunk has a palette of its own, so only colours can be joined. GDAL reads a clear entry as NoData.
.wms_expand_palette <- function(raster) {
  palette <- as.matrix(terra::coltab(raster)[[1L]])
  colors <- palette[match(terra::values(raster), palette[, 1L]), 2:5]
  colors[is.na(colors)] <- 0L
  picture <- terra::setValues(terra::rast(raster, nlyrs = 4L), colors)
  .reader_write(list(picture), list(datatype = "INT1U", NAflag = NA))
}
