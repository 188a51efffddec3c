# The R session server: `Rscript server.R`, with the access token in TERVIK_TOKEN. It ends with the
# process that TERVIK_SHELL_PID names, if any.
#
# .GlobalEnv belongs to the user, who may empty it or shadow any name in it. So the modules are
# sourced twice: into .GlobalEnv, for the code that the window generates, and into a private
# environment, from which the server itself runs. That one sees nothing but base R, which is why
# the modules call everything else with its package prefix.

local(envir = new.env(parent = baseenv()), {
  use_utf8 <- function() {
    for (locale in c("C.UTF-8", "en_US.UTF-8", "UTF-8", ".UTF-8")) {
      if (l10n_info()[["UTF-8"]]) break
      suppressWarnings(Sys.setlocale("LC_CTYPE", locale))
    }
  }

  new_state <- function(token) {
    list2env(parent = emptyenv(), list(
      access_token = token, functions_script = file.path(script_folder(), "functions.R"),
      profile_error = getOption("tervik.profile.error"),
      ws_clients = list(), ws_seq = 0L, message_seq = 0L,
      packages_cache = NULL, cran_pkg_cache = NULL, pkg_fingerprint = NULL,
      install_jobs = list(), job_seq = 0L,
      last_plot = NULL, last_capture_file = NULL, capture_devices = list(),
      widgets = list(),
      db_conns = list(), tvik_proxies = list(),
      env_fingerprint = NULL, sent_objects = list(),
      raster_layers = list(), raster_tile_cache = NULL, raster_tile_keys = character()
    ))
  }

  script_folder <- function() {
    argument <- grep("^--file=", commandArgs(), value = TRUE)
    if (length(argument) == 0L) return(getwd())
    # Rscript passes the blanks of a path as "~+~".
    dirname(normalizePath(gsub("~+~", " ", sub("^--file=", "", argument[[1L]]), fixed = TRUE)))
  }

  source_modules <- function(folder, environments) {
    for (file in list.files(folder, pattern = "\\.R$", full.names = TRUE)) {
      definitions <- parse(file, keep.source = FALSE, encoding = "UTF-8")
      for (envir in environments) eval(definitions, envir)
    }
  }

  listen <- function(app) {
    # Browsers refuse to go to 10080.
    for (port in setdiff(sample(10000:19999, 100L), 10080L)) {
      server <- tryCatch(httpuv::startServer("127.0.0.1", port, app, quiet = TRUE), error = function(e) NULL)
      if (!is.null(server)) return(port)
    }
    NULL
  }

  shell_pid <- as.integer(Sys.getenv("TERVIK_SHELL_PID", NA))
  Sys.unsetenv("TERVIK_SHELL_PID")

  serve_next <- function() {
    # A shell that was killed couldn't stop us, and we would keep its databases locked.
    if (!is.na(shell_pid) && is.na(tools::psnice(shell_pid))) quit(save = "no", runLast = FALSE)
    # httpuv keeps each request's body there: after unlink(tempdir(), TRUE) no code would get through.
    if (!dir.exists(tempdir())) dir.create(tempdir(), mode = "0700")
    # R's own help server answers only while R sleeps.
    if (!later::run_now(0.05, all = FALSE)) Sys.sleep(0.001)
  }

  announce <- function(...) {
    cat(..., "\n", sep = "")
    flush(stdout())
  }

  # Left in force, the handler of profile.R would hide a failed start.
  if ("tervik.profile.error" %in% names(getOption("error"))) options(error = NULL)

  use_utf8()
  suppressPackageStartupMessages({
    library(httpuv)
    library(jsonlite)
  })

  state <- new_state(Sys.getenv("TERVIK_TOKEN"))
  Sys.unsetenv("TERVIK_TOKEN")
  # Roomy, because every base function that the server calls is looked for here first.
  private <- new.env(parent = baseenv(), size = 4096L)
  private$.tervik_env <- state
  # R calls it where a function such as length() first meets a new S4 method. Not found, the method is ignored for good.
  private$getGeneric <- methods::getGeneric
  # Visible from .GlobalEnv, but not in it: save.image() would write the token into the user's file.
  assign(".tervik_env", state, envir = as.environment("Autoloads"))

  folder <- script_folder()
  source_modules(file.path(folder, "lib"), list(globalenv(), private))
  private$.install_hooks()
  # Where R was started, unless the user's profile has chosen a folder.
  start_folders <- normalizePath(c(folder, Sys.getenv("PWD")), "/", mustWork = FALSE)
  if (normalizePath(".", "/") %in% start_folders) try(setwd("~"), silent = TRUE)

  # At R's prompt the first frame is that of source(), in which old scripts look for their own folder.
  makeActiveBinding("ofile", env = sys.frame(1L), function() {
    # Between them stands .GlobalEnv, where the user may have an `ofile` too.
    for (frame in sys.frames()[-1L]) if (!identical(frame, globalenv()) && !is.null(frame$ofile)) return(frame$ofile)
  })

  port <- listen(list(call = private$route, onWSOpen = private$ws_handler))
  if (is.null(port)) {
    announce("TERVIK_ERROR: Could not bind to any port in range 10000-19999")
    quit(save = "no", status = 1L)
  }

  # Interrupts are let in only where they are caught, so that none falls between two rounds.
  suspendInterrupts({
    announce("TERVIK_PORT:", port)
    announce("TERVIK_TEMP:", normalizePath(tempdir()))
    announce("TERVIK_READY")
    announce("[Tervik] R server listening on http://127.0.0.1:", port)
    private$.record_system_names()
    repeat {
      tryCatch(allowInterrupts(serve_next()), error = function(e) NULL, interrupt = function(i) NULL)
    }
  })
})
