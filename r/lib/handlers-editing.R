# What the geometry editor has to know of a geometry column before it writes R code that changes it.

handle_spatial_column <- function(body) {
  path <- .required(body, "accessPath")
  object <- .resolve_access_path(path, body$envName)
  geometry <- .editable_geometry(object, path, body$column)
  columns <- if (is.data.frame(object)) as.list(object) else list()
  .success_response(
    isTable = is.data.frame(object),
    classes = as.list(class(object)),
    columns = .mapply(function(name, x) list(name = name, type = class(x)[[1L]]), list(names(columns), columns), NULL),
    sfColumn = attr(object, "sf_column"),
    totalRows = length(geometry),
    type = class(geometry)[[1L]],
    hasZM = .has_z_or_m(geometry),
    rowWkts = lapply(as.integer(unlist(body$rows)) + 1L, .row_wkt, geometry = geometry)
  )
}

.editable_geometry <- function(object, path, column) {
  geometry <- if (is.data.frame(object)) .subset2(object, column %||% "") else object
  if (inherits(geometry, c("sfc", "geos_geometry"))) return(geometry)
  stop(path, " is neither a vector of geometries nor a table with the geometry column '", column, "'", call. = FALSE)
}

.has_z_or_m <- function(geometry) {
  if (inherits(geometry, "geos_geometry")) return(any(geos::geos_has_z(geometry), na.rm = TRUE))
  any(vapply(unclass(geometry), inherits, NA, c("XYZ", "XYM", "XYZM")))
}

# The row's geometry in its own CRS, "" for an empty one, NULL past the end.
.row_wkt <- function(row, geometry) {
  if (row > length(geometry)) return(NULL)
  g <- if (inherits(geometry, "sfc")) geometry[[row]] else .tervik_as_sfc(geometry[row])[[1L]]
  # st_is_empty fails on curves.
  if (all(is.na(unlist(g)))) "" else .tervik_wkt(g)
}
