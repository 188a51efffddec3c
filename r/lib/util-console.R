# Live console output of an evaluation.
#
# R can't watch a sink while it evaluates, and runs no timer meanwhile. But a text connection assigns
# its variable anew for every finished line, and when that variable is an active binding, its function
# runs right then. Such a connection is called a tap here.
#
# So this code runs IN THE MIDDLE OF R'S PRINTING, whose settings (digits, widths, na.print) are reset by
# paste, paste0, cat, format, deparse and as.character of a number. Nothing under a tap may call those,
# however indirectly; sprintf, gsub, rawToChar and writeLines are harmless. To keep that checkable,
# all that runs under a tap is in this file and calls only base R. The JIT compiler pastes too, so each
# such function is named in .UNDER_TAP and compiled ahead. test-console.R compares with plain Rscript.

.UNDER_TAP <- c(
  ".valid_utf8", ".bytes_as_text", ".join_texts", ".json_quote", ".new_backlog", ".broadcast_json",
  "broadcast_console", ".new_outbox", ".is_still_open", ".new_tap", ".new_taps", ".new_stdout_diversion",
  ".new_stderr_diversion", ".new_console"
)

# R's own, from before util-base-hooks: the hooked ones hide our sinks, and aren't compiled.
.sink <- sink
.sink_number <- sink.number
.write_lines <- writeLines

# A text connection copies all its lines for each new one, so it is replaced when it has this many.
.LINES_PER_TAP <- 200L

# Lines are sent at once until a flood has used up the burst; then they are collected. What is held
# back leaves with a later line, at the end of the expression, or when R pauses (util-base-hooks).
.MESSAGE_BURST <- 300
.MESSAGES_PER_SECOND <- 25

# A browser closes a WebSocket at the first byte that isn't UTF-8; such bytes are shown as "<ff>". R refuses to join
# text that is marked as bytes with any other.
.valid_utf8 <- function(x) {
  x <- enc2utf8(x)
  broken <- !validUTF8(x) | Encoding(x) == "bytes"
  if (any(broken)) x[broken] <- iconv(x[broken], "UTF-8", "UTF-8", sub = "byte")
  x
}

.bytes_as_text <- function(bytes) .valid_utf8(rawToChar(bytes[bytes != as.raw(0L)]))

.join_texts <- function(texts) {
  if (length(texts) == 1L) return(texts)
  text <- rawToChar(as.raw(unlist(lapply(enc2utf8(texts), charToRaw))))
  Encoding(text) <- "UTF-8"
  text
}

.json_quote <- function(text) {
  text <- .valid_utf8(text)
  special <- grepl('[\\x01-\\x1f"\\\\]', text, perl = TRUE, useBytes = TRUE)
  if (any(special)) {
    escaped <- gsub("\\", "\\\\", text[special], fixed = TRUE)
    escaped <- gsub('"', '\\"', escaped, fixed = TRUE)
    escaped <- gsub("\n", "\\n", escaped, fixed = TRUE)
    escaped <- gsub("\r", "\\r", escaped, fixed = TRUE)
    if (any(grepl("[\\x01-\\x1f]", escaped, perl = TRUE, useBytes = TRUE))) {
      for (code in 1:31) escaped <- gsub(intToUtf8(code), sprintf("\\u%04x", code), escaped, fixed = TRUE)
    }
    text[special] <- escaped
  }
  sprintf('"%s"', text)
}

# A busy R accepts no new socket, and meanwhile the window may be reloaded or the computer sleep. So each
# message is kept until the window has stored what it brought, and the next socket gets the others. From
# 50 MB on the oldest go: R hears of nothing while it computes, and some clients never store anything.
.new_backlog <- function(limit = 5e7) {
  frames <- new.env()
  first <- 1L
  last <- 0L
  size <- 0
  last_lost <- 0L

  drop_first <- function() {
    name <- sprintf("%d", first)
    size <<- size - nchar(frames[[name]], "bytes")
    rm(list = name, envir = frames)
    first <<- first + 1L
  }

  list(
    add = function(seq, frame) {
      assign(sprintf("%d", seq), frame, envir = frames)
      last <<- seq
      size <<- size + nchar(frame, "bytes")
      while (size > limit) {
        last_lost <<- first
        drop_first()
      }
    },
    forget = function(seq) while (first <= min(seq, last)) drop_first(),
    send = function(client, after) {
      if (after < last_lost) {
        text <- "[Tervik] R sent more than could be kept for the window, so the first part is missing here.\n"
        client$send(sprintf('{"type":"stderr","text":%s,"seq":%d}', .json_quote(text), last_lost))
      }
      seq <- max(after + 1L, first)
      while (seq <= last) {
        client$send(frames[[sprintf("%d", seq)]])
        seq <- seq + 1L
      }
    }
  )
}

# Messages are numbered because a reply can overtake them: it names the last one (see `route`), and
# the window waits for that.
.broadcast_json <- function(object) {
  # Making the object may fail, and a number that no message has would break the backlog.
  members <- substr(object, 1L, nchar(object) - 1L)
  seq <- .tervik_env$message_seq + 1L
  frame <- sprintf('%s,"seq":%d}', members, seq)
  .tervik_env$backlog$add(seq, frame)
  .tervik_env$message_seq <- seq
  for (client in .tervik_env$ws_clients) tryCatch(client$send(frame), error = function(e) NULL)
  invisible()
}

# A text begins a line of its own in the console, unless it continues the unfinished one before it.
broadcast_console <- function(text, type = "stdout", continues_line = FALSE) {
  data <- if (continues_line) ',"data":{"continuesLine":true}' else ""
  .broadcast_json(sprintf('{"type":"%s","text":%s%s}', type, .json_quote(text), data))
}

# Collects pieces of text into "stdout" and "stderr" messages, in their order.
.new_outbox <- function() {
  process <- Sys.getpid()
  pieces <- character()
  kind <- "stdout"
  unfinished_kind <- ""
  due <- 0

  send <- function() {
    text <- .join_texts(pieces)
    pieces <<- character()
    if (!nzchar(text)) return(invisible())
    due <<- max(due, unclass(Sys.time()) - .MESSAGE_BURST / .MESSAGES_PER_SECOND) + 1 / .MESSAGES_PER_SECOND
    # A forked worker has a copy of the sockets, but not the thread that serves them.
    if (Sys.getpid() == process) broadcast_console(text, kind, continues_line = kind == unfinished_kind)
    unfinished_kind <<- if (endsWith(text, "\n")) "" else kind
  }

  add <- function(type, text) {
    if (type != kind) {
      send()
      kind <<- type
    }
    pieces[length(pieces) + 1L] <<- text
  }

  reset <- function() {
    unfinished_kind <<- ""
    due <<- 0
  }

  list(add = add, send = send, is_due = function() unclass(Sys.time()) >= due, reset = reset)
}

# closeAllConnections() closes ours too, and their numbers are then given to others.
.is_still_open <- function(con) {
  any(getAllConnections() == con[[1L]]) && identical(attr(getConnection(con), "conn_id"), attr(con, "conn_id"))
}

# A text connection that calls `on_line(con, lines)` with all its lines whenever one is finished.
.new_tap <- function(on_line) {
  # The connection doesn't protect its lines from the garbage collector: these references do. It takes
  # the new lines for its own only when the binding's function returns, which an interrupt can prevent.
  lines <- character()
  former_lines <- NULL
  holder <- new.env()
  makeActiveBinding("text", env = holder, function(value) {
    if (missing(value)) return(lines)
    if (length(value) > 0L) on_line(con, value)
    former_lines <<- lines
    lines <<- value
    # An assignment as the last step would leave the value of the call that prints invisible.
    NULL
  })
  con <- eval(as.call(list(textConnection, "text", "w", local = TRUE, name = "console")), holder)
}

# The tap in use and the one before it, to which the call that filled it may still be writing.
.new_taps <- function(on_line) {
  taps <- list()
  open_ones <- function() taps[vapply(taps, .is_still_open, NA)]
  is_current <- function(con) length(taps) > 0L && con == taps[[1L]] && .is_still_open(taps[[1L]])
  has_piece <- function() length(taps) > 0L && .is_still_open(taps[[1L]]) && isIncomplete(taps[[1L]])
  renew <- function() {
    taps <<- c(list(.new_tap(on_line)), open_ones())
    for (spent in taps[-(1:2)]) close(spent)
    taps[[1L]]
  }
  list(renew = renew, open_ones = open_ones, is_current = is_current, has_piece = has_piece)
}

# Standard output goes into a buffer, and through it into a tap that only tells when to look there.
# Code may keep what stdout() gave it, and R crashes when a connection is closed under a running
# cat(): so the buffer stays for good, and the taps change beneath it.
.new_stdout_diversion <- function(after_line) {
  buffer <- NULL
  # How many of R's sinks are ours. They are always the lowest.
  depth <- 0L

  taps <- .new_taps(function(tap, lines) {
    after_line()
    if (length(lines) >= .LINES_PER_TAP && taps$is_current(tap) && is_in_force()) suspendInterrupts(divert_anew())
  })

  is_in_force <- function() .sink_number() == 2L && .is_still_open(buffer) && stdout() == buffer

  # A sink that the user's code set up stays in force, also from one evaluation to the next.
  release <- function() {
    if (!is_in_force()) return(invisible())
    .sink()
    .sink()
    depth <<- 0L
  }

  divert_anew <- function() {
    release()
    if (.sink_number() > 0L) return(invisible())
    if (!.is_still_open(buffer)) buffer <<- rawConnection(raw(), "w")
    .sink(taps$renew())
    .sink(buffer, split = TRUE)
    depth <<- 2L
  }

  take <- function() {
    if (!.is_still_open(buffer)) return("")
    bytes <- rawConnectionValue(buffer)
    seek(buffer, 0)
    truncate(buffer)
    .bytes_as_text(bytes)
  }

  # A tap copies its unfinished line for each further piece, so the next piece goes to a new one.
  leave_piece <- function() if (is_in_force() && taps$has_piece()) suspendInterrupts(divert_anew())

  # The call of `frame` would stay with one tap however much it writes, and take minutes for a large text.
  bypass_tap <- function(frame) {
    if (!is_in_force()) return(invisible())
    suspendInterrupts({
      .sink()
      .sink(buffer, split = FALSE)
      do.call(on.exit, list(as.call(list(end_bypass))), envir = frame)
    })
  }

  end_bypass <- function() {
    suspendInterrupts(divert_anew())
    after_line()
  }

  list(
    engage = function() if (!is_in_force()) divert_anew(),
    users_sinks = function() max(0L, .sink_number() - depth),
    release = release, take = take, has_piece = taps$has_piece, leave_piece = leave_piece, bypass_tap = bypass_tap
  )
}

# The error stream can't be split, so here the taps carry the text. stderr() is never one of them.
.new_stderr_diversion <- function(on_text) {
  line_end <- "\n"

  taps <- .new_taps(function(tap, lines) {
    on_text(.join_texts(c(lines[[length(lines)]], line_end)))
    if (length(lines) >= .LINES_PER_TAP && taps$is_current(tap) && is_in_force()) .sink(taps$renew(), type = "message")
  })

  is_undiverted <- function() .sink_number("message") == 2L
  is_in_force <- function() any(.sink_number("message") == unlist(taps$open_ones()))

  # A tap gives up an unfinished line only when the line ends, so we end it.
  pass_unfinished <- function() {
    line_end <<- ""
    on.exit(line_end <<- "\n")
    for (tap in rev(taps$open_ones())) if (isIncomplete(tap)) .write_lines("", tap)
  }

  list(
    engage = function() if (is_undiverted()) .sink(taps$renew(), type = "message"),
    release = function() if (is_in_force()) .sink(type = "message"),
    is_redirected = function() !is_in_force() && !is_undiverted(),
    has_piece = taps$has_piece, pass_unfinished = pass_unfinished
  )
}

.new_console <- function() {
  outbox <- .new_outbox()
  is_capturing <- FALSE
  printed <- character()
  command_file <- NULL
  command_kind <- "stdout"

  collect <- function() {
    # system2() may warn before the command begins.
    if (!is.null(command_file) && file.exists(command_file)) {
      outbox$add(command_kind, .bytes_as_text(readBin(command_file, "raw", file.size(command_file))))
      unlink(command_file)
      command_file <<- NULL
    }
    text <- output$take()
    if (!nzchar(text)) return(invisible())
    printed[length(printed) + 1L] <<- text
    outbox$add("stdout", text)
  }

  send <- function() {
    suspendInterrupts({
      collect()
      outbox$send()
    })
  }

  add_error_text <- function(text) {
    suspendInterrupts({
      collect()
      outbox$add("stderr", text)
      if (outbox$is_due()) outbox$send()
    })
  }

  output <- .new_stdout_diversion(function() if (outbox$is_due()) send())
  errors <- .new_stderr_diversion(add_error_text)

  capture <- function() {
    suspendInterrupts({
      is_capturing <<- TRUE
      output$engage()
      errors$engage()
    })
  }

  # Takes our sinks away until the call of `frame` ends.
  step_aside <- function(frame) {
    suspendInterrupts({
      if (is_capturing) do.call(on.exit, list(as.call(list(capture))), envir = frame)
      errors$pass_unfinished()
      errors$release()
      output$release()
      send()
      is_capturing <<- FALSE
    })
  }

  flush <- function() {
    if (!is_capturing) return(invisible())
    errors$pass_unfinished()
    output$leave_piece()
    send()
  }

  list(
    capture = capture,
    is_capturing = function() is_capturing,
    step_aside = step_aside,

    # What sink.number() would say without our sinks.
    users_sinks = function(type = "output") {
      if (type == "output") output$users_sinks() else if (errors$is_redirected()) .sink_number("message") else 2L
    },

    # Sends everything so far, unfinished lines too.
    flush = flush,

    # The same for what may be a piece of a line, of which no tap tells.
    flush_if_due = function() if (outbox$is_due() && (output$has_piece() || errors$has_piece())) flush(),

    # Ends the capture and gives everything that was printed on standard output.
    release = function() {
      errors$pass_unfinished()
      errors$release()
      output$release()
      send()
      outbox$reset()
      is_capturing <<- FALSE
      on.exit(printed <<- character())
      paste(printed, collapse = "")
    },

    # Shows a message or warning where it belongs among the output, or where the user sinks them.
    show_condition = function(text) {
      if (errors$is_redirected()) return(cat(text, file = stderr()))
      errors$pass_unfinished()
      add_error_text(text)
    },

    bypass_tap = output$bypass_tap,

    # A file for what a command that is about to run writes, to be shown as `kind`; NULL outside an evaluation.
    file_for_command = function(kind) {
      if (!is_capturing) return(NULL)
      send()
      command_kind <<- kind
      command_file <<- tempfile(tmpdir = tempdir(check = TRUE))
    }
  )
}

.install_console <- function() {
  server <- environment(.install_console)
  for (name in .UNDER_TAP) server[[name]] <- compiler::cmpfun(server[[name]])
  .tervik_env$backlog <- .new_backlog()
  .tervik_env$console <- .new_console()
}

.console <- function() .tervik_env$console
