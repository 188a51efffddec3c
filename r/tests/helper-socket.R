# A WebSocket client over a plain socket: just enough of RFC 6455 to listen to the server.
#
#   socket$drain()            every message broadcast so far and not yet taken
#   socket$until("plot")      the messages up to and including the next of that type
#   socket$receive()          the next message; NULL when the server closed the connection
#   socket$send("text")

# `query` goes behind the token.
local_socket <- function(port, token, query = "", frame = parent.frame()) {
  con <- socketConnection("127.0.0.1", port, open = "r+b", blocking = TRUE, timeout = 120)
  withr::defer(close(con), frame)

  read_bytes <- function(n) {
    bytes <- readBin(con, "raw", n)
    if (length(bytes) < n) stop("The WebSocket ended or stayed silent")
    bytes
  }
  read_number <- function(n) sum(as.integer(read_bytes(n)) * 256^((n - 1L):0L))

  writeBin(con = con, charToRaw(paste0(
    "GET /console?token=", token, query, " HTTP/1.1\r\nHost: 127.0.0.1:", port, "\r\n",
    "Upgrade: websocket\r\nConnection: Upgrade\r\n",
    "Sec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\nSec-WebSocket-Version: 13\r\n\r\n"
  )))
  head <- raw()
  while (!endsWith(rawToChar(head), "\r\n\r\n")) head <- c(head, read_bytes(1L))

  receive <- function() {
    kind <- read_number(1L) %% 16L
    size <- read_number(1L)
    size <- if (size == 126L) read_number(2L) else if (size == 127L) read_number(8L) else size
    payload <- read_bytes(size)
    # Newer versions of httpuv also ping.
    switch(as.character(kind), "8" = NULL, "9" = receive(), parse_json_bytes(payload))
  }

  until <- function(type) {
    messages <- list()
    repeat {
      message <- receive() %||% stop("The server closed the WebSocket")
      messages[[length(messages) + 1L]] <- message
      if (message$type == type) return(messages)
    }
  }

  send <- function(text) writeBin(c(as.raw(c(0x81, 0x80 + nchar(text), 0, 0, 0, 0)), charToRaw(text)), con)

  # The answer to a ping comes after everything that was sent before it.
  drain <- function() {
    send("ping")
    utils::head(until("pong"), -1L)
  }

  list(receive = receive, until = until, drain = drain, send = send)
}

of_type <- function(messages, type) Filter(function(message) message$type == type, messages)

text_of <- function(messages, type) paste(vapply(of_type(messages, type), `[[`, "", "text"), collapse = "")
