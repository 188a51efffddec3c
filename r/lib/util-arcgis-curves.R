# ArcGIS geometry as WKT, for the pages whose arcs GDAL would drop.

.arcgis_wkt <- function(geometry, type) {
  switch(type,
    esriGeometryPoint = {
      xy <- suppressWarnings(as.numeric(c(geometry[["x"]], geometry[["y"]])))
      .arcgis_tagged("POINT", if (length(xy) == 2L && !anyNA(xy)) .arcgis_vertices(rbind(xy)))
    },
    esriGeometryMultipoint = .arcgis_tagged("MULTIPOINT", .arcgis_vertices(.arcgis_trace(geometry[["points"]]))),
    esriGeometryPolyline = {
      paths <- .arcgis_traces(geometry[["curvePaths"]] %||% geometry[["paths"]])
      .arcgis_tagged(if (.arcgis_any_arc(paths)) "MULTICURVE" else "MULTILINESTRING", vapply(paths, .arcgis_member, ""))
    },
    .arcgis_polygons(.arcgis_traces(geometry[["curveRings"]] %||% geometry[["rings"]]))
  )
}

.arcgis_tagged <- function(tag, members) {
  if (length(members) == 0L) paste(tag, "EMPTY") else paste0(tag, "(", paste(members, collapse = ", "), ")")
}

.arcgis_vertices <- function(trace) paste(.reader_number(trace[, 1L]), .reader_number(trace[, 2L]))

.arcgis_traces <- function(paths) lapply(Filter(length, paths), .arcgis_trace)

.arcgis_any_arc <- function(traces) any(vapply(traces, function(trace) any(trace[, 3L] == 1), NA))

# A path as rows of x, y and 1 where the point lies on an arc between its neighbours, else 0.
.arcgis_trace <- function(path) {
  xy <- function(point) c(point[[1L]], point[[2L]])
  rows <- vector("list", length(path))
  previous <- NULL
  for (k in seq_along(path)) {
    element <- path[[k]]
    kind <- names(element)[1L]
    segment <- element[[1L]]
    end <- xy(if (is.null(kind)) element else segment[[1L]])
    # A Bezier curve has no form in WKT and becomes its chord.
    between <- if (!is.null(kind) && !is.null(previous)) {
      switch(kind,
        c = c(xy(segment[[2L]]), 1),
        a = .arcgis_around(previous, end, xy(segment[[2L]]), clockwise = isTRUE(as.logical(segment[4L][[1L]])))
      )
    }
    rows[[k]] <- c(between, end, 0)
    previous <- end
  }
  matrix(as.numeric(unlist(rows)), ncol = 3L, byrow = TRUE)
}

# The trace's rows between the ends of an arc around `centre`. One that ends where it starts is two half circles.
.arcgis_around <- function(start, end, centre, clockwise) {
  radius <- sqrt(sum((start - centre)^2))
  angle <- function(point) atan2(point[2L] - centre[2L], point[1L] - centre[1L])
  turn <- if (clockwise) -2 * pi else 2 * pi
  whole <- all(abs(end - start) <= 1e-12 * radius)
  sweep <- if (whole) turn else (angle(end) - angle(start)) %% turn
  at <- angle(start) + sweep * (if (whole) 1:3 / 4 else 1 / 2)
  c(rbind(centre[1L] + radius * cos(at), centre[2L] + radius * sin(at), rep_len(c(1, 0), length(at))))
}

.arcgis_member <- function(trace) {
  vertices <- .arcgis_vertices(trace)
  on_arc <- trace[, 3L] == 1
  if (!any(on_arc)) return(.arcgis_tagged("", vertices))
  # A component ends where an arc starts or ends.
  joints <- sort(unique(c(1L, which(on_arc) - 1L, which(on_arc) + 1L, nrow(trace))))
  component <- function(from, to) .arcgis_tagged(if (on_arc[from + 1L]) "CIRCULARSTRING" else "", vertices[from:to])
  .arcgis_tagged("COMPOUNDCURVE", mapply(component, utils::head(joints, -1L), joints[-1L]))
}

# Outer rings run clockwise, and a hole follows its outer ring.
.arcgis_polygons <- function(rings) {
  is_hole <- function(ring) {
    x <- ring[, 1L] - ring[1L, 1L]
    y <- ring[, 2L] - ring[1L, 2L]
    sum(x * c(y[-1L], 0) - y * c(x[-1L], 0)) > 0
  }
  polygon <- cumsum(seq_along(rings) == 1L | !vapply(rings, is_hole, NA))
  tags <- if (.arcgis_any_arc(rings)) c("MULTISURFACE", "CURVEPOLYGON") else c("MULTIPOLYGON", "")
  polygons <- split(vapply(rings, .arcgis_member, ""), polygon)
  .arcgis_tagged(tags[1L], vapply(polygons, function(members) .arcgis_tagged(tags[2L], members), ""))
}
