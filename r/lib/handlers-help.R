# R's documentation for the help panel.

DARK_CSS <- paste(
  "body { background: #0f1117; color: #e6edf3; font: 13px/1.5 system-ui, sans-serif; margin: 16px; }",
  "h2, h3, h4 { color: #e6edf3; margin: 1.2em 0 0.4em; }",
  "code, pre { background: #161b22; color: #79c0ff; font: 12px monospace; padding: 2px 5px; border-radius: 3px; }",
  "pre { padding: 10px; overflow-x: auto; }",
  "pre code { padding: 0; }",
  "a { color: #4493f8; text-decoration: none; }",
  "a:hover { text-decoration: underline; }",
  "table { width: 100%; border-collapse: collapse; }",
  "td, th { padding: 5px 8px; vertical-align: top; border-bottom: 1px solid #21262d; }",
  "hr { border: 0; border-top: 1px solid #21262d; }",
  "dt { font-weight: 600; color: #79c0ff; }",
  sep = "\n"
)

.MAX_LOADED_HITS <- 10L

handle_help_search <- function(body) {
  query <- body[["query"]] %||% ""
  limit <- max(0L, as.integer(body[["limit"]] %||% 20L))
  if (!nzchar(trimws(query))) return(.success_response(results = list()))

  hits <- suppressWarnings(c(.or_else(.loaded_hits(query)), .or_else(.index_hits(query, limit)), list()))
  keys <- vapply(hits, function(hit) paste0(hit$name, "::", hit$package), "")
  .success_response(result = list(results = utils::head(hits[!duplicated(keys)], limit)))
}

# The name of the environment that encloses a function; empty for primitives and data.
.enclosure_name <- function(x) if (is.null(environment(x)) || !is.function(x)) "" else environmentName(environment(x))

.loaded_hits <- function(query) {
  names <- utils::apropos(query, ignore.case = TRUE)
  lapply(utils::head(names[order(names != query)], .MAX_LOADED_HITS), function(name) {
    package <- .or_else({
      value <- get(name, envir = globalenv())
      if (exists(name, envir = globalenv(), inherits = FALSE)) ".GlobalEnv" else .enclosure_name(value)
    })
    list(name = name, package = package, type = "function", source = "loaded")
  })
}

.index_hits <- function(query, limit) {
  matches <- utils::head(utils::help.search(query, ignore.case = TRUE, verbose = FALSE)$matches, limit)
  columns <- list(name = matches$Name, package = matches$Package, title = matches$Title, type = matches$Type)
  .mapply(list, columns, list(source = "index"))
}

# The search gives a page by its own name, which need not be among the topics that help() knows.
.help_page_named <- function(name, package) {
  # R's own reader of this index would narrow later searches to the package.
  pages <- readRDS(system.file("Meta", "hsearch.rds", package = package))[[1L]]
  topic <- pages[pages[, "Name"] == name, "Topic"]
  if (length(topic) > 0L) do.call(utils::help, list(topic[[1L]], package = package))
}

handle_help_doc <- function(body) {
  topic <- body[["topic"]]
  if (!.is_text(topic)) return(error_response("topic required", 400L))
  package <- if (.is_text(body[["package"]])) body[["package"]]

  pages <- .or_else(do.call(utils::help, list(topic, package = package)))
  if (length(pages) == 0L) pages <- .or_else(.help_page_named(topic, package))
  if (length(pages) == 0L) return(error_response(paste0("No documentation found for '", topic, "'"), 404L))
  # Of several pages the first, as the first on the search path is also the function that R would call.
  rd <- .or_else(utils:::.getHelpFile(pages[[1L]]))
  if (is.null(rd)) return(error_response(paste0("Could not read help file for '", topic, "'"), 404L))

  .reply_or_error({
    page <- .text_written_by(function(file) tools::Rd2HTML(rd, out = file, package = package %||% ""))
    examples <- .or_else(trimws(.text_written_by(function(file) tools::Rd2ex(rd, out = file))), "")
    f <- .or_else(get0(topic, baseenv()) %||% get0(topic, globalenv()))
    .success_response(result = list(
      html = paste0("<html><head><style>", DARK_CSS, "</style></head><body>", .html_body(page), "</body></html>"),
      topic = topic,
      package = if (is.function(f)) .enclosure_name(f) else package %||% "",
      examples = examples
    ))
  })
}

# Empty when `write` made no file, as Rd2ex does for a page without examples.
.text_written_by <- function(write) {
  file <- tempfile(tmpdir = tempdir(check = TRUE))
  on.exit(unlink(file))
  write(file)
  if (file.exists(file)) .read_text(file) else ""
}

.html_body <- function(page) sub("(?s)^.*?<body[^>]*>(.*)</body>.*$", "\\1", page, perl = TRUE)

handle_help_package <- function(body) {
  package <- body[["package"]]
  if (!.is_text(package)) return(error_response("package required", 400L))
  .reply_or_error({
    description <- suppressWarnings(utils::packageDescription(package))
    if (!is.list(description)) return(error_response(paste0("Package '", package, "' not installed"), 404L))
    .success_response(result = list(
      package = package,
      title = description[["Title"]] %||% package,
      version = description[["Version"]] %||% "",
      description = description[["Description"]] %||% "",
      functions = .json_array(.json_strings(sort(.or_else(getNamespaceExports(package), character()))))
    ))
  })
}

handle_help_vignettes <- function(body) {
  package <- body[["package"]]
  if (!.is_text(package)) return(error_response("package required", 400L))
  .reply_or_error({
    listing <- utils::vignette(package = package)$results
    if (NROW(listing) == 0L) return(.success_response(vignettes = list()))
    vignettes <- data.frame(name = unname(listing[, "Item"]), title = unname(listing[, "Title"]))
    .success_response(result = list(vignettes = vignettes))
  })
}

handle_help_vignette <- function(body) {
  package <- body[["package"]]
  name <- body[["name"]]
  if (!.is_text(package)) return(error_response("package required", 400L))
  if (!.is_text(name)) return(error_response("name required", 400L))
  .reply_or_error({
    is_plain <- !any(grepl("[/\\\\]", c(package, name)))
    file <- if (is_plain) system.file("doc", paste0(name, ".html"), package = package) else ""
    if (!nzchar(file)) return(error_response("Vignette HTML not available", 404L))
    .success_response(result = list(html = .read_text(file), name = name))
  })
}
