# Where the toolbox's raster tools need more than terra gives.

# For generated code: `x`, a layer or a SpatRaster, as terra wants it beside `raster`. Given two systems, terra answers
# with NA or not at all. A raster is not warped in passing: that takes a method and a grid, which are the user's to
# choose. `if_far` gets the notice that none of the layer is near the raster.
tervik_match_crs <- function(x, raster, if_far = message) {
  is_raster <- inherits(x, "SpatRaster")
  own <- if (is_raster) x else terra::vect(x)
  systems <- c(terra::crs(own), terra::crs(raster))
  if (!all(nzchar(systems))) return(own)
  grids <- lapply(systems, function(crs) terra::rast(nrows = 1, ncols = 1, crs = crs))
  if (terra::compareGeom(grids[[1L]], grids[[2L]], ext = FALSE, stopOnError = FALSE)) return(own)
  if (is_raster) stop("The second raster has another CRS; reproject it first", call. = FALSE)
  terra::vect(.beside_raster(x, raster, if_far))
}

# All features of a layer in the CRS of `raster`, those far from it without a shape.
.beside_raster <- function(x, raster, if_far) {
  geometry <- .tervik_flatten(sf::st_geometry(x))
  extent <- .tervik_raster_extent(raster)
  crs <- sf::st_crs(terra::crs(raster))
  near <- .near(geometry, crs, extent, .tervik_extent_lonlat(extent, crs) %||% .TERVIK_WORLD)
  rows <- near$rows[!sf::st_is_empty(near$geometry)]
  if (length(rows) == 0L) if_far("None of the features comes near the raster.")
  kind <- max(0, sf::st_dimension(geometry), na.rm = TRUE)
  placed <- rep(list(list(sf::st_point(), sf::st_linestring(), sf::st_polygon())[[kind + 1]]), length(geometry))
  placed[rows] <- unclass(near$geometry)[!sf::st_is_empty(near$geometry)]
  .with_geometry(x, sf::st_sfc(placed, crs = crs))
}

# Before this version, a missing cell of the first raster wins a merge.
.has_old_terra <- function() utils::packageVersion("terra") < "1.7.18"

# Old terra ignores the statistic for lines and polygons: the last one wins a cell that several share.
.check_statistic <- function(fun, shapes, grid) {
  if (!.has_old_terra() || suppressMessages(terra::is.points(shapes))) return(invisible())
  if (fun == "sd") stop("terra gives no standard deviation of lines or polygons.", call. = FALSE)
  if (!isTRUE(max(terra::minmax(terra::rasterize(shapes, grid, sum = TRUE))) > 1)) return(invisible())
  # The parts of one line are counted apart, but win over none.
  rows <- seq_len(nrow(shapes))
  burn <- function(rows) terra::rasterize(shapes[rows], grid, field = rows)
  if (isTRUE(terra::global(burn(rows) != burn(rev(rows)), "max", na.rm = TRUE)[[1L]] > 0)) {
    stop("Some features share a cell. Their ", fun, " needs terra 1.7-18 or newer.", call. = FALSE)
  }
}

# terra makes numbers of the missing cells of this type when it computes new ones between them.
.tervik_raster_has_uint32 <- function(raster) {
  "INT4U" %in% terra::datatype(raster)
}

# For generated code: terra::project, with PROJ's datum grids where they can be downloaded. Whole numbers may be classes,
# and the blend of two would be a third one, so by default bands of them are taken from the nearest cell.
tervik_project_raster <- function(x, crs, method = ifelse(.tervik_raster_whole_bands(x), "near", "bilinear")) {
  bands <- split(seq_len(terra::nlyr(x)), method)
  storage <- if (.tervik_raster_has_uint32(x)) list(datatype = "FLT8S")
  project <- function() {
    if (length(bands) == 1L) return(terra::project(x, crs, method = names(bands), wopt = storage))
    parts <- lapply(names(bands), function(method) {
      terra::project(x[[bands[[method]]]], crs, method = method, wopt = storage)
    })
    do.call(c, parts)[[order(unlist(bands))]]
  }
  is_placed <- nzchar(terra::crs(x))
  if (!is_placed || .has_grids(sf::st_crs(terra::crs(x)), sf::st_crs(crs))) project() else .tervik_offline(project())
}

# The type of the cells doesn't tell: many files keep classes as decimals.
.tervik_raster_whole_bands <- function(raster) {
  sample <- .tervik_raster_sample_values(raster)
  vapply(seq_len(ncol(sample)), function(band) all(.tervik_finite(sample[, band]) %% 1 == 0), NA)
}
