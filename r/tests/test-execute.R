server <- local_server()
socket <- server$socket()

# The reply to `code` and the messages that it caused.
evaluate <- function(code) {
  socket$drain()
  reply <- server$execute(code)
  list(reply = reply, messages = socket$drain())
}

plots_of <- function(code) vapply(of_type(evaluate(code)$messages, "plot"), `[[`, "", "data")

decode_image <- function(data) jsonlite::base64_dec(sub("^data:image/png;base64,", "", data))

test_that("code is evaluated and printed as at R's own prompt", {
  cases <- list(
    c("x <- 1:3; x", "[1] 1 2 3\n"),
    c("x <- 1", ""),
    c("", ""),
    c("NULL", "NULL\n"),
    c("if (TRUE) {\r\n  1\r\n}\r\n", "[1] 1\n"),
    c("cat('a'); cat('b\\n'); cat('unfinished')", "ab\nunfinished"),
    c("'Zürich 東京'", "[1] \"Zürich 東京\"\n"),
    c("cat('\"\\\\\\t\\001\\n')", "\"\\\t\001\n"),
    c("cat(rawToChar(as.raw(c(97, 255, 10))))", "a<ff>\n"),
    c("print.mine <- function(x, ...) cat('mine\\n'); structure(1, class = 'mine')", "mine\n"),
    c(
      "setClass('P', list(a = 'numeric')); invisible(setMethod('show', 'P', function(object) cat('P\\n'))); new('P')",
      "P\n"
    ),
    c("6 * 7; .Last.value", "[1] 42\n[1] 42\n"),
    c("formals(function(x) x)$x; 'on'", "\n[1] \"on\"\n"),
    c("out <- stdout()", ""),
    c("for (i in 1:500) cat('\\n', file = out)", strrep("\n", 500L)),
    c("capture.output(print(1))", "[1] \"[1] 1\"\n"),
    c("f <- function() {\n  1 # why\n}\nf", "function() {\n  1 # why\n}\n")
  )
  for (case in cases) {
    result <- evaluate(case[[1L]])
    expect_equal(result$reply$output, case[[2L]], info = case[[1L]])
    expect_equal(text_of(result$messages, "stdout"), case[[2L]], info = case[[1L]])
  }
})

test_that("output, messages and warnings keep their order, and an error travels in the reply", {
  result <- evaluate(
    "cat('a'); message('b'); warning('c'); print(1); cat('d\\n', file = stderr()); stop('e'); print(2)"
  )
  console <- Filter(function(message) !is.null(message$text), result$messages)
  expect_equal(
    vapply(console, function(message) paste(message$type, message$text), ""),
    c("stdout a", "stderr b\n", "stderr Warning: c\n", "stdout [1] 1\n", "stderr d\n")
  )
  expect_equal(status_of(result$reply), 200L)
  expect_equal(result$reply[c("success", "error")], list(success = FALSE, error = "e"))
  aborted <- evaluate("tryCatch(warning('w'), warning = stop)")
  expect_equal(aborted$reply$error, "Execution was aborted")
  expect_match(text_of(aborted$messages, "stderr"), "^Error.*w\n$")
  expect_match(server$execute("print(1); 1 +* 2")$error, "unexpected '\\*'")
  expect_equal(server$execute("print(1); stop('e')")$output, "[1] 1\n")
})

test_that("an error is also told as at R's own prompt, if it names its call", {
  reports <- c(
    "df <- data.frame(x = 1); df$x + 'a'" = "Error in df$x + \"a\" : non-numeric argument to binary operator",
    "parse(text = 'x +')" = "Error in parse(text = \"x +\") : <text>:2:0: unexpected end of input",
    "f <- function() stop(strrep('long ', 15)); f()" = "Error in f() : \n  long long",
    "View()" = "Error in View() : argument", "system()" = "Error in system() : argument",
    "tryCatch(stop('e'), error = stop)" = "Error in doTryCatch(return(expr), name, parentenv, handler) : e",
    "f <- function() stop('\\xff bad'); f()" = "Error in f() : <ff> bad",
    "f <- function(x) stop('e'); eval(call('f', strrep('long ', 1e6)))" = "Error in f(\"long long",
    "stop('e')" = NA, "undefined" = NA, "1 +* 2" = NA, "stop(simpleError('e', quote(f)))" = NA
  )
  for (code in names(reports)) {
    told <- server$execute(code)$report %||% NA
    expect_equal(substr(told, 1L, nchar(reports[[code]])), reports[[code]], info = code)
    expect_false(isTRUE(nchar(told) > 500L))
  }
})

test_that("warnings() has those of the last top-level expression that warned", {
  server$run("f <- function(x) { if (x > 2) warning('high'); x }; f(3); for (i in 1:60) f(i); f(1)")
  expect_equal(server$run("length(warnings())"), "[1] 50\n")
  expect_equal(server$run("options(warn = 1); f(4); options(warn = 0); warnings()[1]"), paste0(
    "[1] 4\n", "Warning message:\nIn f(i) : high\n"
  ))
  server$run("warning('top')")
  expect_equal(server$run("warnings()"), "Warning message:\ntop\n")
})

test_that("a caught error that is passed on as a message or warning ends nothing", {
  result <- evaluate("e <- simpleError('caught'); message(e); warning(e); 1")
  expect_equal(result$reply$output, "[1] 1\n")
  expect_equal(text_of(result$messages, "stderr"), "caughtWarning: caught\n")
  expect_equal(server$execute("withCallingHandlers(message('m'), message = function(m) stop(e))")$error, "caught")
})

test_that("traceback() gives the user's calls of the last error", {
  server$execute("inner <- function() log('a'); outer <- function() inner(); outer()")
  expect_match(server$run("traceback()"), "^2: inner\\(\\)[^\n]*\n1: outer\\(\\)\n$")
})

test_that("what a system command prints stands among the output", {
  skip_on_os("windows")
  result <- evaluate("1; system('echo a; echo b >&2'); system2('cat', input = 'c'); system('echo d', intern = TRUE)")
  expect_equal(text_of(result$messages, "stdout"), '[1] 1\na\nb\nc\n[1] "d"\n')
})

test_that("a command's output shows also where its arguments run others", {
  skip_on_os("windows")
  shown <- function(code) text_of(evaluate(code)$messages, "stdout")
  expect_equal(shown("system2(Sys.which('echo'), 'a')"), "a\n")
  expect_equal(shown("system2('cat', input = { system('echo a'); system('echo b', intern = TRUE) })"), "a\nb\n")
  quoted <- shown("tryCatch(system2(Sys.which('false'), stdout = TRUE), warning = conditionMessage)")
  expect_match(quoted, "^\\[1\\] \"running command ''[^ ]*/false' ?' had status 1")
})

test_that("a command's complaints show although R reads its output, and R's warnings quote it as given", {
  skip_on_os("windows")
  reading <- c("system('echo lost >&2; exit 3', intern = TRUE)", "system2('ls', '-z', stdout = TRUE)")
  quoted <- c("'echo lost >&2; exit 3' had status 3", "''ls' -z' had status 2")
  for (i in rep(seq_along(reading), 3L)) {
    result <- evaluate(sprintf("tryCatch(%s, warning = conditionMessage)", reading[[i]]))
    expect_equal(result$reply$output, sprintf("[1] \"running command %s\"\n", quoted[[i]]))
    expect_match(text_of(result$messages, "stderr"), c("^lost\n$", "invalid option")[[i]])
  }
})

test_that("R's functions that the server hooks into work in another R process", {
  server$run("cluster <- parallel::makeCluster(1)")
  for (call in c("'true', system", "'true', system2", "'a', cat", "0, Sys.sleep", "'package:base', ls")) {
    expect_true(server$execute(sprintf("x <- parallel::parLapply(cluster, %s)", call))$success, info = call)
  }
  server$run("parallel::stopCluster(cluster)")
})

test_that("messages are numbered and a reply names the last one it caused", {
  result <- evaluate("print(1); message('x'); numbered <- 1")
  numbers <- vapply(result$messages, `[[`, 0L, "seq")
  expect_equal(diff(numbers), c(1L, 1L))
  expect_equal(attr(result$reply, "headers")[["x-last-message"]], as.character(max(numbers)))
  expect_equal(attr(result$reply, "headers")[["access-control-expose-headers"]], "X-Last-Message")
  expect_null(attr(server$execute("numbered <- 1"), "headers")[["x-last-message"]])
})

test_that("a text that R marks as bytes is listed, and the window goes on hearing of everything", {
  code <- "raw_text <- 'fa\\u00e7ile'; Encoding(raw_text) <- 'bytes'; raw_table <- data.frame(raw_text)"
  env <- of_type(evaluate(code)$messages, "env")
  expect_match(toString(field(env[[1L]]$data$objects, "preview")), "façile|fa\\\\xc3")
  socket$send(sprintf("stored %d", env[[1L]]$seq))
  expect_equal(text_of(evaluate("print(1); rm(raw_text, raw_table)")$messages, "stdout"), "[1] 1\n")
})

test_that("a flood of output arrives whole, in order and in few messages", {
  floods <- c(
    "for (i in 1:5000) cat(i, '\\n', sep = '')",
    "writeLines(as.character(1:5000))",
    "write.table(1:5000, row.names = FALSE, col.names = FALSE)",
    "cat(1:5000, sep = '\\n')",
    "for (from in 0:4) cat(from * 1000 + 1:1000, sep = '\\n')",
    "cat(1); for (i in 2:5000) cat(paste0('\\n', i)); cat('\\n')"
  )
  for (code in floods) {
    result <- evaluate(code)
    expect_true(text_of(result$messages, "stdout") == paste0(1:5000, "\n", collapse = ""), info = code)
    expect_lt(length(result$messages), 1000L)
  }
  errors <- evaluate("for (i in 1:1000) cat(i, '\\n', sep = '', file = stderr())")$messages
  expect_true(text_of(errors, "stderr") == paste0(1:1000, "\n", collapse = ""))
})

test_that("output arrives while the code runs, and an interrupt ends the code only", {
  socket$drain()
  request <- server$post_later("/r/execute", code = "{ cat('one\\n'); cat('two\\n'); repeat Sys.sleep(0.05) }")
  expect_equal(c(socket$receive()$text, socket$receive()$text), c("one\n", "two\n"))
  server$process$interrupt()
  expect_equal(request(), list(success = FALSE, error = "Interrupted", output = "one\ntwo\n"))
  expect_equal(server$run("1 + 1"), "[1] 2\n")
})

test_that("code that waits for events, as a Shiny app does, shows its output also after other code has run", {
  socket$drain()
  waiting <- "{ cat('one\\n'); while (!exists('go_on')) later::run_now(0.1); cat('two\\n') }"
  request <- server$post_later("/r/execute", code = waiting)
  expect_equal(socket$receive()$text, "one\n")
  server$run("go_on <- TRUE")
  expect_true(request()$success)
  expect_equal(text_of(socket$drain(), "stdout"), "two\n")
  server$run("rm(go_on)")
})

test_that("a time limit holds for each expression anew, and a transient one only for its own", {
  expect_equal(server$run("setTimeLimit(elapsed = 0.5, transient = TRUE); Sys.sleep(0.8); 1"), "[1] 1\n")
  expect_equal(server$run("setTimeLimit(elapsed = 2); Sys.sleep(1.2); Sys.sleep(1.2); 1"), "[1] 1\n")
  expect_match(server$execute("repeat NULL")$error, "time limit")
  expect_equal(server$run("{ setTimeLimit(); Sys.sleep(2.5) }; 1"), "[1] 1\n")
})

test_that("an interrupt in the middle of a flood leaves the console whole", {
  for (code in rep(c("repeat print(1)", "repeat cat(1, '\\n', file = stderr())"), 3L)) {
    socket$drain()
    request <- server$post_later("/r/execute", code = code)
    socket$receive()
    server$process$interrupt()
    expect_equal(request()$error, "Interrupted")
    expect_equal(server$run("invisible(gc()); 1"), "[1] 1\n")
  }
})

test_that("a pause shows the unfinished line and the lines that a flood held back", {
  for (pause in c("repeat Sys.sleep(0.05)", "flush.console(); repeat NULL")) {
    socket$drain()
    code <- sprintf("{ for (i in 1:1000) print(i); cat('Fitting...'); %s }", pause)
    request <- server$post_later("/r/execute", code = code)
    wait_until(function() endsWith(socket$receive()$text, "Fitting..."))
    server$process$interrupt()
    expect_equal(request()$error, "Interrupted")
  }
  messages <- evaluate("cat('Fitting...'); cat('done\\n'); cat('next')")$messages
  expect_equal(lapply(messages, `[[`, "data"), list(NULL, list(continuesLine = TRUE), NULL))
})

test_that("the user's own sinks work across runs, and removing ours does no harm", {
  server$run("sink('sunk.txt')")
  expect_equal(server$run("print('hidden')"), "")
  expect_equal(server$run("sink(); print('shown')"), "[1] \"shown\"\n")
  expect_equal(readLines(file.path(server$home, "sunk.txt")), "[1] \"hidden\"")
  expect_equal(server$run("sink(); 1; closeAllConnections(); 2"), "[1] 1\n[1] 2\n")
  expect_equal(server$run("{ sink(); print(1) }"), "[1] 1\n")
  expect_equal(server$run("capture.output(message('m'), type = 'message')"), "[1] \"m\"\n")
})

test_that("the server outlives an emptied or shadowed global environment", {
  expect_equal(server$run("rm(list = ls(all.names = TRUE)); NULL %||% 2"), "[1] 2\n")
  server$run("route <- json_response <- paste0 <- c <- function(...) stop('shadowed')")
  expect_equal(server$run("1 + 1"), "[1] 2\n")
  expect_true(server$get("/env/list")$success)
  server$run("rm(route, json_response, paste0, c)")
  expect_true(server$value("is.function(route)"))
})

test_that("the server leaves the random numbers alone", {
  expected <- server$value("set.seed(1); runif(2)")
  server$run("set.seed(1); first <- runif(1); plot(1)")
  server$get("/env/list")
  server$post("/r/plot-preview", code = "plot(runif(3))")
  expect_equal(server$value("c(first, runif(1))"), expected)
})

test_that("each page is sent once, and later code adds to the last", {
  first <- plots_of("plot(1:10)")
  expect_equal(dim(png::readPNG(decode_image(first)))[1:2], c(600L, 800L))
  added <- plots_of("lines(10:1)")
  expect_false(added == first)
  expect_equal(plots_of("plot(1:10); lines(10:1)"), added)

  counts <- c(
    "1 + 1" = 0, "plot(1:10); lines(10:1)" = 1, "for (i in 1:3) plot(i)" = 3,
    "par(mfrow = c(1, 2))" = 0, "plot(1); plot(2)" = 1, "par(mfrow = c(1, 1))" = 0,
    "png(tempfile()); plot(1); dev.off()" = 0, "abline(h = 2)" = 1,
    "plot(1); stop('late')" = 1, "dev.off()" = 0, "plot(2); dev.off()" = 1, "local({ plot(3); dev.off() })" = 1,
    "plot(1); dev.new(); plot(2); dev.off()" = 2, "points(1.2, 1)" = 1,
    "p <- ggplot2::ggplot(cars, ggplot2::aes(speed, dist)) + ggplot2::geom_point(); p; p" = 2,
    "ggplot2::ggsave(tempfile(fileext = '.png'), p, width = 3, height = 3)" = 0,
    "p + ggplot2::aes(x = absent)" = 0,
    "library(grid); grid.newpage()" = 0, "pushViewport(viewport(name = 'a')); upViewport(); downViewport('a')" = 0,
    "grid.text('late')" = 1, "graphics.off()" = 0
  )
  for (code in names(counts)) expect_equal(length(plots_of(code)), counts[[code]], info = code)
})

test_that("plots go on after an error inside a drawing call", {
  expected <- plots_of("plot(1:10); lines(10:1)")
  server$execute("plot(1:10); lines(1:10, col = 'no colour')")
  expect_equal(plots_of("lines(10:1)"), expected)
  server$run("try(plot(1, col = 'no colour'))")
  expect_equal(plots_of("plot(1:10); lines(10:1)"), expected)
  server$execute("par(mar = rep(50, 4)); plot(1)")
  expect_equal(plots_of("par(mar = c(5.1, 4.1, 4.1, 2.1)); plot(1:10); lines(10:1)"), expected)
  expect_equal(server$value("length(dev.list())"), 1L)
})

test_that("the current plot is exported at the asked size, and a preview leaves it alone", {
  export <- function(format, width = 2100, height = 1500) {
    server$post("/r/plot/export", format = format, widthPx = width, heightPx = height, dpi = 300)
  }
  server$run("plot(1:10)")
  picture <- export("png")$data
  expect_false(grepl("\n", picture))
  expect_equal(dim(png::readPNG(decode_image(picture)))[1:2], c(1500L, 2100L))
  expect_equal(decode_image(export("jpg")$data)[1:2], as.raw(c(0xff, 0xd8)))
  pdf <- file.path(local_folder(), "plot.pdf")
  writeBin(decode_image(export("pdf")$data), pdf)
  expect_match(system2("pdfinfo", pdf, stdout = TRUE), "504 x 360 pts", all = FALSE)
  expect_match(export("png", 20, 20)$error, "margins|graphics state")
  expect_equal(export("gif")$error, "Unknown format: gif")

  socket$drain()
  code <- "message('m'); draft <- cars; ggplot2::ggplot(draft, ggplot2::aes(speed)) + ggplot2::geom_histogram()"
  expect_match(server$post("/r/plot-preview", code = code)$data, "^data:image/png;base64,")
  expect_equal(server$post("/r/plot-preview", code = "stop('no')")$error, "no")
  expect_length(socket$drain(), 0L)
  expect_false(server$value("exists('draft')"))
  expect_equal(export("png")$data, picture)
  expect_length(plots_of("lines(10:1)"), 1L)
})

test_that("a picture that doesn't fit on the disk is refused, and R goes on", {
  server <- local_limited_server()
  server$run("kept <- 1; plot(1:10)")
  server$limit_files(4096)
  for (format in c("png", "jpg", "pdf")) {
    reply <- server$post("/r/plot/export", format = format, widthPx = 800, heightPx = 600, dpi = 96)
    expect_match(reply$error, "the disk may be full", label = format)
  }
  expect_equal(server$value("kept"), 1)
})

test_that("a preview ends when the window has given it up, and limits nothing that follows", {
  preview <- function(code, seconds) {
    server$post("/r/plot-preview", code = code, until = (as.numeric(Sys.time()) + seconds) * 1000)
  }
  fails_in_statistics <- "repeat tryCatch(repeat sqrt(2), error = function(e) warning(conditionMessage(e)))"
  for (code in c("repeat sqrt(2)", fails_in_statistics)) expect_match(preview(code, 0.3)$error, "too long")
  expect_match(preview("drawn <<- TRUE; plot(1)", -1)$error, "too long")
  expect_false(server$value("exists('drawn')"))
  expect_match(preview("plot(1)", 0.5)$data, "^data:")
  expect_equal(server$run("Sys.sleep(0.7); 1"), "[1] 1\n")
})

test_that("assigning by reference in a data.table prints nothing", {
  skip_if_not_installed("data.table")
  expect_equal(server$run("table <- data.table::data.table(a = 1); table[, b := 2]"), "")
  expect_match(server$run("table"), "a +b")
})

test_that("a condition is judged without a trace", {
  judge <- function(condition) server$post("/r/condition", condition = condition)
  server$run("set.seed(1); a <- c('1', 'x')")
  socket$drain()
  said <- judge("{ b <- 1; print(2); runif(1); warning('w'); message('One value was cut.'); a[1] == '1' }")
  expect_equal(said[c("holds", "notes")], list(holds = TRUE, notes = list("One value was cut.\n")))
  expect_false(judge("identical(as.numeric(a), c(1, 2))")$holds)
  expect_equal(judge("stop('refused')")$error, "refused")
  expect_equal(text_of(socket$drain(), "stderr"), "")
  expect_equal(server$value("c(exists('b'), identical(runif(1), { set.seed(1); runif(1) }))"), c(FALSE, TRUE))
})
