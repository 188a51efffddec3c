# Reading ERDDAP grids, for the code that the data import generates.

# Asks for an ASCII grid: ERDDAP's GeoTIFF is an 8-bit picture, and some GDALs cannot read NetCDF.
tervik_read_erddap_grid <- function(base_url, dataset_id, variable, bbox = NULL, time = "last", size = 2048L) {
  .reader_require("terra", "httr2", "jsonlite")
  address <- function(part, rest) paste0(sub("/+$", "", base_url), "/", part, "/", .reader_encode(dataset_id), rest)
  info <- .erddap_grid_info(.erddap_get_json(address("info", "/index.json"))[["table"]])
  if (!variable %in% names(info$types)) {
    .reader_stop(
      "Variable '", variable, "' not found in dataset '", dataset_id, "'. Available: ", toString(names(info$types))
    )
  }
  box <- .erddap_box(bbox, info)
  steps <- (box[3:4] - box[1:2]) / abs(info$spacings[c("longitude", "latitude")]) / max(1, floor(size))
  stride <- .reader_number(max(1, ceiling(steps[is.finite(steps)])))
  if (length(time) == 0L || !nzchar(time)) time <- "last"
  query <- .reader_encode(paste0(variable, .erddap_subscripts(info$spacings, box, stride, time)))

  message("[ERDDAP] griddap export ", dataset_id, "/", variable, " (stride ", stride, ", time ", time, ")...")
  url <- address("griddap", paste0(".esriAscii?", query))
  file <- .reader_download(url, ".asc", "griddap export", .erddap_refusal, is_text = TRUE)
  on.exit(unlink(file))
  raster <- .reader_sealed({
    # GDAL would read every decimal in single precision.
    precision <- if (identical(info$types[[variable]], "double")) "DATATYPE=Float64"
    grid <- terra::rast(file, drivers = "AAIGrid", opts = precision)
    terra::crs(grid) <- "EPSG:4326"
    .reader_write(list(grid), list(datatype = terra::datatype(grid)))
  })
  names(raster) <- variable
  .reader_report(raster, "[ERDDAP]", paste("from", dataset_id), content = variable)
}

.erddap_get_json <- function(url) {
  .reader_try_twice(function() .reader_json(.reader_text(.reader_request(url, timeout = 120))))
}

# The `spacings` of the dimensions in their order, the variables' `types`, and the `extent`, infinite where unknown.
.erddap_grid_info <- function(table) {
  if (is.null(table)) .reader_stop("Could not read dataset info from ERDDAP.")
  column <- function(name) {
    index <- match(name, unlist(table[["columnNames"]]))
    vapply(table[["rows"]], function(row) as.character(row[index][[1L]] %||% ""), "")
  }
  kind <- column("Row Type")
  values <- stats::setNames(column("Value"), column("Variable Name"))
  spacing <- function(text) {
    as.numeric(.reader_capture(text, "averageSpacing=([-+]?[0-9.]*[0-9](?:[eE][-+]?[0-9]+)?)") %||% NA)
  }
  ranges <- values[kind == "attribute" & column("Attribute Name") == "actual_range"]
  range_of <- function(axis) {
    ends <- suppressWarnings(as.numeric(strsplit(ranges[axis], ",", fixed = TRUE)[[1L]]))
    if (length(ends) == 2L && all(is.finite(ends))) sort(ends) else c(-Inf, Inf)
  }
  list(
    spacings = vapply(values[kind == "dimension"], spacing, 0),
    types = stats::setNames(column("Data Type"), names(values))[kind == "variable"],
    extent = c(rbind(range_of("longitude"), range_of("latitude")))
  )
}

.erddap_box <- function(bbox, info) {
  if (!all(c("latitude", "longitude") %in% names(info$spacings))) {
    .reader_stop(
      "This dataset is not a latitude/longitude grid \u2014 Tervik's GeoTIFF export needs one. ",
      "Import it manually via the dataset's NetCDF (.nc) URL instead."
    )
  }
  if (is.null(bbox) && !all(is.finite(info$extent))) {
    .reader_stop("Dataset reports no lat/lon range; pass bbox= explicitly.")
  }
  .reader_clamp(.reader_box(bbox %||% info$extent), info$extent) %||%
    .reader_stop("The requested bbox does not intersect this grid's extent (note: some grids use 0-360 longitudes).")
}

.erddap_subscripts <- function(spacings, box, stride, time) {
  span <- function(ends) paste0("(", .reader_number(ends), ")", collapse = paste0(":", stride, ":"))
  subscript <- function(name) {
    switch(name,
      time = paste0("(", time, ")"),
      longitude = span(box[c(1L, 3L)]),
      latitude = span(box[if (isTRUE(spacings[[name]] < 0)) c(4L, 2L) else c(2L, 4L)]),
      {
        message("[ERDDAP] dimension '", name, "' takes its first index")
        "0"
      }
    )
  }
  paste0("[", vapply(names(spacings), subscript, ""), "]", collapse = "")
}

.erddap_refusal <- function(response) {
  said <- tervik_refusal(response) %||% return(NULL)
  # The server's message often quotes a part of the query, with a backslash before each quote.
  message <- .reader_capture(said, 'message="((?:[^"\\\\]|\\\\.)*)')
  paste0(
    gsub('\\"', '"', message %||% said, fixed = TRUE),
    " (this export needs an evenly spaced lat/lon grid; for other grids import the dataset's NetCDF URL manually.)"
  )
}
