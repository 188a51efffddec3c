# The column layout of local data files, the file list of a Kaggle dataset, and the HTML pages that R shows.

# The readers are those of the load script (ui/import/load/formats.ts), but judge types by this many rows.
.PREVIEW_ROWS <- 10000L

.read_delimited_preview <- function(path, options) {
  count <- options$skip + 1L + .PREVIEW_ROWS
  lines <- .read_delimited_lines(path, options, count)
  arguments <- .delimited_arguments(lines, options, whole = length(lines) < count)
  .read_delimited(text = lines, options = options, arguments = arguments)
}

.read_workbook_preview <- function(read, path, options) {
  sheet <- options$sheet %||% 1L
  read(path, sheet, skip = options$skip, col_names = options$header, n_max = .PREVIEW_ROWS, guess_max = .PREVIEW_ROWS)
}

.read_spatial_preview <- function(path, options) {
  if (is.null(options$layer)) sf::st_read(path, quiet = TRUE) else sf::st_read(path, options$layer, quiet = TRUE)
}

.PREVIEW_READERS <- list(
  csv = .read_delimited_preview,
  txt = .read_delimited_preview,
  tsv = .read_delimited_preview,
  excel = function(path, options) .read_workbook_preview(readxl::read_excel, path, options),
  ods = function(path, options) .read_workbook_preview(readODS::read_ods, path, options),
  json_tabular = function(path, options) {
    as.data.frame(jsonlite::read_json(path, simplifyVector = TRUE, bigint_as_char = TRUE))
  },
  parquet = function(path, options) as.data.frame(arrow::read_parquet(path)),
  feather = function(path, options) as.data.frame(arrow::read_feather(path)),
  sas = function(path, options) haven::read_sas(path, n_max = 0L),
  spss = function(path, options) haven::read_spss(path, n_max = 0L),
  stata = function(path, options) haven::read_stata(path, n_max = 0L),
  geojson = .read_spatial_preview,
  shapefile = .read_spatial_preview,
  kml = .read_spatial_preview,
  spatial = .read_spatial_preview
)

.SHEET_READERS <- list(
  excel = function(path) readxl::excel_sheets(path),
  ods = function(path) readODS::list_ods_sheets(path)
)

.PREVIEW_TYPES <- c(
  numeric = "numeric", double = "numeric", integer = "integer", logical = "logical", factor = "factor",
  Date = "Date", POSIXct = "Date", POSIXlt = "Date", hms = "Date", difftime = "Date"
)

map_type <- function(column) {
  class <- .first_class(column)
  if (inherits(column, "sfc")) "sf" else if (class %in% names(.PREVIEW_TYPES)) .PREVIEW_TYPES[[class]] else "character"
}

.reader_options <- function(body) {
  list(
    sheet = if (.is_text(body[["sheet"]])) body[["sheet"]],
    skip = body[["skip"]] %||% 0L,
    header = isTRUE(body[["header"]] %||% TRUE),
    sep = if (identical(body[["format"]], "tsv")) "\t" else body[["sep"]] %||% ",",
    encoding = body[["encoding"]] %||% "UTF-8",
    na_strings = as.character(unlist(body[["na_strings"]] %||% "NA")),
    layer = body[["layer"]]
  )
}

.require_file <- function(path) {
  if (!file.exists(path)) stop("cannot open file '", path, "': No such file or directory", call. = FALSE)
}

handle_data_preview <- function(body) {
  path <- .required(body, "file_path")
  format <- .required(body, "format")
  .reply_or_error({
    read <- .PREVIEW_READERS[[format]] %||% stop("Unknown format: ", format)
    .require_file(path)
    data <- suppressMessages(suppressWarnings(read(path, .reader_options(body))))
    ok_response(list(
      columns = data.frame(name = names(data), type = vapply(data, map_type, "", USE.NAMES = FALSE)),
      is_spatial = inherits(data, "sf"),
      sheet_names = as.list(as.character(.or_else(.SHEET_READERS[[format]](path))))
    ))
  })
}

# The columns of a file with decimal commas whose thousands are parted by points.
.columns_with_thousands <- function(lines, options, arguments) {
  number <- "[+-]?\\d{1,3}(?:[.]\\d{3})+,\\d+"
  if (options$sep != ";" || !any(.has_pattern(lines, "(?:^|[;\"])\\s*", number, "\\s*(?:$|[;\"])"))) return(NULL)
  table <- .read_delimited(text = lines, options = options, arguments = arguments)
  names(Filter(function(column) is.character(column) && any(.has_pattern(column, "^\\s*", number, "\\s*$")), table))
}

# With which arguments read.csv() reads the whole file rightly.
handle_data_layout <- function(body) {
  path <- .required(body, "file_path")
  .reply_or_error({
    .require_file(path)
    options <- .reader_options(body)
    lines <- suppressWarnings(.read_delimited_lines(path, options))
    found <- .delimited_arguments(lines, options)
    lists <- list(
      col_names = as.list(found$col.names), col_classes = as.list(found$colClasses),
      thousands = as.list(.columns_with_thousands(lines, options, found)), blank_lines_skip = found$blank.lines.skip,
      encoding_advice = .encoding_advice(lines, options)
    )
    .success_response(layout = c(found[names(found) %in% c("sep", "quote", "header", "skip")], Filter(length, lists)))
  })
}

# All layers of a vector file, and those among which a reader has to choose.
handle_data_layers <- function(body) {
  path <- .required(body, "file_path")
  .reply_or_error({
    .require_file(path)
    layers <- suppressWarnings(sf::st_layers(path))
    filled <- .filled_layers(layers)
    described <- .json_objects(list(name = .json_strings(filled$name), rows = .json_whole_numbers(filled$rows)))
    .success_response(names = as.list(layers$name), filled = .json_array(described))
  })
}

.kaggle_address <- function() .setting("TERVIK_KAGGLE", "https://www.kaggle.com")

handle_kaggle_files <- function(body) {
  ref <- body[["ref"]]
  if (!.is_text(ref) || !.is_text(body[["username"]]) || !.is_text(body[["apiKey"]])) {
    return(error_response("ref, username and apiKey are required"))
  }
  # The code that loads the files works out the same name.
  archive <- file.path(tempdir(check = TRUE), paste0(".kaggle_", gsub("[^A-Za-z0-9_]", "_", ref, perl = TRUE), ".zip"))
  # Half a download, or a sign-in page in place of the archive, must not be taken for it next time.
  entries <- NULL
  on.exit(if (is.null(entries)) unlink(archive))

  .reply_or_error(status = 200L, {
    if (!isTRUE(file.size(archive) > 0)) {
      request <- .reader_request(paste0(.kaggle_address(), "/api/v1/datasets/download/", ref), timeout = 3600)
      httr2::req_perform(httr2::req_auth_basic(request, body[["username"]], body[["apiKey"]]), path = archive)
    }
    entries <- utils::unzip(archive, list = TRUE)
    files <- entries[!endsWith(entries$Name, "/"), ]
    listed <- .json_objects(list(name = .json_strings(files$Name), totalBytes = .json_whole_numbers(files$Length)))
    .success_response(files = .json_array(listed), zipPath = archive)
  })
}

.DOCUMENT_STYLE <- paste(
  "<style>html, body { margin: 0; padding: 0; height: auto; overflow: auto; background: #ffffff; }",
  "body { max-width: 900px; margin: 0 auto; padding: 1.5rem; }</style>"
)

.WIDGET_STYLE <- paste(
  "<style>html, body { margin: 0; padding: 0; width: 100%; height: 100%; overflow: hidden; background: #0f1117; }",
  ".html-widget, .leaflet, .leaflet-container, .plotly, .js-plotly-plot, .plot-container",
  "{ width: 100% !important; height: 100% !important; }</style>"
)

.WIDGET_SCRIPT <- paste(
  "<script>window.addEventListener('load', function () {",
  "setTimeout(function () { window.dispatchEvent(new Event('resize')) }, 50) })</script>"
)

.WIDGET_FILE_TYPES <- c(
  js = "application/javascript", css = "text/css", html = "text/html; charset=utf-8", htm = "text/html; charset=utf-8",
  json = "application/json", map = "application/json", svg = "image/svg+xml", png = "image/png", jpg = "image/jpeg",
  jpeg = "image/jpeg", gif = "image/gif", webp = "image/webp", ico = "image/x-icon", woff = "font/woff",
  woff2 = "font/woff2", ttf = "font/ttf", otf = "font/otf", eot = "application/vnd.ms-fontobject"
)

.text_response <- function(text, status) .raw_response(text, "text/plain", status)

.find_widget <- function(id) if (.is_text(id)) .tervik_env$widgets[[id]]

handle_widget_serve <- function(id) {
  widget <- .find_widget(id)
  if (is.null(widget)) return(.text_response("Not found", 404L))
  if (!file.exists(widget$file)) return(.text_response("Widget no longer available", 410L))

  page <- .read_text(widget$file)
  if (identical(widget$kind, "document")) {
    # Against the base element, a link to "#section" would lead into the folder of assets.
    page <- gsub("(<a\\s[^>]*?\\bhref=[\"'])#", paste0("\\1/widget/", id, "#"), page, perl = TRUE, ignore.case = TRUE)
    style <- .DOCUMENT_STYLE
  } else {
    page <- sub("</body>", paste0(.WIDGET_SCRIPT, "</body>"), page, fixed = TRUE)
    style <- .WIDGET_STYLE
  }
  head <- sprintf('\\1\n  <base href="/widget-files/%s/">\n  %s', id, style)
  .raw_response(sub("(<head(\\s[^>]*)?>)", head, page, perl = TRUE, ignore.case = TRUE), .WIDGET_FILE_TYPES[["html"]])
}

handle_widget_files <- function(id, path) {
  widget <- .find_widget(id)
  if (is.null(widget)) return(.text_response("Not found", 404L))
  # The folder may be the user's home, with ".ssh" and ".Renviron" in it.
  is_hidden <- function(path) grepl("(^|/)\\.|\\\\", path, useBytes = TRUE)
  if (is_hidden(path)) return(.text_response("Forbidden", 403L))

  # Links are resolved first: one inside the folder may point out of it.
  folder <- normalizePath(widget$dir, "/", mustWork = FALSE)
  file <- normalizePath(file.path(folder, path), "/", mustWork = FALSE)
  if (file != folder && !startsWith(file, paste0(folder, "/"))) return(.text_response("Forbidden", 403L))
  if (is_hidden(substring(file, nchar(folder) + 1L))) return(.text_response("Forbidden", 403L))
  if (!utils::file_test("-f", file)) return(.text_response("Not found", 404L))

  type <- unname(.WIDGET_FILE_TYPES[tolower(tools::file_ext(file))])
  .raw_response(.read_bytes(file), if (is.na(type)) "application/octet-stream" else type)
}
