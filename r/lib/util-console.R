# Live console output of an evaluation.
#
# R can't watch a sink while it evaluates. But a text connection assigns its variable anew for every
# finished line, and when that variable is an active binding, its function runs right then.

# A text connection copies all its lines for each new one, so it is replaced when it has this many.
.LINES_PER_CONNECTION <- 200L

# Lines are sent at once until a flood has used up the burst; then they are collected. No timer can
# run during an evaluation, so a line that is held back waits for the next.
.MESSAGE_BURST <- 100
.MESSAGES_PER_SECOND <- 25

# Collects pieces of text into "stdout" and "stderr" messages, in their order.
.new_outbox <- function() {
  pieces <- character()
  count <- 0L
  kind <- "stdout"
  printed <- list()
  due <- 0

  send <- function() {
    if (count == 0L) return(invisible())
    text <- paste(pieces[seq_len(count)], collapse = "")
    count <<- 0L
    if (kind == "stdout") printed[[length(printed) + 1L]] <<- text
    due <<- max(due, unclass(Sys.time()) - .MESSAGE_BURST / .MESSAGES_PER_SECOND) + 1 / .MESSAGES_PER_SECOND
    broadcast_console(text, kind)
  }

  add <- function(type, text, end = "") {
    if (type != kind) {
      send()
      kind <<- type
    }
    count <<- count + 2L
    pieces[count - 1L] <<- text
    pieces[count] <<- end
    if (unclass(Sys.time()) >= due) send()
  }

  take_printed <- function() {
    on.exit({
      printed <<- list()
      due <<- 0
    })
    paste(unlist(printed), collapse = "")
  }

  list(add = add, send = send, take_printed = take_printed)
}

# A text connection that hands on what is written to it. `before_line` hears of its first
# line, and of every line once it is full.
.new_tap <- function(type, outbox, before_line) {
  # The connection doesn't protect its lines from the garbage collector: this reference does.
  lines <- character()
  is_forced <- FALSE
  add <- outbox$add

  holder <- new.env()
  makeActiveBinding("text", env = holder, function(value) {
    if (missing(value)) return(lines)
    lines <<- value
    n <- length(value)
    if (n == 0L) return()
    if (is_forced) return(add(type, value[[n]]))
    if (n == 1L || n >= .LINES_PER_CONNECTION) before_line(con, n)
    add(type, value[[n]], "\n")
  })
  con <- eval(as.call(list(textConnection, "text", "w", local = TRUE)), holder)

  # closeAllConnections() closes this one too, and its number is then given to another.
  is_open <- function() {
    con %in% getAllConnections() && identical(attr(getConnection(con), "conn_id"), attr(con, "conn_id"))
  }

  # The connection gives up an unfinished line only when the line ends, so we end it.
  pass_unfinished <- function() {
    if (!is_open() || !isIncomplete(con)) return(invisible())
    is_forced <<- TRUE
    on.exit(is_forced <<- FALSE)
    writeLines("", con)
  }

  dispose <- function() {
    pass_unfinished()
    if (is_open()) close(con)
  }

  list(con = con, is_open = is_open, pass_unfinished = pass_unfinished, dispose = dispose)
}

# Diverts "stdout" or "stderr" into the outbox. A sink that the user's code set up stays in force,
# also from one evaluation to the next.
.new_diversion <- function(type, outbox) {
  sink_type <- if (type == "stdout") "output" else "message"
  current <- NULL
  # The call that filled a connection may still be writing to it, so it is closed one turn later.
  retired <- NULL

  is_undiverted <- function() if (type == "stdout") sink.number() == 0L else sink.number("message") == 2L

  is_in_force <- function() {
    if (is.null(current) || !current$is_open()) return(FALSE)
    if (type == "stdout") sink.number() == 1L && stdout() == current$con else sink.number("message") == current$con
  }

  divert <- function() {
    if (!is.null(retired)) retired$dispose()
    retired <<- current
    current <<- .new_tap(type, outbox, before_line)
    sink(current$con, type = sink_type)
  }

  before_line <- function(con, n) {
    if (n == 1L) {
      if (!is.null(retired) && con != retired$con) retired$pass_unfinished()
    } else if (con == current$con && is_in_force()) {
      sink(type = sink_type)
      divert()
    }
  }

  pass_unfinished <- function() {
    if (!is.null(retired)) retired$pass_unfinished()
    if (!is.null(current)) current$pass_unfinished()
  }

  release <- function() {
    pass_unfinished()
    if (is_in_force()) sink(type = sink_type)
    # Ours can't be taken from under a sink of the user's.
    if (type == "stdout" && !is_undiverted()) return(invisible())
    for (tap in list(retired, current)) if (!is.null(tap)) tap$dispose()
    current <<- retired <<- NULL
  }

  list(
    engage = function() if (is_undiverted()) divert(),
    is_redirected = function() !is_undiverted() && !is_in_force(),
    pass_unfinished = pass_unfinished,
    release = release
  )
}

.console <- function() {
  if (is.null(.tervik_env$console)) {
    outbox <- .new_outbox()
    .tervik_env$console <- list(
      outbox = outbox,
      stdout = .new_diversion("stdout", outbox),
      stderr = .new_diversion("stderr", outbox)
    )
  }
  .tervik_env$console
}

# Called before every expression, since the one before may have removed our sinks.
.capture_console <- function() {
  .console()$stdout$engage()
  .console()$stderr$engage()
}

.send_console_output <- function() .console()$outbox$send()

# Ends the capture and gives everything that was printed on standard output.
.release_console <- function() {
  console <- .console()
  console$stdout$release()
  console$stderr$release()
  console$outbox$send()
  console$outbox$take_printed()
}

# Shows a message or warning where it belongs among the output; FALSE when the user sinks them.
.show_condition_text <- function(text) {
  console <- .console()
  if (console$stderr$is_redirected()) return(FALSE)
  console$stdout$pass_unfinished()
  console$stderr$pass_unfinished()
  console$outbox$add("stderr", paste(text, collapse = ""))
  TRUE
}
