# What the console prints, judged by plain Rscript.

server <- local_server()
socket <- server$socket()

test_that("whole outputs are those of plain Rscript", {
  cases <- c(
    # First, while nothing of the console has run yet: the JIT compiler would start in the middle of it.
    "print(as.list(1:600 / 7), digits = 17)",
    "print(matrix(c(1:2999 / 7, NA), 1500), digits = 12, na.print = '-', print.gap = 4)",
    "print(list(a = 0.1 + 0.2, b = pi), digits = 17)",
    "lm(mpg ~ ., mtcars)",
    "glm(am ~ wt + hp, binomial, mtcars)",
    "print(c(1:40, NA, 1:40, NA), na.print = '?', width = 30)",
    "print(list('\"a\"\\t', 'Zürich', NA_character_), quote = FALSE, na.print = '-')",
    "f <- function(x) sum((x - 2)^2); nlm(f, c(10, 10), print.level = 2)",
    "{ invisible(system('true')); print(list(pi, exp(1)), digits = 15) }",
    "writeLines(grep('^<', capture.output(ls, cat, system2, install.packages), value = TRUE, invert = TRUE))",
    "summary(aov(yield ~ block + N * P, npk)); ftable(Titanic); str(iris); AirPassengers"
  )
  script <- file.path(server$home, "cases.R")
  writeLines(enc2utf8(paste0(cases, "\ncat('<end>')")), script, useBytes = TRUE)
  plain <- processx::run(file.path(R.home("bin"), "Rscript"), script, env = c("current", LC_ALL = "C.UTF-8"))$stdout
  expected <- strsplit(plain, "<end>", fixed = TRUE)[[1L]]
  for (i in seq_along(cases)) {
    expect_equal(server$run(cases[[i]]), expected[[i]], info = cases[[i]])
    expect_equal(text_of(socket$drain(), "stdout"), expected[[i]], info = cases[[i]])
  }
})

test_that("a sourced script that clears sinks or connections goes on printing", {
  openings <- c(
    "closeAllConnections()", "sink(tempfile()); closeAllConnections()", "while (sink.number() > 0) sink()",
    "sink(tempfile()); for (i in seq_len(sink.number())) sink(NULL)", "suppressWarnings(sink())",
    "sink(type = 'message')", "invisible(capture.output(message('m'), type = 'message'))"
  )
  rest <- "cat(sink.number(), sink.number('message'), fill = TRUE); cat('e\\n', file = stderr())"
  for (opening in openings) {
    writeLines(c("cat('a')", opening, rest), file.path(server$home, "script.R"))
    expect_equal(server$run("source('script.R')"), "a0 2\n", info = opening)
    expect_equal(text_of(socket$drain(), "stderr"), "e\n", info = opening)
  }
})

test_that("browser() says that it can't stop, and later loops run as before", {
  server$run("browser()")
  expect_match(text_of(socket$drain(), "stderr"), "can't stop here")
  expect_equal(server$run("for (i in 1:2) { print(i) }"), "[1] 1\n[1] 2\n")
})

test_that("View() opens a table that has a name, and tells what to do with any other", {
  server$run("df <- data.frame(a = 1); f <- function(df) View(df)")
  socket$drain()
  server$run("for (i in 1:3) View(df); View(iris)")
  viewed <- lapply(of_type(socket$drain(), "view"), function(message) unlist(message$data))
  df <- c(name = "df", env = ".GlobalEnv", class = "data.frame")
  expect_equal(viewed, list(df, df, df, c(name = "iris", env = "package:datasets", class = "data.frame")))
  for (code in c("View(head(df))", "f(head(iris))", "View(f)")) expect_match(server$run(code), "choose View/Edit")
})

test_that("what would open a frozen window or wait for a terminal doesn't", {
  server$run("df <- data.frame(a = 1); f <- function() 1")
  server$run("x11(width = 4); options(device = 'X11'); plot(1); dev.new(); plot(2)")
  expect_equal(sum(field(socket$drain(), "type") == "plot"), 2L)
  for (code in c("f <- edit(f)", "fix(f)", "vi(f)", "file.edit('script.R')")) {
    expect_failure_reply(server$execute(code), 200L, "no terminal for an editor")
  }
  skip_on_os("windows")
  expect_failure_reply(server$execute("read.csv(file.choose())"), 200L, "can't ask for a file")
})

test_that("pieces of a line show while code runs, and go on where the last one ended", {
  pieces <- c("cat('.')", "writeLines('.', sep = '')", "cat('.', file = stderr())")
  for (i in seq_along(pieces)) {
    socket$drain()
    server$run(sprintf("for (i in 1:3) %s", pieces[[i]]))
    shown <- of_type(socket$drain(), c("stdout", "stdout", "stderr")[[i]])
    expect_equal(field(shown, "text"), rep(".", 3L), info = pieces[[i]])
    expect_equal(unname(field(shown, "data")), c(TRUE, TRUE), info = pieces[[i]])
  }
  expect_equal(server$run("x <- capture.output(for (i in 1:3) cat('.')); cat('a'); cat('b\\n'); x"), "ab\n[1] \"...\"\n")
})

test_that("a script that looks for its own folder finds it, and not the server's", {
  server$run("writeLines('cat(basename(sys.frame(1)$ofile))', 'where.R')")
  expect_equal(server$run("source('where.R')"), "where.R")
  server$run("script <- sub('^--file=', '', grep('^--file=', commandArgs(), value = TRUE))")
  server$run("if (length(script) > 0) setwd(dirname(script))")
  expect_equal(server$run("getwd() == path.expand('~')"), "[1] TRUE\n")
})

test_that("what the profile made is listed, and goes when it is removed", {
  profile <- file.path(server$home, "made.R")
  writeLines("made <- 5", profile)
  server <- local_server(env = c(R_PROFILE_USER = profile))
  expect_equal(server$run("ls()"), "[1] \"made\"\n")
  server$run("rm(list = ls())")
  expect_equal(server$run("ls()"), "character(0)\n")
})

test_that("a profile that leaves callers out doesn't end R", {
  server$run("for (i in 1:3) { Rprof('x.out', 0.001, filter.callframes = TRUE); for (j in 1:100) rnorm(1e4); Rprof(NULL) }")
  expect_match(server$run("rownames(summaryRprof('x.out')$by.total)"), "rnorm")
})

test_that("R's own lists of the workspace have what the user made, also under a name of the server's", {
  server$run("rm(list = ls()); x <- 1; route <- 2")
  # From the second call on R runs a compiled copy.
  for (i in 1:3) {
    expect_equal(server$run("cat(ls(), ls(pattern = '^r'), (function(z) ls())())"), "route x route z")
    expect_equal(server$run("save.image('x.RData'); cat(setdiff(sort(load('x.RData')), '.Random.seed'))"), "route x")
  }
  server$run("rm(list = ls())")
  expect_equal(server$run("ls(); is.function(route)"), "character(0)\n[1] TRUE\n")
})

test_that("a widget that a loop or script prints is shown once, and a report being knit keeps its own", {
  skip_if_not_installed("plotly")
  server$run("p <- plotly::plot_ly(x = 1, y = 1, type = 'scatter', mode = 'markers'); writeLines('print(p)', 'script.R')")
  shown <- function(code) {
    socket$drain()
    server$run(code)
    length(of_type(socket$drain(), "widget"))
  }
  expect_equal(shown("for (i in 1:3) print(p)"), 3L)
  expect_equal(shown("source('script.R'); print(p); p"), 3L)
  expect_equal(shown("writeLines(c('```{r}', 'print(p)', '```'), 'a.Rmd'); knitr::knit('a.Rmd', quiet = TRUE)"), 0L)
  expect_equal(shown("class(p) <- append(class(p), 'suppress_viewer', 1); for (i in 1:3) print(p)"), 3L)
})
