# Reading ArcGIS feature and image services, for the code that the data import generates.

# Servers often accept their advertised maximum and then time out drawing it.
.ARCGIS_CHUNK_PX <- 2048L

tervik_read_arcgis <- function(base_url, where = "1=1", max_records = 5000L, page_size = 1000L, out_fields = "*",
                               token = NULL, min_page = 50L) {
  .reader_require("sf", "jsonlite", "httr2")
  pages <- list()
  offset <- 0L
  previous <- NULL
  fetch <- function(size) {
    .arcgis_query(.reader_url(base_url, list(
      where = where, outFields = paste(out_fields, collapse = ","), f = "json", returnGeometry = "true",
      returnTrueCurves = "true", resultRecordCount = size, resultOffset = offset, token = token
    )))
  }
  failure <- function(size) {
    paste0("ArcGIS query failed at offset ", .reader_number(offset), " (page size ", .reader_number(size), ")")
  }
  while (offset < max_records) {
    fetched <- .reader_shrinking(fetch, min(page_size, max_records - offset), min_page, failure)
    page_size <- fetched$size
    body <- fetched$reply$body
    if (length(body[["features"]]) == 0L) break
    # A server from before paging ignores the offset, and would fill the result with its first page.
    if (identical(fetched$reply$text, previous)) {
      .reader_warn_short(offset)
      break
    }
    previous <- fetched$reply$text
    pages <- c(pages, list(.arcgis_read_page(fetched$reply$text, body)))
    offset <- offset + length(body[["features"]])
    # A short page is no sign of the end: the server may have a cap of its own.
    if (!isTRUE(body[["exceededTransferLimit"]])) break
  }
  .reader_bind_features(pages, max_records)
}

.arcgis_query <- function(url) {
  text <- .reader_text(.reader_request(url))
  body <- .reader_json(text)
  error <- body[["error"]]
  if (!is.null(error)) .reader_stop(error[["message"]] %||% paste("code", error[["code"]] %||% "?"))
  list(text = text, body = body)
}

.arcgis_read_page <- function(text, body) {
  # GDAL sorts the rows by an object id that it knows as one; they have to stay beside their geometries.
  text <- sub('"type"\\s*:\\s*"esriFieldTypeOID"', '"type":"esriFieldTypeInteger"', text, perl = TRUE)
  # Not every GDAL knows these numbers, or keeps all digits of a long one.
  text <- gsub('"type"\\s*:\\s*"esriFieldType(Single|BigInteger)"', '"type":"esriFieldTypeString"', text, perl = TRUE)
  # It knows neither curves nor all of Esri's own systems.
  page <- .reader_muffle(.reader_read_features(text, "ESRIJSON"), "Missing '(rings|paths)'|crs not found|Assuming ESRI:")
  page <- .arcgis_numbers(.arcgis_dates(page, body[["fields"]]), body[["fields"]])
  if (!inherits(page, "sf")) return(page)

  if (grepl('"curve(Rings|Paths)"', text, perl = TRUE) && nrow(page) == length(body[["features"]])) {
    type <- body[["geometryType"]] %||% "esriGeometryPolygon"
    wkt <- vapply(body[["features"]], function(feature) .arcgis_wkt(feature[["geometry"]], type), "")
    sf::st_geometry(page) <- sf::st_as_sfc(wkt)
  }
  if (is.na(sf::st_crs(page))) sf::st_crs(page) <- .arcgis_crs(body[["spatialReference"]])
  page
}

.arcgis_columns <- function(page, fields, types) {
  found <- Filter(function(field) isTRUE(field[["type"]] %in% paste0("esriFieldType", types)), fields)
  intersect(make.names(vapply(found, `[[`, "", "name")), names(page))
}

.arcgis_numbers <- function(page, fields) {
  for (name in .arcgis_columns(page, fields, c("Single", "BigInteger"))) {
    page[[name]] <- .reader_as_numbers(page[[name]])
  }
  page
}

# Older GDALs hand a date over as the text of its milliseconds.
.arcgis_dates <- function(page, fields) {
  for (name in .arcgis_columns(page, fields, "Date")) {
    values <- page[[name]]
    if (is.character(values) && all(is.na(values) | grepl("^-?[0-9.]+$", values))) {
      page[[name]] <- .POSIXct(as.numeric(values) / 1000, tz = "UTC")
    }
  }
  page
}

.arcgis_wkid <- function(reference) reference[["latestWkid"]] %||% reference[["wkid"]]

.arcgis_crs <- function(reference) {
  code <- .arcgis_wkid(reference)
  # GDAL would open any other text as a file.
  wkt <- Filter(function(text) grepl("^\\w+\\[", text), reference[["wkt"]])
  for (name in c(if (!is.null(code)) paste0(c("EPSG:", "ESRI:"), .reader_number(code)), wkt)) {
    crs <- tryCatch(suppressWarnings(sf::st_crs(name)), error = function(e) NA)
    if (!is.na(crs)) return(crs)
  }
  sf::st_crs(NA)
}

tervik_read_esri_image <- function(service_url, bbox = NULL, bbox_sr = 4326, size = 2048L, token = NULL,
                                   max_tiles = 64L) {
  .reader_require("terra", "httr2", "jsonlite")
  service_url <- sub("/+$", "", service_url)
  request <- .reader_request(.reader_url(service_url, list(f = "json", token = token)), timeout = 120)
  service <- .reader_try_twice(function() .reader_json(.reader_text(request)))
  if (!is.null(service[["error"]])) {
    .reader_stop("ImageServer metadata request failed: ", service[["error"]][["message"]] %||% "unknown error")
  }
  if (is.null(bbox)) {
    extent <- service[["fullExtent"]] %||% service[["extent"]] %||%
      .reader_stop("Service reports no extent; pass bbox= explicitly")
    bbox <- unlist(extent[c("xmin", "ymin", "xmax", "ymax")])
    bbox_sr <- .arcgis_wkid(extent[["spatialReference"]]) %||% 4326
  }
  cap <- pmin(c(service[["maxImageWidth"]] %||% Inf, service[["maxImageHeight"]] %||% Inf), .ARCGIS_CHUNK_PX)
  fetch <- function(chunk) {
    # With square cells, rows of tiles wouldn't fit each other, and older versions of terra crash over them.
    url <- .reader_url(paste0(service_url, "/exportImage"), list(
      bbox = chunk$box, bboxSR = bbox_sr, imageSR = bbox_sr, size = chunk$pixels, format = "tiff", f = "image",
      adjustAspectRatio = "false",
      interpolation = "RSP_BilinearInterpolation", pixelType = service[["pixelType"]], token = token
    ))
    .reader_open_raster(.reader_download(url, ".tif", "exportImage"))
  }
  chunks <- .reader_chunks(.reader_box(bbox), size, cap, max_tiles, "exportImage")
  tiles <- .reader_fetch_chunks(chunks, fetch, "[ArcGIS]", "exportImage")
  raster <- .reader_mosaic(tiles, service[["name"]] %||% "image")
  .reader_report(raster, "[ArcGIS]", paste("from", service[["name"]] %||% basename(service_url)))
}
