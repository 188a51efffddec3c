# The one reprojection of a raster layer, into the EPSG:3857 file that all but its closest tiles are cut from.

# EPSG:3857 with its seam at Greenwich: x goes on growing across the date line.
.TERVIK_PACIFIC_MERCATOR <- "+proj=webmerc +datum=WGS84 +lon_0=180 +x_0=20037508.342789244 +units=m"

.tervik_plain_decimal <- function(numbers) {
  sprintf("%.10f", numbers)
}

.tervik_gdal_co <- function(...) {
  as.vector(rbind("-co", c(...)))
}

# Of such files terra shows other variables, bands in another order or cells in other places than GDAL does.
.TERVIK_MULTIDIMENSIONAL_FORMATS <- c("netCDF", "GRIB", "HDF4", "HDF5", "Zarr")
# Of these GDAL reads all that stands before a window, so that each close tile would take as long as the whole file.
.TERVIK_SEQUENTIAL_FORMATS <- c("AAIGrid", "PNG")

.tervik_file_format <- function(file) {
  sub("^Driver: ([^/]*)/.*", "\\1", terra::describe(file)[1L])
}

# The file that holds exactly what the object shows, or NULL. GDAL would warp scaled values unscaled.
.tervik_raster_own_file <- function(raster) {
  file <- unique(.tervik_raster_files(raster))
  if (length(file) != 1L || !file.exists(file) || any(terra::inMemory(raster)) || .tervik_raster_is_scaled(raster)) {
    return(NULL)
  }
  if (.tervik_file_format(file) %in% .TERVIK_MULTIDIMENSIONAL_FORMATS) return(NULL)
  fresh <- .or_else(.tervik_raster_layout(suppressWarnings(terra::rast(file))))
  if (identical(fresh, .tervik_raster_layout(raster))) file
}

.tervik_raster_fits_single <- function(raster) {
  if (.tervik_raster_is_scaled(raster)) return(FALSE)
  if (all(.tervik_raster_dtypes(raster) %in% c("INT1U", "INT1S", "INT2U", "INT2S", "FLT4S"))) return(TRUE)
  all(terra::inMemory(raster), terra::is.int(raster), terra::hasMinMax(raster)) &&
    isTRUE(max(abs(terra::minmax(raster))) <= 2^24)
}

.TERVIK_COPY_LAYOUT <- c("TILED=YES", "COMPRESS=LZW", "BIGTIFF=IF_SAFER")

# Always floating point: terra would give a byte image the NoData value 255, and its white pixels would vanish.
.tervik_raster_write_copy <- function(raster, path, single) {
  terra::writeRaster(
    .tervik_raster_plain(raster), path,
    datatype = if (single) "FLT4S" else "FLT8S", progress = 0L, gdal = .TERVIK_COPY_LAYOUT
  )
}

# GeoTIFF marks the fourth band of any byte image as alpha, near-infrared included. So the last band is a mask only by
# its name, or when it is all clear and opaque.
.tervik_raster_alpha_option <- function(raster, sample) {
  last <- ncol(sample)
  if (last > 1L && identical(names(raster)[last], "alpha")) return("-srcalpha")
  if (!all(sample[, last] %in% c(0, 255, NA))) "-nosrcalpha"
}

# What GDAL warps the raster from: the `file`, which is written to `copy` unless the raster has its own that is quick to
# read; the `options` to read it with; and whether missing cells become NaN, as tiles must then ask for too.
.tervik_raster_source <- function(raster, copy, sample) {
  single <- .tervik_raster_fits_single(raster)
  file <- .tervik_raster_own_file(raster)
  alpha <- .tervik_raster_alpha_option(raster, sample)
  # GDAL would blend a half-clear cell with the NaN beneath it, and lose it.
  has_gaps <- !identical(alpha, "-srcalpha") && (is.null(file) || length(.tervik_file_nodata(file)) > 0L)
  if (is.null(file)) {
    .tervik_raster_write_copy(raster, copy, single)
    file <- copy
  } else if (.tervik_file_format(file) %in% .TERVIK_SEQUENTIAL_FORMATS) {
    layout <- c("-of", "GTiff", .tervik_gdal_co(.TERVIK_COPY_LAYOUT))
    if (.tervik_try_gdal("translate", file, copy, layout)) file <- copy
  }
  options <- c(
    "-s_srs", terra::crs(raster), "-dstalpha", alpha,
    # One alpha band cannot say that a cell is missing in some bands only, and overviews would average the gaps in as 0.
    if (has_gaps) c("-ot", if (single) "Float32" else "Float64", "-dstnodata", "nan")
  )
  list(file = file, options = options, has_gaps = has_gaps)
}

# By the nearest cell: any other way would invent values. In one thread, which takes no longer: GDAL warns of cells beyond
# a pole, among others, and a warning from another thread hangs or crashes R.
.tervik_raster_warp_3857 <- function(source, destination, bounds, categorical) {
  options <- c(
    source$options, "-t_srs", if (bounds[3L] > .WEB_MERCATOR_ORIGIN) .TERVIK_PACIFIC_MERCATOR else "EPSG:3857",
    "-te", .tervik_plain_decimal(bounds), "-r", "near"
  )
  packing <- c("COMPRESS=DEFLATE", "NUM_THREADS=ALL_CPUS", "BIGTIFF=IF_SAFER")
  overviews <- paste0("OVERVIEW_RESAMPLING=", if (categorical) "NEAREST" else "AVERAGE")
  cog <- c("-of", "COG", .tervik_gdal_co(packing, "BLOCKSIZE=256", overviews))
  tiff <- c("-of", "GTiff", .tervik_gdal_co(packing, "TILED=YES", "BLOCKXSIZE=256", "BLOCKYSIZE=256", "PREDICTOR=2"))
  for (format in list(cog, tiff)) {
    if (.tervik_try_gdal("warp", source$file, destination, c(options, format))) return(invisible())
  }
  stop("gdalwarp failed to produce the reprojected raster", call. = FALSE)
}

.tervik_try_gdal <- function(utility, source, destination, options) {
  .tervik_raster_unlink(destination)
  write <- function() suppressWarnings(sf::gdal_utils(utility, source, destination, options, quiet = TRUE))
  done <- .or_else(.tervik_offline(write()) && file.exists(destination), FALSE)
  if (!done) .tervik_raster_unlink(destination)
  done
}
