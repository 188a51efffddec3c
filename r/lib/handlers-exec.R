# Evaluating the user's code, and rendering plots for export and preview.
# Callers read failures from the body, so they are answered with status 200.

handle_session_init <- function() {
  profile_error <- .tervik_env$profile_error
  # A reloaded page asks again, and has been told.
  .tervik_env$profile_error <- NULL
  .success_response(
    systemNames = as.list(.tervik_env$system_names), functionsScript = .tervik_env$functions_script,
    profileError = profile_error, repository = CRAN_REPOSITORY, widgets = as.list(names(.tervik_env$widgets))
  )
}

# The full path of a file that need not exist yet.
handle_resolve_path <- function(body) {
  .reply_or_error(status = 200L, {
    path <- .required(body, "path")
    expanded <- path.expand(path)
    if (expanded == path) expanded <- file.path(getwd() %||% stop("R's working folder no longer exists"), path)
    .success_response(path = expanded)
  })
}

# Whether a condition of generated code, which only reads, is TRUE, and what it says meanwhile.
handle_condition <- function(body) {
  notes <- character()
  take_note <- function(m) notes <<- c(notes, conditionMessage(m))
  .reply_or_error(status = 200L, {
    condition <- .parse_code(.required(body, "condition"))
    .without_trace(value <- withCallingHandlers(eval(condition, new.env(parent = globalenv())), message = take_note))
    .success_response(holds = isTRUE(value), notes = as.list(notes))
  })
}

# An interrupt ends the user's code, never the clearing up behind it.
handle_execute <- function(body) {
  # Code that waits for events itself, as a Shiny app does, lets this request in and then goes on.
  if (.console()$is_capturing()) on.exit(.console()$capture())
  suspendInterrupts({
    failure <- .failure_of(.evaluate(.required(body, "code")))
    # A limit that the code has left in force would end whatever runs when it is up.
    setTimeLimit(transient = TRUE)
    output <- .console()$release()
    .rebind_missing_system_names()
    .failure_of(.send_changed_plots())
    if (!is.null(failure)) .failure_of(.revive_capture_device())
    .failure_of(.revive_loaded())
    .failure_of(broadcast_env_if_changed())
    .failure_of(broadcast_packages_if_changed())
    if (is.null(failure)) return(.success_response(output = output))
    message <- .valid_utf8(paste(conditionMessage(failure), collapse = "\n"))
    report <- .report_with_call(message, conditionCall(failure))
    # A reloaded page gets no reply, but messages.
    if (!is.null(body[["page"]])) {
      broadcast_system(list(type = "failure", text = report %||% message, data = body["page"]))
    }
    json_response(c(list(success = FALSE, error = message, output = output), report = report))
  })
}

# The error, or whatever else ended `expr`, as an error; else NULL.
.failure_of <- function(expr) {
  tryCatch(
    # stop() with a condition that is no error, such as a caught warning, prints it and leaves by "abort".
    withRestarts(abort = function() simpleError("Execution was aborted"), {
      allowInterrupts(expr)
      NULL
    }),
    error = identity,
    interrupt = function(i) simpleError("Interrupted")
  )
}

# What R's own prompt says of an error that has a call, else NULL.
.report_with_call <- function(message, call) {
  if (!is.call(call) || .is_top_level_call(call)) return(NULL)
  start <- paste("Error in", .first_line_of_call(call), ": ")
  is_long <- nchar(paste0(start, sub("\n.*", "", message)), "width") > 73L
  paste0(start, if (is_long) "\n  ", message)
}

# A call may hold the text of a whole file.
.first_line_of_call <- function(call) substr(trimws(deparse(call, nlines = 1L)), 1L, 200L)

.parse_code <- function(code) {
  tryCatch(
    # R's parser refuses carriage returns on Linux.
    parse(text = gsub("\r\n?", "\n", code), keep.source = TRUE, encoding = "UTF-8"),
    # Without the call, which is ours.
    error = function(e) stop(conditionMessage(e), call. = FALSE)
  )
}

.evaluate <- function(code) {
  expressions <- .parse_code(code)
  withCallingHandlers(simpleMessage = .relay_message, warning = .relay_warning, error = .relay_error, {
    for (i in seq_along(expressions)) {
      if (any(c("dev.off", "graphics.off") %in% all.names(expressions[i]))) .send_changed_plots()
      .console()$capture()
      .tervik_env$warnings <- NULL
      # As R's prompt does: a limit counts anew for each expression, and a transient one ends with its own.
      do.call(setTimeLimit, c(list(transient = TRUE), .tervik_env$time_limit))
      # `.is_top_level_call` knows this call by its text.
      result <- withVisible(eval(expressions[[i]], globalenv()))
      .set_locked(".Last.value", result$value, baseenv())
      if (result$visible) .print_value(result$value)
      .rebind_missing_system_names()
      .console()$flush()
    }
  })
}

.print_value <- function(value) {
  # What an argument without a default holds, as in formals(f)$x, can't be passed to print().
  if (identical(value, quote(expr = ))) return(cat("\n"))
  widget <- .as_htmlwidget(value)
  # Its package may have a print method of its own, which asks whether R is interactive.
  if (!is.null(widget)) return(print(widget, view = TRUE))
  # `:=` returns visibly and leaves a note not to print, which data.table reads only at the real prompt.
  if (inherits(value, "data.table") && isNamespaceLoaded("data.table") && !data.table::shouldPrint(value)) return()
  .dispatch_globally(if (isS4(value)) methods::show else print, value)
}

# The sink would catch messages too, but only once their line is finished.
.relay_message <- function(condition) {
  restart <- findRestart("muffleMessage")
  if (is.null(restart)) return()
  .console()$show_condition(paste(conditionMessage(condition), collapse = ""))
  invokeRestart(restart)
}

.relay_warning <- function(condition) {
  restart <- findRestart("muffleWarning")
  level <- getOption("warn", 0L)
  # From level 2 on, R turns the warning into an error.
  if (is.null(restart) || level >= 2L) return()
  if (level < 0L) invokeRestart(restart)
  message <- paste(conditionMessage(condition), collapse = "")
  call <- conditionCall(condition)
  if (.is_top_level_call(call)) call <- NULL
  if (level == 0L) .note_warning(message, call)
  place <- if (is.null(call)) "" else paste0(" in ", .first_line_of_call(call))
  .console()$show_condition(paste0("Warning", place, ": ", message, "\n"))
  invokeRestart(restart)
}

# For warnings(), which has those of the last top-level expression that warned.
.note_warning <- function(message, call) {
  if (length(.tervik_env$warnings) >= getOption("nwarnings", 50L)) return()
  .tervik_env$warnings <- c(.tervik_env$warnings, structure(list(call), names = message))
  if (!exists("last.warning", envir = baseenv())) .make_last_warning()
  assign("last.warning", .tervik_env$warnings, envir = baseenv())
}

# Only R itself can make this variable, which it does when its prompt first shows a warning.
.make_last_warning <- function() {
  shown <- getConnection(.sink_number("message"))
  unseen <- file(nullfile(), "w")
  on.exit(close(unseen))
  .sink(unseen, type = "message")
  .Internal(.dfltWarn("", NULL))
  .Internal(printDeferredWarnings())
  .sink(shown, type = "message")
}

.is_top_level_call <- function(call) identical(call, quote(eval(expressions[[i]], globalenv())))

# A caught error that is passed on with message(e) or warning(e) doesn't end the evaluation, though
# any tryCatch(error = ) around it, ours too, would take it for one that does.
.relay_error <- function(condition) {
  calls <- sys.calls()
  for (n in rev(seq_along(calls))) {
    is_passed_on_by <- function(f) identical(sys.function(n), f) && identical(sys.frame(n)$cond, condition)
    if (is_passed_on_by(message)) .relay_message(condition)
    if (is_passed_on_by(warning)) .relay_warning(condition)
  }
  .tervik_env$traceback <- .users_calls(calls[-length(calls)])
}

# The calls between the top level and the signalling of an error, innermost first.
.users_calls <- function(calls) {
  calls <- calls[-seq_len(max(0L, which(vapply(calls, .is_top_level_call, NA))))]
  signalling <- vapply(calls, function(call) identical(call[[1L]], quote(.handleSimpleError)), NA)
  rev(calls[cumsum(signalling) == 0L])
}

handle_plot_export <- function(body) {
  .reply_or_error(status = 200L, {
    plot <- .tervik_env$last_plot %||% stop("No plot to export")
    format <- .required(body, "format")
    if (!format %in% names(.PLOT_DEVICES)) stop("Unknown format: ", format)
    size <- lapply(c(width = "widthPx", height = "heightPx", dpi = "dpi"), function(field) {
      value <- .required(body, field)
      if (is.numeric(value) && value > 0) value else stop(field, " must be a positive number")
    })
    .success_response(data = .base64(.render_plot(function() grDevices::replayPlot(plot), format, size)))
  })
}

handle_plot_preview <- function(body) {
  .reply_or_error(status = 200L, {
    expressions <- .parse_code(.required(body, "code"))
    bytes <- .render_plot(function() {
      .without_trace(.until_time(body$until %||% Inf, {
        result <- withVisible(eval(expressions, new.env(parent = globalenv())))
        if (result$visible) .dispatch_globally(print, result$value)
      }))
    })
    .success_response(data = .png_address(bytes))
  })
}

# Ends `expr` with an error at `end`, a time in milliseconds. R's own limit strikes once, and ggplot2 makes a warning
# of an error inside a statistic: then that warning ends it.
.until_time <- function(end, expr) {
  seconds_left <- function() end / 1000 - as.numeric(Sys.time())
  give_up <- function(condition) if (seconds_left() <= 0) stop("This takes too long to draw", call. = FALSE)
  give_up()
  # Left in force, even a transient limit would end the user's next evaluation.
  on.exit(setTimeLimit(transient = TRUE))
  setTimeLimit(elapsed = max(seconds_left(), 0.001), transient = TRUE)
  withCallingHandlers(expr, error = give_up, warning = give_up)
}

# Evaluates `expr` without a word on the console and without using up the user's random numbers.
.without_trace <- function(expr) {
  seed <- globalenv()$.Random.seed
  on.exit(if (!is.null(seed)) assign(".Random.seed", seed, envir = globalenv()))
  utils::capture.output(invisible(suppressMessages(suppressWarnings(expr))))
}
