# The real server process, and a plain HTTP client for it.
#
#   server <- local_server()                 stopped when the calling file or test ends
#   server$get("/env/list")                  the parsed body, with attributes "status" and "headers"
#   server$post("/env/remove", name = "x")
#   server$run("x <- 1")                     the printed output; an R error fails the test
#   server$value("x + 1")                    the value of an expression in the session
#   server$socket()                          a WebSocket client, see helper-socket.R

SERVER_SCRIPT <- normalizePath(file.path("..", "server.R"))

`%||%` <- function(x, y) if (is.null(x)) y else x

status_of <- function(reply) attr(reply, "status")

# An R string literal, for putting paths into code.
literal <- function(text) encodeString(text, quote = '"')

wait_until <- function(condition, what = "the condition", seconds = 60) {
  deadline <- Sys.time() + seconds
  while (!isTRUE(condition())) {
    if (Sys.time() > deadline) stop("Timed out waiting for ", what)
    Sys.sleep(0.02)
  }
}

local_folder <- function(frame = parent.frame()) {
  folder <- tempfile("tervik-test-")
  dir.create(folder)
  withr::defer(unlink(folder, recursive = TRUE), frame)
  normalizePath(folder)
}

new_token <- function() paste(sample(c(0:9, letters[1:6]), 32L, replace = TRUE), collapse = "")

# `env` adds environment variables. The server gets a home folder of its own, so that no test
# touches the developer's profile or recent files.
local_server <- function(env = character(), token = new_token(), frame = parent.frame()) {
  server <- new.env()
  server$home <- local_folder(frame)
  server$token <- token
  log_file <- file.path(server$home, "server.log")

  server$log <- function() readLines(log_file, warn = FALSE)

  server$start <- function() {
    variables <- c(
      HOME = server$home, R_USER = server$home, R_USER_DATA_DIR = file.path(server$home, "data"), TMPDIR = server$home,
      R_LIBS = paste(.libPaths(), collapse = .Platform$path.sep), TESTTHAT = "", TERVIK_TOKEN = server$token
    )
    variables[names(env)] <- env
    inherited <- Sys.getenv()
    server$process <- processx::process$new(
      file.path(R.home("bin"), "Rscript"), SERVER_SCRIPT,
      env = c(inherited[!names(inherited) %in% names(variables)], variables), stdout = log_file, stderr = "2>&1"
    )
    wait_until(function() "TERVIK_READY" %in% server$log() || !server$process$is_alive(), "the server")
    if (!server$process$is_alive()) stop("The server did not start:\n", paste(server$log(), collapse = "\n"))
    server$port <- as.integer(sub("TERVIK_PORT:", "", grep("^TERVIK_PORT:", server$log(), value = TRUE)))
  }

  server$kill <- function(signal = tools::SIGKILL) {
    if (server$process$is_alive()) server$process$signal(signal)
    server$process$wait()
  }

  # A new process with a new token, in the same home folder.
  server$restart <- function(signal = tools::SIGTERM) {
    server$kill(signal)
    server$token <- new_token()
    server$start()
  }

  add_http_client(server)
  server$socket <- function(token = server$token, query = "", frame = parent.frame()) {
    local_socket(server$port, token, query, frame)
  }

  server$start()
  withr::defer(server$kill(), frame)
  server
}

# Its files can't grow beyond what `limit_files(bytes)` allows, which looks to it like a full disk.
local_limited_server <- function(frame = parent.frame()) {
  skip_if_not(nzchar(Sys.which("prlimit")), "the size limit needs prlimit")
  skip_if_not(grepl("bash", readLines(file.path(R.home("bin"), "R"), 1L)), "the signal is ignored through bash")
  profile <- file.path(local_folder(frame), "ignore.sh")
  writeLines("trap '' XFSZ", profile)
  server <- local_server(c(BASH_ENV = profile), frame = frame)
  server$limit_files <- function(bytes) {
    system2("prlimit", c("--pid", server$process$get_pid(), paste0("--fsize=", bytes)))
  }
  server
}

add_http_client <- function(server) {
  # Gives status, headers (names in lower case) and the body as bytes.
  server$request <- function(method, path, body = NULL, token = server$token, host = NULL) {
    handle <- curl::new_handle(customrequest = method, noproxy = "*", path_as_is = TRUE, timeout = 300L)
    curl::handle_setheaders(handle, .list = c(list(Expect = ""), "X-Session-Token" = token, Host = host))
    if (!is.null(body)) curl::handle_setopt(handle, postfields = charToRaw(enc2utf8(body)))
    reply <- curl::curl_fetch_memory(sprintf("http://127.0.0.1:%d%s", server$port, path), handle)
    list(status = reply$status_code, headers = curl::parse_headers_list(reply$headers), body = reply$content)
  }

  request_json <- function(...) {
    reply <- server$request(...)
    structure(parse_json_bytes(reply$body), status = reply$status, headers = reply$headers)
  }

  server$get <- function(.path) request_json("GET", .path)

  # The body's fields are the further arguments, or the list `.body`.
  server$post <- function(.path, ..., .body = list(...)) request_json("POST", .path, to_json(.body))

  # Sends a request without waiting; calling the result waits for the parsed body.
  server$post_later <- function(.path, ...) {
    body <- charToRaw(to_json(list(...)))
    con <- socketConnection("127.0.0.1", server$port, open = "r+b", blocking = TRUE, timeout = 120)
    head <- "POST %s HTTP/1.1\r\nHost: 127.0.0.1:%d\r\nX-Session-Token: %s\r\nContent-Length: %d\r\n\r\n"
    writeBin(c(charToRaw(sprintf(head, .path, server$port, server$token, length(body))), body), con)
    function() {
      on.exit(close(con))
      headers <- ""
      while (!endsWith(headers, "\r\n\r\n")) headers <- paste0(headers, readChar(con, 1L, useBytes = TRUE)[[1L]])
      parse_json_bytes(readBin(con, "raw", as.integer(sub(".*Content-Length: ([0-9]+).*", "\\1", headers))))
    }
  }

  server$execute <- function(code) server$post("/r/execute", code = paste(code, collapse = "\n"))

  server$run <- function(code) {
    reply <- server$execute(code)
    if (!isTRUE(reply$success)) stop("The session answered: ", reply$error)
    invisible(reply$output)
  }

  server$value <- function(code) {
    file <- file.path(server$home, "value.rds")
    server$run(sprintf("base::saveRDS({\n%s\n}, %s)", paste(code, collapse = "\n"), literal(file)))
    readRDS(file)
  }
}

to_json <- function(value) as.character(jsonlite::toJSON(value, auto_unbox = TRUE, digits = NA, null = "null"))

parse_json_bytes <- function(bytes) {
  text <- rawToChar(bytes)
  Encoding(text) <- "UTF-8"
  jsonlite::parse_json(text)
}

# The member `name` of each item.
field <- function(items, name) unlist(lapply(items, `[[`, name))

expect_failure_reply <- function(reply, status, error) {
  testthat::expect_equal(list(status_of(reply), reply$success), list(status, FALSE))
  testthat::expect_match(reply$error, error)
}
