# Some of R's functions count on its own console, its windows or a terminal, or would meet what the server has set up.
# Here they get a hook or another body.

# From this size on a text is written past the tap, see util-console.
.LARGE_TEXT_BYTES <- 20000

.install_base_hooks <- function() {
  # Progress bars and pauses: no tap hears of an unfinished line.
  flush <- function(frame) .console()$flush()
  .hook_into("utils", "flush.console", flush)
  .hook_into("base", "Sys.sleep", flush)
  # Only where it shows: a loop that writes into a file should pay nothing for the console.
  flush_if_due <- function(frame) .console()$flush_if_due()
  is_shown <- function(con) bquote(is.integer(.(con)) && (.(con) == stdout() || .(con) == stderr()))
  result <- quote(invisible(.value))
  .hook_behind("base", "cat", flush_if_due, bquote(identical(file, "") || .(is_shown(quote(file)))), result)
  .hook_behind("base", "writeLines", flush_if_due, is_shown(quote(con)), result)

  bypass_tap <- function(frame) .console()$bypass_tap(frame)
  .hook_into("base", "cat", bypass_tap, when = bquote(
    identical(file, "") && length(.parts <- list(...)) && utils::object.size(.parts) > .(.LARGE_TEXT_BYTES)
  ))
  .hook_into("base", "writeLines", bypass_tap, when = bquote(
    is.character(text) && is.integer(con) && con == stdout() && utils::object.size(text) > .(.LARGE_TEXT_BYTES)
  ))

  .hide_own_sinks()
  .hide_system_names()

  # R notes the calls of an error only when that reaches its prompt.
  .hook_into("base", "traceback", function(frame) frame$x <- .tervik_env$traceback, when = quote(is.null(x)))

  # R's own would switch single-stepping on for good: every later loop would print its steps.
  .set_locked("browser", .no_browser, baseenv())

  # R crashes in its search for the calls to leave out of a profile, which profvis() asks for.
  .hook_into("utils", "Rprof", function(frame) frame$filter.callframes <- FALSE)

  # Old scripts go to the folder of the file that Rscript runs, and would read and write in ours.
  .hook_behind("base", "commandArgs", function(frame) {
    frame$.value <- grep("^--file=", frame$.value, value = TRUE, invert = TRUE)
  })

  # Only R's own prompt can set a lasting limit anew.
  .hook_behind("base", "setTimeLimit", result = quote(invisible(.value)), function(frame) {
    if (!isTRUE(frame$transient)) .tervik_env$time_limit <- list(cpu = frame$cpu, elapsed = frame$elapsed)
  })

  .replace_frozen_windows()

  if (.Platform$OS.type != "unix") return(invisible())
  # Without a terminal R would take whatever its memory holds for the answer.
  .rewrite_function("base", "file.choose", function(original) quote(
    stop("R can't ask for a file here. Write its path in quotes, or use Load Data in the toolbar.", call. = FALSE)
  ))
  .hook_commands()
}

.no_browser <- local(envir = baseenv(), function(text = "", condition = NULL, expr = TRUE, skipCalls = 0L) {
  if (isTRUE(expr)) message("browser() can't stop here: R runs non-interactively.")
  invisible()
})

# R answers a window of its own only while it waits at its prompt, and closing a hung one ends R. The spreadsheet of
# fix() and data.entry() waits by itself.
.replace_frozen_windows <- function() {
  instead <- function(package, name, hook, when = TRUE) {
    .rewrite_function(package, name, function(original) quote(invisible()))
    .hook_into(package, name, hook, when)
  }
  instead("utils", "View", function(frame) {
    name <- eval(quote(substitute(x)), frame)
    place <- .place_of_table(frame$x, name)
    if (!is.null(place)) {
      class <- if (inherits(frame$x, "tbl_dbi")) "tbl_dbi" else .first_class(frame$x)
      return(broadcast_system(list(type = "view", data = list(name = as.character(name), env = place, class = class))))
    }
    cat("To see a table, right-click it in the Environment panel and choose View/Edit.\n")
  }, when = .once_known("x"))
  for (name in c("x11", "X11")) instead("grDevices", name, function(frame) .open_capture_device())
}

# Where the window finds the table `x` by that name: the workspace or an attached package, else NULL.
.place_of_table <- function(x, name) {
  if (!is.name(name) || !(is.data.frame(x) || is.matrix(x) || inherits(x, "tbl_dbi"))) return(NULL)
  holds_it <- function(place) identical(get0(as.character(name), as.environment(place), inherits = FALSE), x)
  Find(holds_it, grep("^([.]GlobalEnv$|package:)", search(), value = TRUE))
}

# Scripts begin by popping all sinks or closing all connections, and would print into the void from there on.
.hide_own_sinks <- function() {
  .hook_behind("base", "sink.number", function(frame) frame$.value <- .console()$users_sinks(frame$type))
  # The argument's own code may print.
  .hook_into("base", "sink", when = .once_known("file"), function(frame) {
    is_for_messages <- identical(pmatch(frame$type, c("output", "message")), 2L)
    if (is_for_messages || (is.null(frame$file) && .console()$users_sinks() == 0L)) .console()$step_aside(frame)
  })
  .hook_into("base", "closeAllConnections", function(frame) {
    for (i in seq_len(.console()$users_sinks())) .sink()
    .console()$step_aside(frame)
  })
}

# Gives a function of R a hook like the one plot.new() has: `hook` gets the frame of each call in which
# `when` holds. It is looked up by name, so that a copy of the function works in another R process too.
.hook_into <- function(package, name, hook, when = TRUE) {
  hook_name <- paste0("tervik.before.", name)
  setHook(hook_name, hook)
  .rewrite_function(package, name, function(original) bquote({
    if (.(when)) for (.hook in getHook(.(hook_name))) .hook(environment())
    .(original)
  }))
}

# The same for the end of a call. The hook finds the call's value as `.value` in the frame, and may change it. `result`
# returns it, visibly or not.
.hook_behind <- function(package, name, hook, when = TRUE, result = quote(.value)) {
  hook_name <- paste0("tervik.after.", name)
  setHook(hook_name, hook)
  .rewrite_function(package, name, function(original) bquote({
    if (!.(when)) return(.(original))
    .value <- .(original)
    for (.hook in getHook(.(hook_name))) .hook(environment())
    .(result)
  }))
}

# For `when`: evaluates arguments before the hook does, whose call an error would name.
.once_known <- function(arguments) as.call(c(as.name("{"), lapply(arguments, as.name), TRUE))

.rewrite_function <- function(package, name, new_body) {
  original <- get(name, envir = asNamespace(package))
  f <- original
  body(f) <- new_body(body(f))
  # Printed, it reads as R's own.
  source <- attr(original, "srcref")
  attr(f, "srcref") <- source %||% attr(eval(parse(text = deparse(original), keep.source = TRUE)), "srcref")
  .set_locked(name, f, asNamespace(package))
  if (package %in% .packages()) .set_locked(name, f, as.environment(paste0("package:", package)))
}
