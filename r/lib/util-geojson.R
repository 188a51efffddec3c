# GeoJSON text with exact coordinates, written in memory a whole level of nesting at a time.

# `lists`: how many levels of lists stand above a geometry's coordinate matrices.
.TERVIK_GEOJSON_TYPES <- list(
  MULTIPOINT = list(name = "MultiPoint", lists = 0L),
  LINESTRING = list(name = "LineString", lists = 0L),
  MULTILINESTRING = list(name = "MultiLineString", lists = 1L),
  POLYGON = list(name = "Polygon", lists = 1L),
  MULTIPOLYGON = list(name = "MultiPolygon", lists = 2L)
)

# A FeatureCollection in EPSG:4326, one feature per row in row order, of an sf object, sfc, sfg or geos vector.
.tervik_geojson <- function(x, columns = if (is.data.frame(x)) as.list(x)) {
  flat <- .tervik_flatten(.tervik_straighten(.tervik_as_sfc(x)))
  geometry <- .tervik_for_map(flat)
  features <- sprintf(
    '{"type":"Feature","properties":%s,"geometry":%s}',
    .tervik_geojson_properties(columns, length(geometry)),
    .tervik_geojson_with_drawn(.tervik_geojson_geometries(geometry), geometry, flat)
  )
  paste0('{"type":"FeatureCollection","features":[', paste(features, collapse = ","), "]}")
}

# The member "drawn" is what the map shows in place of a geometry.
.tervik_geojson_with_drawn <- function(texts, geometry, stored) {
  for (i in .off_flat_map(geometry, stored)) {
    # sf warns of longitudes past 180.
    drawn <- .or_else(suppressWarnings(.tervik_geojson_geometries(.on_flat_map(geometry[i], stored[i]))), "null")
    if (drawn != "null") texts[i] <- sub("}$", paste0(',"drawn":', drawn, "}"), texts[i])
  }
  texts
}

.tervik_geojson_properties <- function(columns, n) {
  columns <- Filter(function(column) !inherits(column, c("sfc", "geos_geometry")), columns)
  if (length(columns) == 0L || n == 0L) return(rep("{}", n))
  table <- structure(lapply(columns, .tervik_geojson_column), class = "data.frame", row.names = c(NA, -n))
  as.character(jsonlite::toJSON(table, digits = NA, na = "null", rownames = FALSE, collapse = FALSE))
}

# A column as plain numbers, logicals or texts.
.tervik_geojson_column <- function(column) {
  # `scale` gives a matrix of one column, which holds numbers as any other does.
  if (is.data.frame(column) || NCOL(column) != 1L) column <- lapply(seq_len(nrow(column)), function(i) column[i, ])
  if (inherits(column, "POSIXlt")) column <- as.POSIXct(column)
  if (is.list(column)) return(vapply(column, function(cell) toString(format(cell, trim = TRUE)), "", USE.NAMES = FALSE))
  if (inherits(column, c("units", "difftime", "integer64"))) return(as.numeric(column))
  if (is.numeric(column) || is.logical(column)) as.vector(unclass(column)) else as.character(column)
}

# One text per geometry; "null" for an empty one and for one with a coordinate that is no number.
.tervik_geojson_geometries <- function(geometry) {
  types <- .tervik_geometry_types(geometry)
  geometries <- unclass(geometry)
  texts <- character(length(types))
  for (type in unique(types)) {
    texts[types == type] <- .tervik_geojson_of_type(geometries[types == type], type)
  }
  texts
}

.tervik_geojson_of_type <- function(geometries, type) {
  if (type == "GEOMETRYCOLLECTION") return(vapply(geometries, .tervik_geojson_collection, ""))
  if (type == "POINT") return(.tervik_geojson_points(geometries))
  format <- .TERVIK_GEOJSON_TYPES[[type]]
  coordinates <- .tervik_geojson_nested(geometries, format$lists)
  texts <- paste0('{"type":"', format$name, '","coordinates":', coordinates, "}")
  texts[!grepl("[0-9]", coordinates, perl = TRUE) | grepl("?", coordinates, fixed = TRUE)] <- "null"
  texts
}

# In one step, since a layer may have very many.
.tervik_geojson_points <- function(points) {
  xy <- matrix(unlist(points, use.names = FALSE), ncol = length(points))
  texts <- sprintf('{"type":"Point","coordinates":[%.17g,%.17g]}', xy[1L, ], xy[2L, ])
  replace(texts, !is.finite(xy[1L, ]) | !is.finite(xy[2L, ]), "null")
}

.tervik_geojson_collection <- function(collection) {
  members <- .tervik_geojson_geometries(collection)
  members <- members[members != "null"]
  if (length(members) == 0L) return("null")
  paste0('{"type":"GeometryCollection","geometries":[', paste(members, collapse = ","), "]}")
}

.tervik_geojson_nested <- function(items, lists) {
  if (length(items) == 0L) return(character())
  items <- lapply(items, unclass)
  if (lists > 0L) {
    inner <- .tervik_geojson_nested(unlist(items, recursive = FALSE, use.names = FALSE), lists - 1L)
    return(.tervik_json_arrays(inner, lengths(items)))
  }
  rows <- vapply(items, nrow, 0L)
  values <- as.numeric(unlist(items, use.names = FALSE))
  # Each matrix lies column after column in `values`.
  x <- sequence(rows, from = cumsum(c(1L, lengths(items)))[seq_along(rows)])
  .tervik_json_arrays(.tervik_geojson_positions(values[x], values[x + rep(rows, rows)]), rows)
}

# "?" stands for a position that JSON cannot hold.
.tervik_geojson_positions <- function(x, y) {
  positions <- sprintf("[%.17g,%.17g]", x, y)
  positions[!is.finite(x) | !is.finite(y)] <- "?"
  positions
}

# JSON arrays of consecutive texts, `counts` of them in each.
.tervik_json_arrays <- function(texts, counts) {
  if (length(counts) == 1L) {
    texts <- paste(texts, collapse = ",")
  } else if (!all(counts == 1L)) {
    ids <- seq_along(counts)
    groups <- split(texts, structure(rep(ids, counts), levels = as.character(ids), class = "factor"))
    texts <- vapply(groups, paste, "", collapse = ",", USE.NAMES = FALSE)
  }
  paste0("[", texts, "]")
}
