# What the geometry editor has to know of a geometry column before it writes R code that changes it.

handle_spatial_column <- function(body) {
  path <- .required(body, "accessPath")
  object <- .resolve_access_path(path, body$envName)
  geometry <- .editable_geometry(object, path, body$column)
  columns <- if (is.data.frame(object)) as.list(object) else list()
  .success_response(
    isTable = is.data.frame(object),
    classes = as.list(class(object)),
    columns = .mapply(
      function(name, x) list(name = name, type = class(x)[[1L]], storage = .column_storage(x)),
      list(names(columns), columns), NULL
    ),
    sfColumn = attr(object, "sf_column"),
    totalRows = length(geometry),
    type = class(geometry)[[1L]],
    storage = .column_storage(geometry),
    hasZM = .edits_lose_zm(geometry),
    projected = .or_else(.tervik_is_projected(sf::st_crs(wk::wk_crs(geometry) %||% NA)), FALSE)
  )
}

.editable_geometry <- function(object, path, column) {
  geometry <- if (is.data.frame(object)) .subset2(object, column %||% "") else object
  if (inherits(geometry, c("sfc", "geos_geometry"))) return(geometry)
  stop(path, " is neither a vector of geometries nor a table with the geometry column '", column, "'", call. = FALSE)
}

# Heights that are all 0, as KML files have them, are given back to an edited shape.
.edits_lose_zm <- function(geometry) {
  if (inherits(geometry, "geos_geometry") && !any(geos::geos_has_z(geometry), na.rm = TRUE)) return(FALSE)
  geometry <- .tervik_as_sfc(geometry)
  dimensions <- .tervik_dimensions(geometry)
  # An empty point consists of NAs.
  heights_of <- function(xyz) if (!is.na(xyz[1L])) xyz[-seq_len(length(xyz) / 3 * 2)]
  heights <- rapply(list(unclass(geometry)[dimensions == "XYZ"]), heights_of, how = "unlist")
  any(grepl("M", dimensions)) || any(is.na(heights) | heights != 0)
}

# The WKT of the edits, which come in EPSG:4326, as the column is to store it. So the code of a Save needs none of ours.
handle_spatial_place <- function(body) {
  path <- .required(body, "accessPath")
  stored <- .tervik_as_sfc(.editable_geometry(.resolve_access_path(path, body$envName), path, body$column))
  rows <- vapply(body$edits, function(edit) edit$row + 1, 0)
  wkt <- vapply(body$edits, .required, "", "wkt")
  if (.tervik_needs_transform(sf::st_crs(stored))) {
    wkt <- vapply(.tervik_place_edits(.tervik_parse_edits(wkt), .tervik_flatten(stored), rows), .tervik_wkt, "")
  }
  raised <- .is_raised(stored, rows)
  wkt[raised] <- vapply(sf::st_zm(.tervik_parse_edits(wkt[raised]), drop = FALSE, what = "Z"), .tervik_wkt, "")
  .success_response(edits = unname(Map(function(edit, text) list(row = edit$row, wkt = text), body$edits, wkt)))
}

# Which rows are to have heights: in other dimensions than its neighbours', a shape would garble them in a file.
.is_raised <- function(geometry, rows) {
  is_full <- function(g) any(is.finite(unlist(g)))
  geometry <- unclass(geometry)
  like <- ifelse(vapply(geometry[rows], is_full, NA), rows, Position(is_full, geometry, nomatch = rows[1L]))
  .tervik_dimensions(geometry[like]) == "XYZ"
}

# Tells for each row whether it is still the one that its mark was taken of, and if so gives it a fresh mark.
handle_spatial_rows <- function(body) {
  path <- .required(body, "accessPath")
  object <- .resolve_access_path(path, body$envName)
  geometry <- .editable_geometry(object, path, body$column)
  columns <- .comparable_columns(object)
  rows <- vapply(body$rows, function(asked) asked$row + 1, 0)
  counts <- lapply(columns, .count_equals, rows = rows)

  .success_response(rows = lapply(seq_along(rows), function(i) {
    row <- rows[[i]]
    mark <- body$rows[[i]]$mark
    state <- .row_state(row, if (!is.null(mark)) unserialize(jsonlite::base64_dec(mark)), geometry, columns)
    if (state == "same") {
      mark <- jsonlite::base64_enc(serialize(connection = NULL, list(
        shape = .shape_sums(geometry, row), total = length(geometry),
        cells = lapply(columns, `[[`, row), counts = lapply(counts, `[[`, i)
      )))
    }
    list(row = row - 1, state = state, mark = mark)
  }))
}

.comparable_columns <- function(object) {
  if (!is.data.frame(object)) return(list())
  plain <- Filter(function(x) is.atomic(x) && is.null(dim(x)), as.list(object))
  lapply(plain, function(x) if (is.factor(x)) as.character(x) else as.vector(unclass(x)))
}

# For each of `rows`, how many values are equal to its own.
.count_equals <- function(values, rows) {
  own <- values[rows]
  tabulate(match(values, own), length(own))[match(own, own)]
}

# Enough to tell one geometry from another; the same for all empty ones.
.shape_sums <- function(geometry, row) {
  g <- if (inherits(geometry, "sfc")) .subset2(geometry, row) else geos::geos_write_wkb(geometry[row])
  numbers <- as.numeric(unlist(unclass(g)))
  numbers <- numbers[!is.na(numbers)]
  c(length(numbers), sum(numbers), sum(numbers * seq_along(numbers)))
}

# Rows of equal geometry differ only in their values, which may also have been edited. An edited value is gone from
# its column; one that went along with its row is still there, beside the same geometry.
.row_state <- function(row, mark, geometry, columns) {
  if (row > length(geometry)) return("gone")
  if (is.null(mark)) return("same")
  shape <- .shape_sums(geometry, row)
  has_same_shape <- function(other) identical(.shape_sums(geometry, other), shape)
  for (name in intersect(names(mark$cells), names(columns))) {
    if (columns[[name]][[row]] %in% mark$cells[[name]]) next
    if (length(geometry) < mark$total) return("gone")
    holders <- which(columns[[name]] %in% mark$cells[[name]])
    if (length(holders) >= mark$counts[[name]] && !is.null(Find(has_same_shape, holders))) return("swapped")
  }
  if (identical(shape, mark$shape)) "same" else "reshaped"
}
