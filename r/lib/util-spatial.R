# Geometry helpers shared by the spatial routes, the raster layers and the project database.

.TERVIK_STRAIGHT_TYPES <- c("POINT", "MULTIPOINT", "LINESTRING", "MULTILINESTRING", "POLYGON", "MULTIPOLYGON")

# Some versions of GDAL leave curves with Z or M as they are, unless the format they write has no curves.
.TERVIK_STRAIGHTENING_TARGETS <- list(
  gpkg = list(extension = ".gpkg", options = c("-f", "GPKG", "-nlt", "CONVERT_TO_LINEAR")),
  spatialite = list(
    extension = ".sqlite", options = c("-f", "SQLite", "-dsco", "SPATIALITE=YES", "-dsco", "INIT_WITH_EPSG=NO")
  )
)

# The geometries of an sf object, an sfc, one sfg or a geos vector, as an sfc.
.tervik_as_sfc <- function(x) {
  if (inherits(x, "sfg")) return(sf::st_sfc(x))
  if (inherits(x, c("sf", "sfc"))) return(sf::st_geometry(x))
  if (!inherits(x, "geos_geometry")) stop("Not a spatial object: ", class(x)[1L], call. = FALSE)
  wkb <- unclass(geos::geos_write_wkb(x, flavor = "iso"))
  attributes(wkb) <- NULL
  wkb[lengths(wkb) == 0L] <- list(sf::st_as_binary(sf::st_geometrycollection()))
  .tervik_wkb_to_sfc(wkb, sf::st_crs(wk::wk_crs(x) %||% NA))
}

.tervik_wkb_to_sfc <- function(wkb, crs = sf::NA_crs_) {
  if (length(wkb) == 0L) return(sf::st_sfc(crs = crs))
  read <- function(bytes, ...) sf::st_as_sfc(structure(bytes, class = "WKB"), ...)
  # sf reads a mixture of flat and three-dimensional geometries only one by one.
  .or_else(read(wkb, crs = crs), .tervik_rebuild_sfc(lapply(wkb, function(bytes) read(list(bytes))[[1L]]), crs))
}

# An sfc from a plain list of geometries, so that its class, extent and empty count are computed afresh.
.tervik_rebuild_sfc <- function(geometries, crs) {
  attributes(geometries) <- NULL
  # Mixed dimensions pass only through c().
  .or_else(sf::st_sfc(geometries, crs = crs), sf::st_set_crs(do.call(base::c, lapply(geometries, sf::st_sfc)), crs))
}

# "XY", "XYZ", "XYM" or "XYZM" for each geometry. They can differ: a file's missing geometries are read as "XY".
# sf hands a whole column to GEOS and GDAL in the dimensions of its first geometry, which garbles the others.
.tervik_dimensions <- function(geometry) {
  # A text that the user has named `class` would be taken for the name of a function.
  vapply(unclass(geometry), base::class, character(3L), USE.NAMES = FALSE)[1L, ]
}

# Without Z, and without M, which GEOS refuses.
.tervik_flatten <- function(geometry) {
  if (all(.tervik_dimensions(geometry) == "XY")) geometry else sf::st_zm(geometry)
}

.tervik_geometry_types <- function(geometry) {
  uniform <- sub("^sfc_", "", class(geometry)[1L])
  if (inherits(geometry, "sfc") && uniform != "GEOMETRY") return(rep(uniform, length(geometry)))
  vapply(geometry, function(g) class(g)[2L], "", USE.NAMES = FALSE)
}

# Which geometries neither GeoJSON, GEOS nor DuckDB can hold as they are.
.tervik_is_curved <- function(geometry) {
  types <- .tervik_geometry_types(geometry)
  curved <- !types %in% .TERVIK_STRAIGHT_TYPES
  collections <- which(types == "GEOMETRYCOLLECTION")
  curved[collections] <- vapply(unclass(geometry)[collections], function(g) any(.tervik_is_curved(g)), NA)
  curved
}

# The sfc with straight segments in place of its curves; other geometries stay untouched.
.tervik_straighten <- function(geometry) {
  curved <- which(.tervik_is_curved(geometry))
  if (length(curved) == 0L) return(geometry)
  geometries <- unclass(geometry)
  geometries[curved] <- .tervik_straighten_list(geometries[curved])
  .tervik_rebuild_sfc(geometries, sf::st_crs(geometry))
}

# GDAL leaves the curves inside a collection as they are, so collections go member by member.
.tervik_straighten_list <- function(geometries) {
  nested <- .tervik_geometry_types(geometries) == "GEOMETRYCOLLECTION"
  geometries[nested] <- lapply(geometries[nested], function(collection) {
    sf::st_geometrycollection(.tervik_straighten_list(unclass(collection)))
  })
  for (target in .TERVIK_STRAIGHTENING_TARGETS) {
    curved <- .tervik_is_curved(geometries)
    if (any(curved)) geometries[curved] <- .tervik_gdal_straighten(geometries[curved], target)
  }
  if (any(.tervik_is_curved(geometries))) stop("GDAL could not straighten the curves", call. = FALSE)
  geometries
}

# st_cast cannot straighten a CURVEPOLYGON; GDAL can, but only from file to file.
.tervik_gdal_straighten <- function(geometries, target) {
  files <- tempfile("tervik-curves-", fileext = c(".csv", target$extension))
  on.exit(unlink(files))
  wkt <- vapply(geometries, .tervik_wkt, "", USE.NAMES = FALSE)
  writeLines(c("position,WKT", sprintf("%d,\"%s\"", seq_along(wkt), wkt)), files[1L])
  options <- c(target$options, "-select", "position", "-lco", "SPATIAL_INDEX=NO")
  suppressWarnings(sf::gdal_utils("vectortranslate", files[1L], files[2L], options))
  straight <- sf::st_geometry(sf::st_read(files[2L], quiet = TRUE, promote_to_multi = FALSE))
  if (length(straight) != length(geometries)) stop("GDAL could not straighten the curves", call. = FALSE)
  lapply(straight, .tervik_faces_to_polygons)
}

.tervik_faces_to_polygons <- function(g) {
  plain <- c(TRIANGLE = "POLYGON", TIN = "MULTIPOLYGON", POLYHEDRALSURFACE = "MULTIPOLYGON")[class(g)[2L]]
  if (!is.na(plain)) class(g)[2L] <- plain
  g
}

# WKT that reads back to the very same numbers; sf's default is seven digits.
.tervik_wkt <- function(geometry) {
  old <- options(OutDec = ".")
  on.exit(options(old))
  sf::st_as_text(geometry, digits = 17L)
}

.tervik_can_be_degrees <- function(box) {
  !any(abs(as.numeric(box)) > c(360, 90, 360, 90), na.rm = TRUE)
}

# Coordinates without a CRS pass for degrees as long as they can be degrees.
.tervik_check_mappable <- function(crs, box) {
  if (!is.na(crs) || .tervik_can_be_degrees(box)) return(invisible())
  stop(
    "The layer has no CRS and its coordinates are not longitude and latitude; ",
    "assign one with sf::st_set_crs() before mapping it",
    call. = FALSE
  )
}

# Where PROJ may download datum grids but has no network, every transformed point comes back empty.
.tervik_offline <- function(expr) {
  if (.tervik_may_download()) {
    sf::sf_proj_network(FALSE)
    on.exit(sf::sf_proj_network(TRUE))
  }
  expr
}

# In a plain R, which lacks our hooks, loading terra lets PROJ do so, but not GDAL. sf warns of that, and could only give it
# back to both: so neither may.
.tervik_may_download <- function() {
  tryCatch(sf::sf_proj_network(), warning = function(w) {
    sf::sf_proj_network(FALSE)
    FALSE
  })
}

.tervik_transform <- function(geometry, crs) {
  force(geometry)
  .tervik_offline(sf::st_transform(geometry, crs))
}

.tervik_to_lonlat <- function(geometry) {
  lonlat <- sf::st_crs(4326L)
  crs <- sf::st_crs(geometry)
  .tervik_check_mappable(crs, sf::st_bbox(geometry))
  if (is.na(crs)) return(sf::st_set_crs(geometry, lonlat))
  # Such a CRS comes back from a GeoPackage that was written without one.
  if (startsWith(crs$wkt, "ENGCRS")) {
    stop("The layer's CRS has no place on earth; assign another with sf::st_set_crs() before mapping it", call. = FALSE)
  }
  # sf would round to the column's precision first.
  if (crs == lonlat) geometry else .tervik_transform(`attr<-`(geometry, "precision", 0), lonlat)
}

# Flat geometries with two half arcs for each full circle. An arc that ends where it starts only names its diameter, and
# in another CRS that no longer tells the circle.
.tervik_halve_circles <- function(geometry) {
  halve <- function(part) {
    if (is.list(part)) return(`attributes<-`(lapply(unclass(part), halve), attributes(part)))
    if (!inherits(part, "CIRCULARSTRING")) return(part)
    points <- .tervik_vertices(part)
    middles <- which(seq_along(points) %% 2 == 0)
    opposite <- middles[which(points[middles - 1L] == points[middles + 1L])]
    if (length(opposite) == 0L) return(part)
    radius <- (points[opposite] - points[opposite - 1L]) / 2
    points <- as.list(points)
    points[opposite] <- Map(function(point, r) point + c(-r + 1i * r, 0, -r - 1i * r), points[opposite], radius)
    structure(cbind(Re(unlist(points)), Im(unlist(points))), class = class(part))
  }
  .tervik_rebuild_sfc(lapply(unclass(geometry), halve), sf::st_crs(geometry))
}

# Two-dimensional WKT in EPSG:4326 with all digits, curves kept.
.tervik_lonlat_wkt <- function(x) {
  .tervik_wkt(.tervik_for_map(.tervik_halve_circles(.tervik_flatten(.tervik_as_sfc(x)))))
}

# "EPSG:4326" where the CRS has an authority's code, else its PROJ text; NA when it has neither.
.tervik_short_crs <- function(x) {
  if (inherits(x, "SpatRaster")) {
    if (!nzchar(terra::crs(x))) return(NA_character_)
    described <- terra::crs(x, describe = TRUE)
    id <- c(described$authority, described$code)
    text <- if (length(id) == 2L && !anyNA(id)) paste(id, collapse = ":") else terra::crs(x, proj = TRUE)
  } else {
    crs <- sf::st_crs(x)
    text <- if (is.na(crs$epsg)) crs$proj4string else paste0("EPSG:", crs$epsg)
  }
  if (.is_text(text)) text else NA_character_
}
