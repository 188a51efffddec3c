# Reading WCS coverages, for the code that the data import generates.

.WCS_MAX_TILES <- 64L

tervik_read_wcs <- function(base_url, coverage_id, bbox = NULL, bbox_sr = 4326, size = 2048L) {
  .reader_require("terra", "httr2")
  url <- function(request, ...) {
    common <- list(service = "WCS", version = "2.0.1", request = request, coverageId = coverage_id)
    .reader_url(sub("/+$", "", base_url), c(common, list(...)))
  }
  coverage <- .wcs_describe(url("DescribeCoverage"))
  box <- if (is.null(bbox)) coverage$box else .wcs_native_box(.reader_box(bbox), bbox_sr, coverage)
  pixels <- .reader_pixels(box, size)
  message("[WCS] GetCoverage ", coverage_id, " (", .reader_dimensions(pixels, " x "), " px)...")
  tiles <- .wcs_tiles(box, pixels, function(box, pixels) .wcs_attempt(url, coverage$axes, box, pixels))
  .reader_report(.reader_mosaic(tiles, coverage_id), "[WCS]", paste("from", coverage_id))
}

# The coverage's `epsg` code, its `axes` (the labels of x and y) and its `box`.
.wcs_describe <- function(url) {
  xml <- .reader_text(.reader_request(url, timeout = 120))
  if (grepl("ExceptionReport", xml, fixed = TRUE)) {
    reason <- .reader_shorten(.reader_plain_text(xml))
    .reader_stop("DescribeCoverage failed: ", if (nzchar(reason)) reason else "unknown error")
  }
  pair <- function(pattern) strsplit(.reader_capture(xml, pattern) %||% "", "\\s+")[[1L]][1:2]
  corner <- function(name) suppressWarnings(as.numeric(pair(paste0("<(?:[\\w.-]+:)?", name, "[^>]*>([^<]*)"))))
  labels <- pair('axisLabels="([^"]*)"')
  corners <- cbind(corner("lowerCorner"), corner("upperCorner"))
  if (anyNA(labels) || anyNA(corners)) {
    .reader_stop(
      "Could not read the coverage envelope from DescribeCoverage \u2014 this server's response layout is unsupported."
    )
  }
  # The digits of "CRS84" are no EPSG code.
  system <- sub(".*CRS:?84$", "", .reader_capture(xml, 'srsName="([^"]*)"') %||% "")
  xy <- if (grepl("^(lat|n|y)", labels[1L], ignore.case = TRUE)) 2:1 else 1:2
  list(epsg = as.numeric(.reader_capture(system, "(\\d+)\\D*$") %||% 4326), axes = labels[xy], box = c(corners[xy, ]))
}

.wcs_native_box <- function(box, bbox_sr, coverage) {
  if (bbox_sr != coverage$epsg) {
    if (!requireNamespace("sf", quietly = TRUE)) .reader_stop("Package 'sf' is required for bbox reprojection.")
    rings <- if (bbox_sr == 4326) {
      .tervik_view_in_crs(box, sf::st_crs(coverage$epsg), coverage$box)
    } else {
      list(.tervik_project_points(.tervik_box_ring(box), bbox_sr, coverage$epsg))
    }
    if (is.null(rings)) return(coverage$box)
    points <- do.call(rbind, rings)
    box <- if (!all(is.na(points))) .tervik_points_box(points)
  }
  inside <- if (!is.null(box)) .reader_clamp(box, coverage$box)
  inside %||% .reader_stop("The requested bbox does not intersect this coverage's extent.")
}

.wcs_is_read_limit <- function(error) {
  pattern <- "too much data|limit is|exceeds.*limit|size limit|size out of range"
  grepl(pattern, conditionMessage(error), ignore.case = TRUE)
}

# One subset as a raster, or the error. Servers scale by grid axes, by the CRS's axes, or not at all.
.wcs_attempt <- function(url, axes, box, pixels) {
  axes <- vapply(axes, .reader_encode, "")
  subset <- function(k) I(paste0(axes[k], "(", .reader_dimensions(box[c(k, k + 2L)], ","), ")"))
  scale <- function(names) I(paste0(names, "(", .reader_number(pixels), ")", collapse = ","))
  for (style in list(scale(c("i", "j")), scale(axes), NULL)) {
    address <- url("GetCoverage", format = I("image/tiff"), SUBSET = subset(1L), SUBSET = subset(2L), SCALESIZE = style)
    tile <- tryCatch(.reader_open_raster(.reader_download(address, ".tif", "GetCoverage")), error = identity)
    if (!inherits(tile, "error") || .wcs_is_read_limit(tile)) break
  }
  tile
}

# West and east, or north and south. The box is cut in proportion to the pixels, or the halves' resolutions would
# differ and they could not be joined.
.wcs_halves <- function(box, pixels) {
  axis <- if (pixels[1L] >= pixels[2L]) 1L else 2L
  lower <- if (axis == 1L) ceiling(pixels[axis] / 2) else floor(pixels[axis] / 2)
  cut <- box[axis] + (box[axis + 2L] - box[axis]) * lower / pixels[axis]
  halves <- list(
    list(box = replace(box, axis + 2L, cut), pixels = replace(pixels, axis, lower)),
    list(box = replace(box, axis, cut), pixels = replace(pixels, axis, pixels[axis] - lower))
  )
  if (axis == 1L) halves else rev(halves)
}

.wcs_tiles <- function(box, pixels, attempt) {
  tiles <- list()
  wanted <- list(list(box = box, pixels = pixels))
  while (length(wanted) > 0L) {
    part <- wanted[[1L]]
    wanted <- wanted[-1L]
    tile <- attempt(part$box, part$pixels)
    if (!inherits(tile, "error")) {
      tiles <- c(tiles, list(tile))
      if (length(tiles) > 1L) message("[WCS] tile ", length(tiles), " done...")
      next
    }
    reason <- conditionMessage(tile)
    if (!.wcs_is_read_limit(tile) || max(part$pixels) < 2) .reader_stop(reason)
    if (length(tiles) + 2L > .WCS_MAX_TILES) {
      .reader_stop("GetCoverage failed even after splitting into ", .WCS_MAX_TILES, " requests: ", reason)
    }
    message("[WCS] server read limit hit \u2014 splitting the request...")
    wanted <- c(.wcs_halves(part$box, part$pixels), wanted)
  }
  tiles
}
