make_package <- function(name, code) {
  dir.create(file.path(name, "R"), recursive = TRUE)
  write.dcf(file = file.path(name, "DESCRIPTION"), list(
    Package = name, Version = "1.10.0", Title = paste("The", name, "one"), Description = "For a test.",
    Author = "A", Maintainer = "A <a@example.org>", License = "MIT"
  ))
  file.create(file.path(name, "NAMESPACE"))
  writeLines(code, file.path(name, "R", "code.R"))
}

# A repository of two source packages, one of which doesn't build.
make_repository <- function(folder) {
  contrib <- file.path(folder, "src", "contrib")
  dir.create(contrib, recursive = TRUE)
  code <- c(
    tiny = ".onAttach <- function(...) { packageStartupMessage('hello'); warning('careful') }", broken = "1 +* 2"
  )
  withr::local_dir(folder)
  for (name in names(code)) {
    make_package(name, code[[name]])
    utils::tar(file.path(contrib, paste0(name, "_1.10.0.tar.gz")), name, compression = "gzip")
  }
  tools::write_PACKAGES(contrib, fields = "Title")
}

folder <- local_folder()
repository <- paste0("file://", folder)
server <- local_server(env = c(TERVIK_CRAN = repository))
socket <- server$socket()
library_folder <- file.path(server$home, "my library")

install <- function(code) {
  socket$drain()
  expect_equal(server$post("/packages/install", code = code)$status, "running")
  messages <- socket$until("install_complete")
  list(success = messages[[length(messages)]]$success, messages = messages)
}

test_that("the CRAN list is tried again after a failure and kept after a success", {
  failed <- server$get("/packages/cran-list")
  expect_equal(list(status_of(failed), failed$success, failed$packages), list(200L, FALSE, list()))
  make_repository(folder)
  listed <- list(list(name = "broken", title = "The broken one"), list(name = "tiny", title = "The tiny one"))
  expect_equal(server$get("/packages/cran-list")$packages, listed)
  file.rename(file.path(folder, "src"), file.path(folder, "away"))
  expect_equal(server$get("/packages/cran-list")$packages, listed)
  file.rename(file.path(folder, "away"), file.path(folder, "src"))
})

test_that("an added library folder is kept in the profile, once, beside the user's own lines", {
  profile <- file.path(server$home, ".Rprofile")
  odd <- file.path(server$home, 'quote"d')
  writeLines("options(first = 1)", profile)
  server$post("/packages/addlibpath", path = odd)
  cat("options(last = 1)\n", file = profile, append = TRUE)
  for (i in 1:2) reply <- server$post("/packages/addlibpath", path = library_folder)
  expect_equal(reply$libPaths[1:2], list(library_folder, odd))
  expect_equal(readLines(profile), c(
    "options(first = 1)", "", "## Tervik:libpaths:begin", "local({", "  paths <- c(",
    paste0("    ", literal(odd), ","), paste0("    ", literal(library_folder)),
    "  )", "  .libPaths(unique(c(paths, .libPaths())))", "})", "## Tervik:libpaths:end", "options(last = 1)"
  ))
  expect_equal(server$get("/packages/list")$libraries[[1L]], list(path = library_folder, packages = list()))
  expect_failure_reply(
    server$post("/packages/addlibpath", path = file.path(profile, "x")), 500L, "^Failed to create directory: "
  )
})

test_that("where no library is writable, packages go to the personal one, in the console and in a job", {
  server <- local_server(env = c(R_LIBS_USER = "~/R/%V"))
  personal <- file.path(server$home, "R", getRversion())
  # Root may write anywhere that exists.
  server$run(".ensure_writable_library('/no/such/library')")
  socket <- server$socket()
  code <- sprintf("install.packages('tiny', repos = %s)", literal(repository))
  server$run(code)
  expect_equal(dir(personal), "tiny")
  unlink(file.path(personal, "tiny"), recursive = TRUE)
  server$post("/packages/install", code = code)
  socket$until("install_complete")
  expect_equal(dir(personal), "tiny")
})

test_that("a package that fails to build ends in an error, after the others were installed", {
  job <- install(
    sprintf("install.packages(c('broken', 'tiny'), repos = %s, lib = %s)", literal(repository), literal(library_folder))
  )
  expect_false(job$success)
  expect_true("* DONE (tiny)" %in% field(of_type(job$messages, "stdout"), "text"))
  expect_match(text_of(job$messages, "stderr"), "^Error: installation of package .broken. had non-zero exit status$")
  expect_equal(
    of_type(job$messages, "packages")[[1L]]$data$libraries[[1L]]$packages,
    list(list(name = "tiny", version = "1.10.0", loaded = FALSE, isBase = FALSE))
  )
})

test_that("install.packages() shows its output as it comes, and warns of a failure", {
  skip_on_os("windows")
  withr::local_dir(local_folder())
  make_package("slow", "")
  writeLines(c("#!/bin/sh", "echo compiling", "until [ -e ../go ]; do sleep 0.1; done", "exit 1"), "slow/configure")
  Sys.chmod("slow/configure")
  code <- sprintf("install.packages(%s, tempdir(), repos = NULL)", literal(file.path(getwd(), "slow")))
  socket$drain()
  request <- server$post_later("/r/execute", code = code)
  wait_until(function() identical(socket$receive()$text, "compiling\n"))
  file.create("go")
  expect_true(request()$success)
  expect_match(text_of(socket$drain(), "stderr"), "^Warning in install.packages.*had non-zero exit status")
})

test_that("attaching and detaching show in the console and the list", {
  is_loaded <- function() server$get("/packages/list")$libraries[[1L]]$packages[[1L]]$loaded
  expect_true(server$post("/packages/load", name = "tiny")$success)
  expect_equal(field(socket$drain(), "text"), c("hello", "Warning: careful"))
  expect_true(is_loaded())
  expect_true(server$post("/packages/unload", name = "tiny")$success)
  expect_false(is_loaded())
  server$run("library(tiny)")
  expect_true(of_type(socket$drain(), "packages")[[1L]]$data$libraries[[1L]]$packages[[1L]]$loaded)

  expect_failure_reply(server$post("/packages/load", name = ""), 500L, "^Package name required$")
  expect_failure_reply(server$post("/packages/load", name = "absent"), 500L, "there is no package")
  expect_failure_reply(server$post("/packages/unload", name = "stats"), 500L, "^Cannot unload base package$")
  for (name in c("jsonlite", "httpuv")) expect_true(server$post("/packages/unload", name = name)$success)
  expect_equal(server$run("1"), "[1] 1\n")
})

test_that("versions are compared as versions", {
  check <- function(...) server$post("/packages/check-version", ...)[-1L]
  expect_equal(check(name = "tiny"), list(installed = "1.10.0", cran = "1.10.0", upToDate = TRUE))
  description <- file.path(library_folder, "tiny", "DESCRIPTION")
  writeLines(sub("1.10.0", "1.9.2", readLines(description)), description)
  expect_equal(
    check(name = "tiny", libPath = library_folder), list(installed = "1.9.2", cran = "1.10.0", upToDate = FALSE)
  )
  expect_equal(check(name = "jsonlite")[-1L], list(cran = NULL, upToDate = FALSE))
  expect_failure_reply(
    server$post("/packages/check-version", name = "jsonlite", libPath = library_folder), 500L, "no package"
  )
})

test_that("a job ends however its child does, and a line split between polls stays whole", {
  job <- install("cat('Z\\xc3'); Sys.sleep(0.5); cat('\\xbcrich\\r\\n'); cat('unfinished')")
  expect_true(job$success)
  expect_equal(field(job$messages, "text"), c("Zürich", "unfinished"))

  failures <- c(
    "stop('two\\nlines')" = "Error: two lines", "tools::pskill(Sys.getpid(), 9)" = "ended before",
    "1 +* 2" = "ended before"
  )
  failures[sprintf("install.packages('absent', repos = %s)", literal(repository))] <- "not available"
  for (code in names(failures)) {
    job <- install(code)
    expect_false(job$success)
    expect_match(text_of(job$messages, "stderr"), failures[[code]])
  }
})
