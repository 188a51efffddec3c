# The commands that R runs. They write to the process's own output, which only the shell's log sees.

.INTERRUPTED_STATUS <- 130L

.hook_commands <- function() {
  setHook("tervik.command.warning", .quote_as_given)
  .hook_command("system", "command", is_read = quote(isTRUE(intern)))
  .hook_command("system2", "env", is_read = quote(isTRUE(stdout) || isTRUE(stderr)))
  .hook_into("utils", "install.packages", function(frame) frame$system2 <- .run_visibly)
}

# `argument` names the text with which the command line begins, `is_read` tells whether R takes the output itself.
.hook_command <- function(name, argument, is_read) {
  # As withCallingHandlers() does it, which would name itself as the call that warned or failed. A copy of the function
  # in another R process finds no hook.
  .rewrite_function("base", name, function(original) bquote({
    if (length(.hook <- getHook("tervik.command.warning")) > 0L) {
      .Internal(.addCondHands("warning", .hook, environment(), NULL, TRUE))
    }
    .(original)
  }))
  .hook_behind("base", name, .raise_command_interrupt, result = bquote(if (.(is_read)) .value else invisible(.value)))
  redirect <- function(frame) .redirect_command(frame, argument, eval(is_read, frame))
  # These may run commands of their own, as Sys.which() does.
  first <- intersect(c("command", "args", "env", "input"), names(formals(name)))
  .hook_into("base", name, redirect, when = .once_known(first))
}

.redirect_command <- function(frame, argument, is_read) {
  start <- frame[[argument]]
  if (!isTRUE(frame$wait) || !is.character(start)) return(invisible())
  file <- .console()$file_for_command(if (is_read) "stderr" else "stdout")
  if (is.null(file)) return(invisible())
  # R ignores an interrupt while it waits for a command, so the command has to tell of it.
  prefix <- if (is_read) "exec 2>%s;" else paste0("exec >%s 2>&1; trap 'exit ", .INTERRUPTED_STATUS, "' INT;")
  .tervik_env$command_prefix <- sprintf(prefix, shQuote(file))
  frame[[argument]] <- paste(c(.tervik_env$command_prefix, start), collapse = " ")
}

# R's warnings name the command that it ran.
.quote_as_given <- function(warning) {
  prefix <- .tervik_env$command_prefix
  if (is.null(prefix) || !isTRUE(grepl(prefix, warning$message, fixed = TRUE))) return(invisible())
  warning$message <- sub(paste0(prefix, " "), "", warning$message, fixed = TRUE)
  warning(warning)
  invokeRestart("muffleWarning")
}

.raise_command_interrupt <- function(frame) {
  if (!identical(frame$.value, .INTERRUPTED_STATUS)) return(invisible())
  signalCondition(structure(list(), class = c("interrupt", "condition")))
}

# system2() for what takes minutes: R can't look at a command's output while it waits for it.
.run_visibly <- function(command, args, stdout = "", ..., env = character(), timeout = 0) {
  if (!identical(stdout, "") || timeout > 0) return(system2(command, args, stdout, ..., env = env, timeout = timeout))
  output <- pipe(paste(c(env, shQuote(command), args, "2>&1"), collapse = " "), "r")
  on.exit(close(output))
  while (length(line <- readLines(output, 1L, warn = FALSE)) > 0L) writeLines(line)
  on.exit()
  close(output)
}
