# The one reprojection of a raster layer, into the EPSG:3857 file that all its tiles are cut from.

.tervik_plain_decimal <- function(numbers) {
  sprintf("%.10f", numbers)
}

.tervik_gdal_co <- function(...) {
  as.vector(rbind("-co", c(...)))
}

# The file that holds exactly what the object shows, or NULL. GDAL would warp scaled values unscaled.
.tervik_raster_own_file <- function(raster) {
  file <- unique(.tervik_raster_files(raster))
  if (length(file) != 1L || !file.exists(file) || any(terra::inMemory(raster)) || .tervik_raster_is_scaled(raster)) {
    return(NULL)
  }
  fresh <- .or_else(.tervik_raster_layout(suppressWarnings(terra::rast(file))))
  if (identical(fresh, .tervik_raster_layout(raster))) file
}

.tervik_raster_fits_single <- function(raster) {
  if (.tervik_raster_is_scaled(raster)) return(FALSE)
  if (all(.tervik_raster_dtypes(raster) %in% c("INT1U", "INT1S", "INT2U", "INT2S", "FLT4S"))) return(TRUE)
  all(terra::inMemory(raster), terra::is.int(raster), terra::hasMinMax(raster)) &&
    isTRUE(max(abs(terra::minmax(raster))) <= 2^24)
}

# Always floating point: terra would give a byte image the NoData value 255, and its white pixels would vanish.
.tervik_raster_write_copy <- function(raster, path, single) {
  terra::writeRaster(
    .tervik_raster_plain(raster), path,
    datatype = if (single) "FLT4S" else "FLT8S", progress = 0L,
    gdal = c("TILED=YES", "COMPRESS=LZW", "BIGTIFF=IF_SAFER")
  )
}

# GeoTIFF marks the fourth band of any byte image as alpha, near-infrared included. So the last band is a mask only by
# its name, or when it is all clear and opaque.
.tervik_raster_alpha_option <- function(raster, sample) {
  last <- ncol(sample)
  if (last > 1L && identical(names(raster)[last], "alpha")) return("-srcalpha")
  if (!all(sample[, last] %in% c(0, 255, NA))) "-nosrcalpha"
}

# Warps the raster to `destination`. Tells whether missing cells are NaN there, as the tiles must then ask for too.
.tervik_raster_warp_3857 <- function(raster, destination, bounds, categorical, sample) {
  if (is.null(bounds)) stop("Could not project the raster extent to EPSG:3857", call. = FALSE)
  single <- .tervik_raster_fits_single(raster)
  source <- .tervik_raster_own_file(raster)
  has_gaps <- is.null(source) || length(.tervik_file_nodata(source)) > 0L
  if (is.null(source)) {
    source <- .tervik_raster_tempfile("copy-")
    on.exit(.tervik_raster_unlink(source))
    .tervik_raster_write_copy(raster, source, single)
  }
  options <- c(
    "-s_srs", terra::crs(raster), "-t_srs", "EPSG:3857", "-te", .tervik_plain_decimal(bounds),
    "-r", if (categorical) "near" else "bilinear", "-dstalpha", "-wo", "NUM_THREADS=ALL_CPUS", "-multi",
    .tervik_raster_alpha_option(raster, sample),
    # One alpha band cannot say that a cell is missing in some bands only, and overviews would average the gaps in as 0.
    if (has_gaps) c("-ot", if (single) "Float32" else "Float64", "-dstnodata", "nan")
  )
  packing <- c("COMPRESS=DEFLATE", "NUM_THREADS=ALL_CPUS", "BIGTIFF=IF_SAFER")
  overviews <- paste0("OVERVIEW_RESAMPLING=", if (categorical) "NEAREST" else "AVERAGE")
  cog <- c("-of", "COG", .tervik_gdal_co(packing, "BLOCKSIZE=256", overviews))
  tiff <- c("-of", "GTiff", .tervik_gdal_co(packing, "TILED=YES", "BLOCKXSIZE=256", "BLOCKYSIZE=256", "PREDICTOR=2"))
  for (format in list(cog, tiff)) if (.tervik_try_warp(source, destination, c(options, format))) return(has_gaps)
  stop("gdalwarp failed to produce the reprojected raster", call. = FALSE)
}

.tervik_try_warp <- function(source, destination, options) {
  .tervik_raster_unlink(destination)
  warp <- function() suppressWarnings(sf::gdal_utils("warp", source, destination, options, quiet = TRUE))
  done <- .or_else(.tervik_offline(warp()) && file.exists(destination), FALSE)
  if (!done) .tervik_raster_unlink(destination)
  done
}
