# The R half of the set-up: Rscript library.R <command> <argument>...

arguments <- commandArgs(trailingOnly = TRUE)

answer <- function(key, value) cat("tervik\t", key, "\t", value, "\n", sep = "")

personal_library <- function() path.expand(strsplit(Sys.getenv("R_LIBS_USER"), .Platform$path.sep)[[1]][1])

# Where new packages go: R's first library, or the personal one when that is read-only.
target_library <- function() {
  first <- .libPaths()[1]
  if (file.access(first, 2) == 0) first else personal_library()
}

# The user's own choice of repository, else the one that the server uses.
repositories <- function() {
  chosen <- getOption("repos")
  if (length(chosen) > 0 && !"@CRAN@" %in% chosen && Sys.getenv("TERVIK_CRAN") == "") return(chosen)
  server <- new.env()
  sys.source("r/lib/util-core.R", server)
  server$CRAN_REPOSITORY
}

version_of <- function(name) tryCatch(format(packageVersion(name)), error = function(e) "")

# Gives the log of each build, by package.
build <- function(names, library) {
  logs <- tempfile()
  cores <- as.integer(Sys.getenv("TERVIK_CORES"))
  install.packages(names, library, repos = repositories(), Ncpus = cores, keep_outputs = logs)
  files <- list.files(logs, full.names = TRUE)
  stats::setNames(lapply(files, readLines, warn = FALSE), sub("[.]out$", "", basename(files)))
}

# The installed packages that lack what another one imports from them. It may have asked for no version, and R compares
# nothing else.
blamed_in <- function(log) {
  unique(unlist(regmatches(log, gregexpr("(?<=exported by 'namespace:)[^']+", log, perl = TRUE))))
}

commands <- list(
  describe = function(names) {
    answer(":home", R.home())
    answer(":target", target_library())
    answer(":libraries", paste(unique(c(.libPaths(), personal_library())), collapse = .Platform$path.sep))
    for (name in names) answer(name, version_of(name))
  },
  loadable = function(names) {
    for (name in names) if (suppressMessages(requireNamespace(name, quietly = TRUE))) answer(name, version_of(name))
  },
  offered = function(names) {
    offered <- available.packages(repos = repositories())
    for (name in intersect(names, rownames(offered))) answer(name, offered[name, "Version"])
  },
  # The first argument is the library.
  install = function(arguments) {
    library <- arguments[1]
    dir.create(library, recursive = TRUE, showWarnings = FALSE)
    .libPaths(c(library, .libPaths()))
    options(timeout = 600)
    wanted <- arguments[-1]
    renewed <- character()
    while (length(wanted) > 0) {
      logs <- build(wanted, library)
      is_done <- vapply(logs, function(lines) any(startsWith(lines, "* DONE")), NA)
      too_old <- setdiff(blamed_in(unlist(logs[!is_done])), renewed)
      renewed <- c(renewed, too_old)
      wanted <- if (length(too_old) > 0) c(too_old, setdiff(wanted, names(logs)[is_done]))
    }
  }
)

invisible(commands[[arguments[1]]](arguments[-1]))
