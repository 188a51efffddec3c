# Every file that a server sends is opened here. GDAL opens whatever such a file names: a VRT its sources, a TIFF its
# overviews, GML its schema. And the name "/vsicurl?header_file=..." sends a file of this machine to a server.

# A VRT can begin like some of these, and so be taken for one, but not with a zero byte (see `.reader_download`).
.READER_PICTURES <- c("GTiff", "PNG", "JPEG", "GIF", "BIGGIF", "WEBP", "BMP", "JP2OpenJPEG")

.READER_FEATURES <- c("GeoJSON", "GeoJSONSeq", "ESRIJSON", "TopoJSON", "GPKG", "GML", "LIBKML", "KML", "ESRI Shapefile")

# Evaluates `expr` while GDAL may ask no server for anything but `source`, and does without two libraries that read files
# and ask servers by themselves: SpatiaLite, for SQL in a GeoPackage, and Xerces, for entities in GML.
.reader_sealed <- function(expr, source = "none") {
  allowed <- sub("^/vsisubfile/0,", "", source)
  seal <- c(CPL_VSIL_CURL_ALLOWED_FILENAME = allowed, SPATIALITE_LOAD = "NO", GML_PARSER = "EXPAT")
  before <- Sys.getenv(names(seal), NA)
  .set_environment(seal)
  on.exit(.set_environment(before))
  expr
}

# NA unsets a variable.
.set_environment <- function(values) {
  is_set <- !is.na(values)
  Sys.unsetenv(names(values)[!is_set])
  if (any(is_set)) do.call(Sys.setenv, as.list(values[is_set]))
}

.reader_open_features <- function(file, drivers, ...) {
  # Without SpatiaLite, GDAL warns and gives a layer without rows.
  needs_spatialite <- FALSE
  note <- function() needs_spatialite <<- TRUE
  read <- function() sf::st_read(file, quiet = TRUE, drivers = drivers, stringsAsFactors = FALSE, ...)
  layer <- .reader_muffle(pattern = "no such (function|module)", note = note, {
    .reader_sealed(.reader_muffle(read(), "no simple feature geometries"))
  })
  if (!needs_spatialite) return(layer)
  .reader_stop(
    "The server's layer is computed by SpatiaLite, which could also read files of yours. ",
    "If you trust the server, download the file and open it with sf::st_read()."
  )
}

# Of the `layers` that sf::st_layers() gives, those that hold something: rows, and shapes if any of them has shapes, since
# tables of styles often lie beside a map. `rows` is NA where GDAL would have to read the whole file to count them.
.filled_layers <- function(layers) {
  table <- data.frame(name = layers$name, rows = replace(layers$features, layers$features < 0, NA))
  has_shapes <- !vapply(layers$geomtype, anyNA, NA)
  is_filled <- !table$rows %in% 0
  if (any(is_filled & has_shapes)) is_filled <- is_filled & has_shapes
  table[is_filled, ]
}

# sf::st_layers() opens a file with whichever driver takes it, so this is left to an R whose GDAL has no others.
.reader_list_layers <- function(file, drivers) {
  result <- tempfile()
  on.exit(unlink(result))
  child <- function(libraries, others, file, result) {
    .libPaths(libraries)
    Sys.setenv(OGR_SKIP = others)
    saveRDS(suppressWarnings(sf::st_layers(file)), result)
  }
  others <- paste(setdiff(sf::st_drivers()$name, drivers), collapse = ",")
  code <- deparse(as.call(list(child, .libPaths(), others, file, result)))
  arguments <- c("--vanilla", "--no-echo")
  .reader_sealed(system2(file.path(R.home("bin"), "R"), arguments, input = code, stdout = FALSE, stderr = FALSE))
  readRDS(result)
}

# A file's first layer that holds something. The console names the others.
.reader_open_layer <- function(file, drivers, ...) {
  has_others <- FALSE
  note <- function() has_others <<- TRUE
  first <- .reader_muffle(.reader_open_features(file, drivers, ...), "data source containing more than one", note)
  if (!has_others) return(first)
  layers <- .reader_list_layers(file, drivers)
  filled <- .filled_layers(layers)$name
  if (length(filled) > 1L) {
    message(
      "This is the layer \"", filled[1L], "\". The file also has: ", toString(filled[-1L]),
      ". To read those, download it and use Load Data."
    )
  }
  if (filled[1L] %in% c(NA, layers$name[1L])) first else .reader_open_features(file, drivers, layer = filled[1L], ...)
}

# The features of a file or zipped shapefile on a server. `source` is its address, or httr2's response to a request.
tervik_read_features <- function(source, drivers = .READER_FEATURES) {
  .reader_require("httr2", "sf")
  response <- if (is.character(source)) httr2::req_perform(.reader_request(source, timeout = 3600)) else source
  tryCatch(.reader_response_features(response, drivers), error = function(e) {
    # What GDAL can't open may be a refusal with a success status.
    reason <- if (startsWith(conditionMessage(e), "Cannot open")) tervik_refusal(response)
    .reader_stop(if (is.null(reason)) conditionMessage(e) else paste("The server sent no layer:", reason))
  })
}

.reader_response_features <- function(response, drivers) {
  bytes <- httr2::resp_body_raw(response)
  if (identical(bytes[1L], charToRaw("{"))) return(.reader_read_features(.reader_decode(bytes), drivers))
  folder <- tempfile("import-", tempdir(check = TRUE))
  dir.create(folder)
  on.exit(unlink(folder, recursive = TRUE))
  # GDAL knows the other formats by their content.
  file <- file.path(folder, "features.gpkg")
  writeBin(.reader_xml_as_utf8(bytes), file)
  if (identical(bytes[1:2], charToRaw("PK"))) file <- .reader_unzip_features(file)
  .reader_open_layer(file, drivers)
}

# Expat knows few encodings. A text whose declaration can be read here isn't in UTF-16, whatever it claims.
.reader_xml_as_utf8 <- function(bytes) {
  declaration <- grepRaw("^(\xef\xbb\xbf)?<[?]xml[^>]*>", utils::head(bytes, 200L), value = TRUE)
  encoding <- .reader_capture(rawToChar(declaration), "encoding\\s*=\\s*[\"']([^\"']+)")
  if (is.null(encoding)) return(bytes)
  text <- bytes[-seq_along(declaration)]
  is_utf8 <- declaration[1L] == 0xef || grepl("^(utf|ucs)", encoding, ignore.case = TRUE)
  if (!is_utf8) text <- iconv(list(text), encoding, "UTF-8", "?", toRaw = TRUE)[[1L]]
  c(charToRaw("<?xml version='1.0'?>"), text)
}

# R's own unzip() would write an entry "../x" outside the folder.
tervik_unzip <- function(archive, folder) {
  if (".." %in% unlist(strsplit(utils::unzip(archive, list = TRUE)$Name, "[/\\\\]", useBytes = TRUE))) {
    .reader_stop("The archive holds a path that leads outside its folder. Nothing was unpacked.")
  }
  invisible(utils::unzip(archive, exdir = folder))
}

# The shapefiles in an archive, or the KML: a KMZ is an archive too, whose first file may only link to the others.
.reader_unzip_features <- function(archive) {
  folder <- paste0(archive, "-files")
  tervik_unzip(archive, folder)
  find <- function(type) list.files(folder, type, recursive = TRUE, full.names = TRUE, ignore.case = TRUE)
  shapefiles <- find("\\.shp$")
  layers <- find("\\.kml$")
  files <- c(shapefiles, layers[order(-file.size(layers))])
  if (length(files) == 0L) .reader_stop("The archive holds no shapefile.")
  # Shapefiles beside each other are layers of their folder.
  parent <- dirname(files[[1L]])
  if (sum(dirname(shapefiles) == parent) > 1L) parent else files[[1L]]
}

# Opens a raster of one of the `drivers`, unless it names other files as parts of itself: they would be opened with it,
# or later, when the map is drawn.
.reader_open_raster <- function(source, drivers = .READER_PICTURES) {
  .reader_require("terra", "sf")
  refuse <- function(...) {
    .reader_stop(..., " If you trust the server, open it with terra::rast(", encodeString(source, quote = '"'), ").")
  }
  .reader_sealed(source = source, {
    # terra would open the parts at once, and newer ones crash when there are none. sf prints its failures.
    utils::capture.output(described <- try(sf::gdal_read(source, driver = drivers, read_data = FALSE), silent = TRUE))
    if (inherits(described, "try-error")) refuse("The server sent no readable raster of type ", toString(drivers), ".")
    # Each further page of the same TIFF has a name and a title. terra looks for "NAME=" anywhere in them, and crashes
    # over titles alone.
    parts <- stats::na.omit(described$sub)
    is_page <- sub("\\d+_NAME=GTIFF_DIR:\\d+:", "", parts) == paste0("SUBDATASET_", source)
    is_title <- grepl("^SUBDATASET_\\d+_DESC=[^=]*$", parts)
    pages <- sub("^.*?=", "", parts[is_page], perl = TRUE)
    # GDAL takes the names of domains in any case of letters.
    domains <- toupper(unlist(lapply(c(source, pages), sf::gdal_metadata, NA_character_)))
    has_other_parts <- !all(is_page | is_title) || sum(is_page) != sum(is_title)
    if (has_other_parts || any(c("OVERVIEWS", "GEOLOCATION") %in% domains)) {
      refuse("The server's raster names other files as parts of itself, and GDAL would open them, wherever they lie.")
    }
    terra::rast(source, drivers = drivers)
  })
}

# A raster that stays on its server until its cells are read.
tervik_open_raster <- function(address) {
  scheme <- tolower(sub("://.*", "", address))
  rest <- sub("^\\w+://", "", address)
  # GDAL looks for no files beside an address with a query, or beside a part of a file. "HTTP://" it takes for options.
  query <- if (!grepl("?", rest, fixed = TRUE)) "?"
  source <- switch(scheme,
    http = , https = paste0("/vsicurl/", scheme, "://", gsub(" ", "%20", rest, fixed = TRUE), query),
    s3 = paste0("/vsisubfile/0,/vsis3/", rest),
    gs = paste0("/vsisubfile/0,/vsigs/", rest),
    .reader_stop("Not an address that begins with http, s3 or gs: ", address)
  )
  tryCatch(.reader_open_raster(source, c("GTiff", "JP2OpenJPEG")), error = function(e) {
    if (startsWith(scheme, "http")) .reader_check_access(address)
    stop(e)
  })
}

# Evaluates `expr`, which opens the `files` of a raster again. One that lies on a server is sealed as above: terra and GDAL
# look for labels beside it, and these can name files of this machine.
.reader_reopen <- function(expr, files) {
  is_remote <- length(files) == 1L && grepl("^/vsi(curl/.*[?]|subfile/0,)", files)
  if (is_remote) .reader_sealed(expr, files) else expr
}

# Stops with the server's own reason if it refuses a file. To GDAL that is unreadable like any other.
.reader_check_access <- function(address) {
  request <- httr2::req_headers(.reader_request(address), Range = "bytes=0-0")
  # Some servers send the whole file all the same.
  tryCatch(httr2::req_perform(httr2::req_options(request, maxfilesize = 1e6)), error = function(refusal) {
    if (!grepl("file size exceeded", conditionMessage(refusal))) stop(refusal)
  })
}
