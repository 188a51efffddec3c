# R's ways of showing something (plots, widgets, web pages, text files), led into the window.

.install_hooks <- function() {
  options(
    device = .open_capture_device,
    viewer = .show_widget,
    browser = .browse,
    pager = .show_in_console,
    # As in an interactive session: a function keeps its comments, and no error lists the server's calls.
    keep.source = TRUE,
    showErrorCalls = FALSE,
    shiny.launch.browser = getOption("shiny.launch.browser", TRUE)
  )
  .view_when_printed("htmlwidgets", "htmlwidget")
  # Widgets that are made for a whole browser window.
  .view_when_printed("htmlwidgets", "suppress_viewer")
  .view_when_printed("gt", "gt_tbl")
  # Else Python prints to the process's own output.
  Sys.setenv(RETICULATE_REMAP_OUTPUT_STREAMS = "1")
  setHook("before.plot.new", .before_base_plot)
  setHook("before.grid.newpage", .before_new_page)
  .refuse_terminal_editors()
  .install_console()
  .install_base_hooks()
  .when_loaded("terra", .keep_proj_offline)

  if (!.is_text(getOption("pdfviewer")) && .Platform$OS.type != "windows") {
    viewer <- unname(Sys.which(.os_opener()))
    if (nzchar(viewer)) options(pdfviewer = viewer)
  }
  .ensure_writable_library()
  # Rscript can't ask which mirror to use, so install.packages() would fail without one.
  repos <- getOption("repos")
  options(repos = replace(repos, repos == "@CRAN@", CRAN_REPOSITORY))
}

# R isn't interactive, where print() of these opens nothing, or shows their HTML. A report that is being knit has its own
# way to take them.
.view_when_printed <- function(package, class) {
  view <- function(...) {
    method <- utils::getS3method("print", class, envir = asNamespace(package))
    formals(method)$view <- quote(!isTRUE(getOption("knitr.in.progress")))
    registerS3method("print", class, method, asNamespace(package))
  }
  .when_loaded(package, view)
}

# The user's profile may have loaded it already.
.when_loaded <- function(package, act) {
  if (isNamespaceLoaded(package)) act() else setHook(packageEvent(package, "onLoad"), act)
}

# Current terra lets PROJ download datum grids, and then every shape that wants one is lost where there is no network. As
# with sf alone, that is for the user to turn on.
.keep_proj_offline <- function(...) {
  if (toupper(Sys.getenv("PROJ_NETWORK")) %in% c("ON", "YES", "TRUE")) return()
  # Turned on through sf, it holds for GDAL too. Before 1.0-15 sf can't tell.
  if (isNamespaceLoaded("sf") && utils::packageVersion("sf") >= "1.0.15" && .tervik_may_download()) return()
  if (requireNamespace("sf", quietly = TRUE)) sf::sf_proj_network(FALSE)
}

.register_widget <- function(file, kind = NULL) {
  id <- .random_id("w_")
  .tervik_env$widgets[[id]] <- c(list(file = file, dir = dirname(file)), kind = kind)
  .console()$flush()
  broadcast_system(list(type = "widget", data = list(id = id)))
}

.show_widget <- function(url, height = NULL, ...) {
  # A web address has no file to serve.
  if (.is_web_address(url)) return(.browse(url))
  .register_widget(normalizePath(sub("^file://", "", url), mustWork = FALSE))
}

.tervik_render_html <- function(path) {
  if (!.is_text(path) || !grepl("\\.html?$", path, ignore.case = TRUE) || !utils::file_test("-f", path)) return(FALSE)
  .register_widget(normalizePath(path), "document")
  TRUE
}

.is_web_address <- function(url) grepl("^(https?|ftp)://", url, ignore.case = TRUE)

.browse <- function(url, ...) {
  url <- as.character(url)[1L]
  if (!.is_text(url)) return(invisible())
  is_web <- .is_web_address(url)
  target <- if (is_web) url else sub("[?#].*$", "", sub("^file://(localhost)?", "", url))
  shown <- .tervik_render_html(if (is_web) .help_server_file(url) else target)
  if (!shown && !.tervik_os_open(target)) {
    broadcast_console(paste0("[Tervik] Could not open a browser for: ", target, "\n"), "stderr")
  }
  invisible(url)
}

# The installed file behind an address of R's dynamic help server, else empty text.
.help_server_file <- function(url) {
  pattern <- "^https?://(127\\.0\\.0\\.1|localhost)(:[0-9]+)?/library/([^/]+)/((doc|html)/[^?#]+)"
  parts <- regmatches(url, regexec(pattern, url))[[1L]]
  if (length(parts) == 0L) "" else system.file(parts[[5L]], package = parts[[4L]])
}

.os_opener <- function() if (Sys.info()[["sysname"]] == "Darwin") "open" else "xdg-open"

.tervik_os_open <- function(target) {
  .or_else(fallback = FALSE, {
    if (.Platform$OS.type == "windows") {
      shell.exec(target)
      TRUE
    } else {
      # A command started in the background reports success even when there is no such program.
      nzchar(Sys.which(.os_opener())) &&
        system2(.os_opener(), shQuote(target), stdout = FALSE, stderr = FALSE, wait = FALSE) == 0L
    }
  })
}

# `?topic` and file.show() would start a terminal pager that nobody sees.
.show_in_console <- function(files, header, title, delete.file) {
  for (file in files) cat(gsub("_\b", "", readLines(file, warn = FALSE), fixed = TRUE), sep = "\n")
  if (delete.file) unlink(files)
}

.TERMINAL_EDITORS <- c("vi", "vim", "nvim", "nano", "pico", "ed", "joe", "micro")

# Without a terminal they wait for ever, and R with them. A graphical one, chosen in the user's profile, works.
.refuse_terminal_editors <- function() {
  editor <- getOption("editor")
  if (.is_text(editor) && basename(editor) %in% .TERMINAL_EDITORS) options(editor = .refuse_to_edit)
  for (name in c("vi", "pico")) .rewrite_function("utils", name, function(original) quote(edit.default(name, file)))
}

.refuse_to_edit <- function(...) {
  stop(
    "R has no terminal for an editor here. Open a file with Open File in the toolbar, and an object with View/Edit ",
    "in the Environment panel.",
    call. = FALSE
  )
}
