server <- local_server(env = c(LC_ALL = "C", TERVIK_CRAN = "file:///no/repository"))
socket <- server$socket()

page_of <- function(path) {
  reply <- server$request("GET", path, token = NULL)
  list(status = reply$status, type = reply$headers[["content-type"]], text = rawToChar(reply$body))
}

shown_widget <- function(code) {
  socket$drain()
  server$run(code)
  messages <- socket$drain()
  expect_length(of_type(messages, "plot"), 0L)
  of_type(messages, "widget")[[1L]]$data$id
}

test_that("start-up announces the port, moves home and speaks UTF-8 in any locale", {
  markers <- c(paste0("TERVIK_PORT:", server$port), paste0("TERVIK_TEMP:", server$value("normalizePath(tempdir())")))
  expect_equal(server$log()[1:3], c(markers, "TERVIK_READY"))
  expect_equal(server$value("getwd()"), server$home)
  expect_equal(server$run("x <- 'Zürich'; cat(nchar(x), toupper(x))"), "6 ZÜRICH")
  names <- unlist(server$post("/session/init")$systemNames)
  expect_equal(setdiff(c("route", "ws_handler", ".tervik_env", "tervik_read_wms", ".Random.seed"), names), character())
})

test_that("requests are dispatched by method and path, and need the token", {
  answer <- function(method, path, token = server$token, body = NULL) {
    reply <- server$request(method, path, body, token)
    paste(reply$status, rawToChar(reply$body))
  }
  forbidden <- '403 {"success":false,"error":"Forbidden"}'
  expect_equal(answer("GET", "/health"), '200 {"success":true,"result":null,"code":"","message":"ok"}')
  expect_equal(answer("GET", "/health", NULL), forbidden)
  expect_equal(answer("POST", "/r/execute", new_token()), forbidden)
  expect_equal(answer("POST", "/widget/w_1", NULL), forbidden)
  expect_equal(answer("GET", "/r/execute"), '404 {"success":false,"error":"Not found"}')
  expect_equal(answer("GET", "/raster/tile/a/3/4/five.png", NULL), '404 {"success":false,"error":"Bad tile path"}')
  expect_equal(answer("POST", "/env/remove", body = "not JSON"), '500 {"success":false,"error":"name required"}')
  expect_true("Router error: name required" %in% server$log())

  preflight <- server$request("OPTIONS", "/anything", token = NULL)
  expect_equal(preflight$status, 204L)
  expect_equal(preflight$headers[["access-control-allow-headers"]], "Content-Type, X-Session-Token")
  expect_equal(
    unlist(preflight$headers[c("connection", "content-encoding")], use.names = FALSE), c("close", "identity")
  )
})

test_that("every route has its handler, and the modules call nothing that base R lacks", {
  expect_equal(server$value("unname(Filter(Negate(exists), .ROUTES))"), character())
  skip_if_not_installed("codetools")
  unknown <- server$value(c(
    "functions <- Filter(is.function, unlist(.tervik_env$system_values))",
    "called <- unlist(lapply(functions, function(f) codetools::findGlobals(f, merge = FALSE)$functions))",
    "setdiff(called, c(names(baseenv()), .tervik_env$system_names, 'shell', 'shell.exec'))"
  ))
  expect_equal(unknown, character())
})

test_that("every route answers alike when the user has removed or replaced all the server's names", {
  routes <- setdiff(server$value("names(.ROUTES)"), "POST /session/reset")
  answers <- function() {
    lapply(strsplit(routes, " "), function(route) {
      reply <- server$request(route[[1L]], route[[2L]])
      list(route, reply$status, parse_json_bytes(reply$body)[c("success", "error")])
    })
  }
  expected <- answers()
  server$run("rm(list = ls(all.names = TRUE))")
  expect_equal(answers(), expected)
  server$run("for (name in names(.tervik_env$system_values)) assign(name, function(...) stop('replaced'))")
  expect_equal(answers(), expected)
  expect_true(server$post("/session/reset")$success)
  expect_equal(server$run("1 + 1"), "[1] 2\n")
})

test_that("a WebSocket needs the token; broadcasts reach everyone, a pong only its sender", {
  expect_null(server$socket(token = "wrong")$receive())
  socket$drain()
  second <- server$socket()
  second$drain()
  server$run("cat('both\\n')")
  expect_equal(text_of(second$drain(), "stdout"), "both\n")
  expect_equal(field(socket$drain(), "type"), "stdout")
})

test_that("a socket gets the messages that it asks for, until they are stored", {
  socket$drain()
  server$run("cat('seen\\n'); message('missed')")
  messages <- socket$drain()
  missed <- function(seq) server$socket(query = paste0("&after=", seq))$drain()
  expect_equal(missed(messages[[1L]]$seq), messages[-1L])
  expect_equal(server$socket()$drain(), list())

  socket$send(paste("stored", messages[[2L]]$seq))
  socket$drain()
  expect_equal(missed(0L), messages[-(1:2)])
})

test_that("where nobody stores them, the oldest messages go, and the window is told", {
  sent <- server$value(c(
    "backlog <- .new_backlog(limit = 20)", "sent <- character()",
    "client <- list(send = function(x) sent <<- c(sent, x))",
    "for (seq in 1:4) backlog$add(seq, strrep(seq, 8L))", "backlog$send(client, 2L)", "backlog$send(client, 1L)", "sent"
  ))
  expect_equal(sent[-3L], c("33333333", "44444444", "33333333", "44444444"))
  expect_match(sent[[3L]], "first part is missing.*\"seq\":2")
})

test_that("the token is neither in the process's environment nor in a saved image", {
  expect_equal(server$value("Sys.getenv('TERVIK_TOKEN')"), "")
  server$run("save.image('image.RData', compress = FALSE)")
  image <- file.path(server$home, "image.RData")
  expect_length(grepRaw(server$token, readBin(image, "raw", file.size(image)), fixed = TRUE), 0L)
  expect_equal(server$run("load('image.RData'); 1"), "[1] 1\n")
})

test_that("the server outlives its temporary folder", {
  server$run("unlink(tempdir(), recursive = TRUE)")
  expect_equal(server$run("1 + 1"), "[1] 2\n")
})

test_that("interrupts while idle are absorbed", {
  for (i in 1:20) server$process$interrupt()
  wait_until(function() isTRUE(try(server$execute("1")$success, silent = TRUE)))
  expect_true(server$process$is_alive())
})

test_that("a local document is served with its assets and nothing else", {
  folder <- file.path(server$home, ".cache", "report")
  dir.create(file.path(folder, "lib"), recursive = TRUE)
  writeLines(
    '<html><head lang="en"></head><body><a class="toc" href="#two">2</a></body></html>', file.path(folder, "a.HTM")
  )
  writeLines("font", file.path(folder, "lib", "my font.woff2"))
  file.symlink(file.path(server$home, "server.log"), file.path(folder, "link"))
  dir.create(file.path(folder, ".ssh"))
  file.create(file.path(folder, c(".Renviron", ".ssh/key", "lib/.env")))
  file.symlink(file.path(folder, ".ssh"), file.path(folder, "keys"))
  seed <- server$value("set.seed(1); .Random.seed")
  id <- shown_widget(sprintf("browseURL(%s)", literal(paste0("file://", folder, "/a.HTM?x=1#top"))))
  expect_match(id, "^w_[0-9a-f]{32}$")
  expect_identical(server$value(".Random.seed"), seed)
  expect_equal(server$request("GET", paste0("/widget/", id), host = paste0("evil.example:", server$port))$status, 403L)

  page <- page_of(paste0("/widget/", id))$text
  expect_match(page, sprintf('<head lang="en">\n  <base href="/widget-files/%s/">\n  <style>', id), fixed = TRUE)
  expect_match(page, sprintf('href="/widget/%s#two"', id), fixed = TRUE)
  expect_false(grepl("<script", page))

  files <- paste0("/widget-files/", id)
  expect_equal(
    page_of(paste0(files, "/lib/my%20font.woff2")), list(status = 200L, type = "font/woff2", text = "font\n")
  )
  refusals <- c(
    "/lib/../../server.log" = 403, "/%2e%2e/server.log" = 403, "/..%2fserver.log" = 403, "/..%5cserver.log" = 403,
    "/.Renviron" = 403, "/%2essh/key" = 403, "/lib/.env" = 403, "/keys/key" = 403,
    "/link" = 403, "/lib" = 404, "/absent" = 404, "/" = 404
  )
  for (path in names(refusals)) expect_equal(page_of(paste0(files, path))$status, refusals[[path]], info = path)
  for (path in c("/widget/w_0", "/widget/", "/widget-files/")) expect_equal(page_of(path)$status, 404L, info = path)
  unlink(folder, recursive = TRUE)
  expect_equal(page_of(paste0("/widget/", id))$status, 410L)
})

test_that("an htmlwidget opens by itself and fills its frame", {
  skip_if_not_installed("plotly")
  id <- shown_widget("plotly::plot_ly(x = 1:3, type = 'histogram')")
  page <- page_of(paste0("/widget/", id))$text
  expect_match(page, "height: 100% !important.*new Event\\('resize'\\)")
  script <- sub('.*?<script src="([^"]+)".*', "\\1", page)
  expect_equal(page_of(paste0("/widget-files/", id, "/", script))$type, "application/javascript")
})

test_that("a vignette on R's help server is shown from its installed file", {
  id <- shown_widget("browseURL('http://127.0.0.1:4711/library/httr2/doc/httr2.html#top')")
  expect_match(page_of(paste0("/widget/", id))$text, "httr2")
})

test_that("without a free port the server says so and ends", {
  profile <- file.path(server$home, "seed.R")
  writeLines("set.seed(1)", profile)
  for (port in withr::with_seed(1, sample(10000:19999, 100L))) {
    try(httpuv::startServer("127.0.0.1", port, list(), quiet = TRUE), silent = TRUE)
  }
  withr::defer(httpuv::stopAllServers())
  ended <- processx::run(
    file.path(R.home("bin"), "Rscript"), SERVER_SCRIPT,
    env = c("current", R_PROFILE_USER = profile), error_on_status = FALSE, timeout = 60
  )
  expect_equal(ended$stdout, "TERVIK_ERROR: Could not bind to any port in range 10000-19999\n")
  expect_equal(ended$status, 1L)
})

test_that("the server takes no port that browsers refuse", {
  profile <- file.path(server$home, "draws-10080.R")
  writeLines("set.seed(7202)", profile)
  expect_equal(withr::with_seed(7202, sample(10000:19999, 100L))[[1L]], 10080L)
  expect_false(local_server(env = c(R_PROFILE_USER = profile))$port == 10080L)
})

test_that("without a token of its own the server refuses everyone", {
  open <- local_server(token = "")
  expect_equal(open$request("GET", "/health", token = NULL)$status, 403L)
  expect_null(open$socket()$receive())
})
