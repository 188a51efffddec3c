# The installed packages, attaching and detaching them, library folders, and what CRAN offers.

.installed_packages <- function() {
  if (is.null(.tervik_env$packages_cache)) {
    # R's own cache goes by the folder's time and can miss a package that was replaced.
    .tervik_env$packages_cache <- utils::installed.packages(noCache = TRUE)
  }
  .tervik_env$packages_cache
}

.base_packages <- function() {
  installed <- .installed_packages()
  installed[installed[, "Priority"] %in% "base", "Package"]
}

build_libraries_list <- function() {
  installed <- .installed_packages()
  lapply(unique(c(.libPaths(), installed[, "LibPath"])), function(path) {
    rows <- installed[installed[, "LibPath"] == path, , drop = FALSE]
    rows <- rows[order(rows[, "Package"]), , drop = FALSE]
    packages <- .json_objects(list(
      name = .json_strings(rows[, "Package"]),
      version = .json_strings(rows[, "Version"]),
      loaded = .json_booleans(rows[, "Package"] %in% .packages()),
      isBase = .json_booleans(rows[, "Package"] %in% .base_packages())
    ))
    list(path = path, packages = .json_array(packages))
  })
}

# Cheap enough to take after every evaluation: no package's description is read.
packages_state <- function() {
  paths <- paste(.libPaths(), collapse = ";")
  list(
    attach = paste(search(), collapse = ";"),
    installed = .or_else(paste0(paths, "#", length(list.dirs(.libPaths(), recursive = FALSE))), paths)
  )
}

broadcast_packages_if_changed <- function() {
  state <- packages_state()
  signature <- paste0(state$installed, "||", state$attach)
  previous <- .tervik_env$pkg_fingerprint %||% ""
  if (signature == previous) return(invisible())
  .tervik_env$pkg_fingerprint <- signature
  if (!startsWith(previous, paste0(state$installed, "||"))) {
    .tervik_env$packages_cache <- .tervik_env$plain_classes <- NULL
  }
  broadcast_system(list(type = "packages", data = list(libraries = build_libraries_list())))
}

handle_packages_list <- function() {
  .success_response(libraries = build_libraries_list())
}

handle_packages_load <- function(body) {
  name <- body[["name"]]
  if (!.is_text(name)) return(error_response("Package name required"))
  .ok_or_error({
    withCallingHandlers(
      library(name, character.only = TRUE),
      message = function(m) {
        broadcast_console(sub("\n$", "", paste(conditionMessage(m), collapse = "")))
        tryInvokeRestart("muffleMessage")
      },
      warning = function(w) {
        .warn_in_console(conditionMessage(w))
        tryInvokeRestart("muffleWarning")
      }
    )
    .tervik_env$packages_cache <- NULL
  })
}

handle_packages_unload <- function(body) {
  name <- body[["name"]]
  if (!.is_text(name)) return(error_response("Package name required"))
  if (name %in% .base_packages()) return(error_response("Cannot unload base package"))
  .ok_or_error({
    # The server runs on these two; they can leave the search path but must stay loaded.
    detach(paste0("package:", name), character.only = TRUE, unload = !name %in% c("httpuv", "later"))
    .tervik_env$packages_cache <- NULL
  })
}

# install.packages() offers this only to an interactive R, and refuses to install without it.
.ensure_writable_library <- function(libraries = .libPaths()) {
  if (any(file.access(libraries, 2L) == 0L)) return(invisible())
  personal <- strsplit(Sys.getenv("R_LIBS_USER"), .Platform$path.sep, fixed = TRUE)[[1L]][1L]
  # R's own way to say that the user wants none.
  if (!.is_text(personal) || personal == "NULL") return(invisible())
  dir.create(personal, showWarnings = FALSE, recursive = TRUE)
  .libPaths(c(personal, .libPaths()))
}

handle_packages_addlibpath <- function(body) {
  path <- .required(body, "path")
  dir.create(path, showWarnings = FALSE, recursive = TRUE)
  # Only a path that exists is made absolute.
  path <- normalizePath(path, winslash = "/", mustWork = FALSE)
  if (!dir.exists(path)) return(error_response(paste("Failed to create directory:", path)))
  .libPaths(unique(c(path, .libPaths())))
  tryCatch(.persist_library_path(path), error = function(e) {
    .warn_in_console("Could not persist library path to .Rprofile: ", conditionMessage(e))
  })
  .tervik_env$packages_cache <- NULL
  .success_response(path = path, libPaths = as.list(.libPaths()))
}

.PROFILE_MARKERS <- c("## Tervik:libpaths:begin", "## Tervik:libpaths:end")

.string_literals <- function(x) encodeString(x, quote = '"')

.persist_library_path <- function(path) {
  profile <- path.expand("~/.Rprofile")
  lines <- if (file.exists(profile)) .warning_as_error(readLines(profile, warn = FALSE)) else character()
  updated <- .profile_with_library_path(lines, path)
  .replace_file(profile, function(file) writeLines(updated, file, useBytes = TRUE))
}

.profile_with_library_path <- function(lines, path) {
  begin <- which(lines == .PROFILE_MARKERS[[1L]])
  end <- which(lines == .PROFILE_MARKERS[[2L]])
  if (length(begin) != 1L || length(end) != 1L || begin > end) {
    return(c(lines, if (length(lines) > 0L) "", .library_paths_block(path)))
  }
  block <- lines[begin:end]
  literals <- regmatches(block, regexpr('"([^"\\\\]|\\\\.)*"', block))
  managed <- vapply(literals, str2lang, "", USE.NAMES = FALSE)
  c(lines[seq_len(begin - 1L)], .library_paths_block(union(managed, path)), lines[-seq_len(end)])
}

.library_paths_block <- function(paths) {
  c(
    .PROFILE_MARKERS[[1L]],
    "local({",
    "  paths <- c(",
    paste0("    ", .string_literals(paths), c(rep(",", length(paths) - 1L), "")),
    "  )",
    "  .libPaths(unique(c(paths, .libPaths())))",
    "})",
    .PROFILE_MARKERS[[2L]]
  )
}

# available.packages() answers a repository that it can't reach with a warning and no rows.
.cran_index <- function() {
  warned <- NULL
  index <- withCallingHandlers(
    utils::available.packages(repos = CRAN_REPOSITORY, fields = "Title"),
    warning = function(w) {
      warned <<- conditionMessage(w)
      tryInvokeRestart("muffleWarning")
    }
  )
  if (nrow(index) == 0L && !is.null(warned)) stop(warned)
  index
}

handle_packages_cran_list <- function() {
  tryCatch(
    {
      if (is.null(.tervik_env$cran_pkg_cache)) {
        index <- .cran_index()
        titles <- replace(index[, "Title"], is.na(index[, "Title"]), "")
        .tervik_env$cran_pkg_cache <- data.frame(name = unname(index[, "Package"]), title = unname(titles))
      }
      .success_response(packages = .tervik_env$cran_pkg_cache)
    },
    error = function(e) .cran_list_failure(conditionMessage(e)),
    interrupt = function(i) .cran_list_failure("Interrupted")
  )
}

.cran_list_failure <- function(message) json_response(list(success = FALSE, error = message, packages = list()))

handle_packages_check_version <- function(body) {
  .reply_or_error({
    name <- .required(body, "name")
    folder <- find.package(name, lib.loc = if (.is_text(body[["libPath"]])) body[["libPath"]] else .libPaths())
    installed <- read.dcf(file.path(folder, "DESCRIPTION"), "Version")[[1L]]
    cran <- .or_else(.cran_index()[[name, "Version"]])
    up_to_date <- !is.null(cran) && package_version(installed) >= package_version(cran)
    .success_response(installed = installed, cran = cran, upToDate = up_to_date)
  })
}
