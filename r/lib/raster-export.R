# The toolbox's Export: a file that reads back as the raster it was made from.

# The formats that a file's ending stands for, in GDAL's words. Any other file is a GeoTIFF.
.TERVIK_RASTER_ENDINGS <- c(asc = "AAIGrid", grd = "RRASTER", img = "HFA", nc = "netCDF")

.tervik_raster_filetype <- function(filename) {
  known <- .TERVIK_RASTER_ENDINGS[tolower(tools::file_ext(filename))]
  if (is.na(known)) "GTiff" else unname(known)
}

# For generated code. Left alone, terra rounds to 32 bits, and takes the 255 of a byte image for its NoData value.
tervik_write_raster <- function(x, filename, filetype = .tervik_raster_filetype(filename)) {
  storage <- .tervik_raster_storage(x)
  # Beside a byte, netCDF always has a NoData value.
  if (filetype == "netCDF" && isTRUE(is.na(storage$NAflag))) storage <- list(datatype = "INT2U")
  x <- .tervik_storable_colours(x, storage$datatype)
  # terra writes a picture's bands as bytes, whatever type is asked for.
  if (storage$datatype != "INT1U" && terra::has.RGB(x)) x <- terra::`RGB<-`(x, value = NULL)
  # GDAL would make a picture of any three bands of bytes.
  plain <- if (!terra::has.RGB(x)) "PHOTOMETRIC=MINISBLACK"
  for_tiff <- c("COMPRESS=DEFLATE", "BIGTIFF=IF_SAFER", if (filetype == "GTiff") c("TILED=YES", plain))
  options <- if (filetype %in% .TERVIK_RASTER_ENDINGS) "" else for_tiff
  # Where only the file's end finds no room on the disk, terra warns and goes on.
  withCallingHandlers(
    do.call(
      terra::writeRaster,
      c(list(.tervik_readable_labels(x), filename, overwrite = TRUE, filetype = filetype, gdal = options), storage)
    ),
    warning = function(w) {
      if (.tervik_is_gdal_error(w) && grepl("writ", w$message, ignore.case = TRUE)) stop(w$message, call. = FALSE)
    }
  )
}

# The smallest type that holds every cell exactly, and a NoData value that no cell has.
.tervik_raster_storage <- function(x) {
  cells <- .tervik_raster_survey(x)
  fits <- function(low, high) cells$whole && cells$low >= low && cells$high <= high
  if (fits(0, 255)) {
    unused <- max(which(!cells$bytes) - 1, -1)
    if (!cells$gaps && unused < 255) unused <- NA
    if (!unused %in% -1) return(list(datatype = "INT1U", NAflag = unused))
  }
  type <- if (fits(0, 65534)) {
    "INT2U"
  } else if (fits(-32767, 32767)) {
    "INT2S"
  } else if (fits(-2147483647, 2147483647)) {
    "INT4S"
  } else if (cells$single) {
    "FLT4S"
  } else {
    "FLT8S"
  }
  list(datatype = type)
}

# What the cells have in common, read block by block.
.tervik_raster_survey <- function(x) {
  found <- list(whole = TRUE, single = TRUE, gaps = FALSE, low = Inf, high = -Inf, bytes = logical(256L))
  height <- max(1, 2^20 %/% (terra::ncol(x) * terra::nlyr(x)))
  terra::readStart(x)
  on.exit(terra::readStop(x))
  for (row in seq(1, terra::nrow(x), height)) {
    cells <- terra::readValues(x, row, min(height, terra::nrow(x) - row + 1))
    if (anyNA(cells)) {
      found$gaps <- TRUE
      cells <- cells[!is.na(cells)]
      if (length(cells) == 0L) next
    }
    found$low <- min(found$low, cells)
    found$high <- max(found$high, cells)
    found$whole <- found$whole && all(cells == trunc(cells))
    if (found$whole && found$low >= 0 && found$high <= 255) {
      found$bytes <- found$bytes | tabulate(cells + 1, 256L) > 0L
    } else if (found$single && !(found$whole && found$low >= -2^24 && found$high <= 2^24)) {
      found$single <- identical(readBin(writeBin(cells, raw(), 4L), "double", length(cells), 4L), cells)
    }
  }
  found
}

# A file doesn't say which of its categories names the cells, nor which column holds their codes. Readers take the first,
# and terra takes codes above 255 only from a column called "value", and then names the band after the labels.
.tervik_readable_labels <- function(x) {
  bands <- names(x)
  shown <- terra::activeCat(x, 0L)
  for (band in which(terra::is.factor(x))) {
    categories <- terra::cats(x, band)[[1L]]
    categories <- categories[union(c(1L, shown[band] + 1L), seq_along(categories))]
    names(categories)[1:2] <- c("value", bands[band])
    x <- terra::categories(x, band, categories)
  }
  x
}

# A GeoTIFF has one colour table, and none beside more than one other band. Above 255, terra would write coloured labels as
# bytes, and lose the cells.
.tervik_storable_colours <- function(x, datatype) {
  kept <- if (datatype == "INT1U" && terra::nlyr(x) <= 2L) 1L
  lost <- setdiff(which(terra::has.colors(x)), kept)
  if (length(lost) == 0L) return(x)
  for (band in lost) terra::coltab(x, layer = band) <- NULL
  warning(
    "The file can't hold the colours of ", paste(names(x)[lost], collapse = ", "),
    ": they need a file of one band with whole numbers from 0 to 255", call. = FALSE
  )
  x
}
