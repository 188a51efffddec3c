# What a raster of the session is: its identity, statistics and extents.

.WEB_MERCATOR_ORIGIN <- 20037508.342789244
.TERVIK_RASTER_SAMPLE <- 100000L

# Those of the raster package, which terra has replaced.
.is_old_raster <- function(x) inherits(x, c("RasterLayer", "RasterStack", "RasterBrick"))

.tervik_raster_dir <- function() {
  dir <- file.path(tempdir(check = TRUE), "tervik-raster")
  dir.create(dir, showWarnings = FALSE, recursive = TRUE)
  dir
}

.tervik_raster_tempfile <- function(prefix) {
  tempfile(prefix, .tervik_raster_dir(), ".tif")
}

# GDAL's errors reach R as warnings, in the words of terra or of sf, whichever was loaded last.
.tervik_is_gdal_error <- function(warning) {
  grepl("GDAL error", conditionMessage(warning), ignore.case = TRUE)
}

# GDAL keeps what a GeoTIFF cannot hold in a second file beside it.
.tervik_raster_unlink <- function(paths) {
  unlink(c(paths, paste0(paths, ".aux.xml")))
}

.tervik_raster_object <- function(name, env_name) {
  get(name, envir = resolve_env(env_name))
}

.tervik_raster_resolve <- function(name, env_name) {
  raster <- .tervik_raster_object(name, env_name)
  if (.is_old_raster(raster)) raster <- terra::rast(raster)
  if (!inherits(raster, "SpatRaster")) stop("'", name, "' is not a SpatRaster", call. = FALSE)
  if (!nzchar(terra::crs(raster))) {
    remedy <- paste0("terra::crs(", name, ') <- "EPSG:..."')
    stop("'", name, "' has no CRS; assign one with ", remedy, " before mapping it", call. = FALSE)
  }
  raster
}

.tervik_raster_extent <- function(raster) {
  unname(c(terra::xmin(raster), terra::ymin(raster), terra::xmax(raster), terra::ymax(raster)))
}

.tervik_raster_files <- function(raster) {
  files <- terra::sources(raster)
  files[nzchar(files)]
}

# How an object reads its cells, all of which the user can change without touching a file.
.tervik_raster_layout <- function(raster) {
  list(
    dim = dim(raster),
    crs = terra::crs(raster),
    extent = .tervik_raster_extent(raster),
    bands = terra::sources(raster, bands = TRUE)$bands,
    nodata = terra::NAflag(raster),
    scaling = terra::scoff(raster)
  )
}

# Taken after every evaluation, so cells are sampled only where no file's modification time speaks for them.
.tervik_raster_fingerprint <- function(raster) {
  files <- .tervik_raster_files(raster)
  list(
    layout = .tervik_raster_layout(raster),
    files = files,
    modified = file.mtime(files),
    names = names(raster),
    levels = if (any(terra::is.factor(raster))) list(terra::levels(raster), terra::coltab(raster)),
    cells = if (any(terra::inMemory(raster))) .tervik_raster_sample_values(raster, 64L)
  )
}

# Cell values (codes, for factors), one column per band: all of them, or a regular sample of at most `size`.
.tervik_raster_sample_values <- function(raster, size = .TERVIK_RASTER_SAMPLE) {
  if (!terra::hasValues(raster)) return(matrix(NA_real_, 0L, terra::nlyr(raster)))
  if (terra::ncell(raster) > size) raster <- terra::spatSample(raster, size, method = "regular", as.raster = TRUE)
  values <- terra::values(raster, mat = TRUE)
  # terra rounds the sample's rows and columns up.
  if (nrow(values) > size) values[round(seq(1, nrow(values), length.out = size)), , drop = FALSE] else values
}

.tervik_finite <- function(values) {
  as.numeric(values[is.finite(values)])
}

# The bands that are a picture's red, green and blue, as bytes ready to be shown; NULL for any other raster.
.tervik_raster_channels <- function(raster, sample) {
  bands <- if (terra::has.RGB(raster)) terra::RGB(raster)[1:3]
  if (all(bands %in% seq_len(ncol(sample))) && all(.tervik_finite(sample[, bands]) %in% 0:255)) bands
}

.tervik_raster_stats <- function(raster, sample = NULL) {
  sample <- sample %||% .tervik_raster_sample_values(raster)
  categorical <- terra::is.factor(raster)
  coded <- categorical | terra::has.colors(raster) | terra::is.bool(raster)
  channels <- .tervik_raster_channels(raster, sample)
  lapply(seq_len(ncol(sample)), function(band) {
    values <- .tervik_finite(sample[, band])
    if (length(values) == 0L) values <- 0
    spread <- stats::sd(values)
    tails <- stats::quantile(values, c(0.02, 0.98), names = FALSE)
    stats <- list(
      index = band, name = names(raster)[band], min = min(values), max = max(values), mean = mean(values),
      sd = if (is.finite(spread)) spread else 0, q02 = tails[1L], q98 = tails[2L], categorical = categorical[band]
    )
    if (coded[band]) stats$coded <- TRUE
    if (band %in% channels) stats$channel <- match(band, channels)
    if (categorical[band]) stats$levels <- .or_else(.tervik_raster_levels(raster, band))
    stats
  })
}

.tervik_raster_levels <- function(raster, band) {
  levels <- terra::levels(raster)[[band]]
  palette <- terra::coltab(raster)[[band]]
  colors <- rep(NA_character_, nrow(levels))
  if (NROW(palette) > 0L) {
    hex <- grDevices::rgb(palette$red, palette$green, palette$blue, maxColorValue = 255)
    colors <- hex[match(levels[[1L]], palette[[1L]])]
  }
  if (all(is.na(colors))) colors <- grDevices::hcl.colors(nrow(levels), "Dark 3")
  colors[is.na(colors)] <- .TERVIK_DEFAULT_CATEGORY_COLOR
  lapply(seq_len(nrow(levels)), function(i) {
    list(value = levels[[1L]][i], label = as.character(levels[[2L]][i]), color = colors[i])
  })
}

# The first NoData value that the user set or a file declares, or NULL. terra's NAflag() knows only the former.
.tervik_raster_nodata <- function(raster) {
  flags <- terra::NAflag(raster)
  if (all(is.na(flags))) flags <- unlist(lapply(unique(.tervik_raster_files(raster)), .tervik_file_nodata))
  if (!all(is.na(flags))) flags[!is.na(flags)][1L]
}

.tervik_file_nodata <- function(file) {
  lines <- grep("^ *NoData Value=", .reader_reopen(terra::describe(file), file), value = TRUE)
  suppressWarnings(as.numeric(sub(".*=", "", lines)))
}

# terra names no type for values held in memory; they are doubles.
.tervik_raster_dtypes <- function(raster) {
  types <- terra::datatype(raster)
  replace(types, !nzchar(types), "FLT8S")
}

.tervik_raster_is_scaled <- function(raster) {
  scaling <- terra::scoff(raster)
  any(scaling[, 1L] != 1, scaling[, 2L] != 0)
}

# The raster's cells as plain numbers. Whatever type is asked for, terra writes categories, colour tables and RGB
# images as bytes.
.tervik_raster_plain <- function(raster) {
  if (!any(terra::is.factor(raster), terra::has.colors(raster), terra::has.RGB(raster))) return(raster)
  bands <- lapply(seq_len(terra::nlyr(raster)), function(band) {
    terra::`coltab<-`(`levels<-`(raster[[band]], NULL), value = NULL)
  })
  terra::`RGB<-`(terra::rast(bands), value = NULL)
}

# c(west, south, east, north), or NULL when the raster's extent cannot be projected. Across the date line east passes
# 180.
.tervik_raster_ext_4326 <- function(raster) {
  crs <- terra::crs(raster)
  box <- if (nzchar(crs)) .or_else(.tervik_extent_lonlat(.tervik_raster_extent(raster), sf::st_crs(crs)))
  if (is.null(box)) return(NULL)
  width <- box[3L] - box[1L]
  if (width <= 180) {
    box <- box - c(360, 0, 360, 0) * floor((box[1L] + 180) / 360)
    return(.tervik_box_overlap(box, c(-180, -90, 360, 90)))
  }
  # Longitudes from 0 to 360: what passes 180 belongs at the other end of the map, unless it is a mere sliver.
  if (max(box[3L] - 180, -180 - box[1L]) > width / terra::ncol(raster)) box[c(1L, 3L)] <- c(-180, 180)
  .tervik_box_overlap(box, .TERVIK_WORLD)
}

.tervik_raster_ext_3857 <- function(raster) {
  box <- .tervik_raster_ext_4326(raster)
  if (is.null(box)) return(NULL)
  turns <- box / 180
  turns[c(2L, 4L)] <- asinh(tan(box[c(2L, 4L)] * pi / 180)) / pi
  bounds <- pmin(pmax(turns, -1), c(1, 1, 2, 1)) * .WEB_MERCATOR_ORIGIN
  if (all(bounds[1:2] < bounds[3:4])) bounds
}
