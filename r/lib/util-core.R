# Requests, replies and broadcasts: what every handler is made of.

`%||%` <- function(x, y) if (is.null(x)) y else x

.setting <- function(variable, default) if (nzchar(Sys.getenv(variable))) Sys.getenv(variable) else default

CRAN_REPOSITORY <- .setting("TERVIK_CRAN", "https://ftp.osuosl.org/pub/cran")

# The value of `expr`, or `fallback` when it fails.
.or_else <- function(expr, fallback = NULL) tryCatch(expr, error = function(e) fallback)

.is_text <- function(x) is.character(x) && length(x) == 1L && !is.na(x) && nzchar(x)

.set_locked <- function(name, value, env) {
  unlockBinding(name, env)
  assign(name, value, envir = env)
  lockBinding(name, env)
}

.epoch_ms <- function() sprintf("%.0f", as.numeric(Sys.time()) * 1000)

# For what is served without the token. R's generator is the user's, and could be guessed from a seed.
.random_id <- function(prefix) {
  if (!file.exists("/dev/urandom")) return(paste(c(prefix, as.character(openssl::rand_bytes(16L))), collapse = ""))
  source <- file("/dev/urandom", "rb", raw = TRUE)
  on.exit(close(source))
  paste(c(prefix, as.character(readBin(source, "raw", 16L))), collapse = "")
}

# A line for the shell's log. Connection 1 is the process's own output, whatever sink is in force.
.log_line <- function(...) cat(..., "\n", sep = "", file = getConnection(1L))

# Calls `generic` as the user's code would: S3 methods defined in .GlobalEnv aren't seen from the server.
.dispatch_globally <- function(generic, x) eval(quote(generic(x)), list(generic = generic, x = x), globalenv())

parse_body <- function(req) {
  body <- .or_else({
    text <- rawToChar(req$rook.input$read())
    Encoding(text) <- "UTF-8"
    jsonlite::parse_json(text)
  })
  # httpuv would close the body's connection after the reply, and brings R down when the user's code
  # has called closeAllConnections() meanwhile.
  .or_else(close(req$.bodyData))
  req$.bodyData <- NULL
  if (is.list(body)) body else list()
}

.required <- function(body, field) body[[field]] %||% stop(field, " required", call. = FALSE)

.COMMON_HEADERS <- list(
  "Access-Control-Allow-Origin" = "*",
  "Access-Control-Allow-Methods" = "GET, POST, OPTIONS",
  "Access-Control-Allow-Headers" = "Content-Type, X-Session-Token",
  # httpuv answers in 48 ms on a kept connection and in 3 ms on a fresh one.
  "Connection" = "close",
  # It would also compress every reply, which takes ten times as long as sending it.
  "Content-Encoding" = "identity"
)

# Any reply. `body` is one text or raw bytes; `headers` add to the common ones or replace them.
.raw_response <- function(body, content_type, status = 200L, headers = list()) {
  all_headers <- c(list("Content-Type" = content_type), .COMMON_HEADERS)
  all_headers[names(headers)] <- headers
  list(status = as.integer(status), headers = all_headers, body = body)
}

json_response <- function(data, status = 200L) .raw_response(.to_json(data), "application/json", status)

error_response <- function(msg, status = 500L) json_response(list(success = FALSE, error = msg), status)

ok_response <- function(result = NULL, code = "", message = "") {
  json_response(list(success = TRUE, result = result, code = code, message = message))
}

options_response <- function() {
  list(status = 204L, headers = c(.COMMON_HEADERS, "Access-Control-Max-Age" = "7200"), body = "")
}

.success_response <- function(...) json_response(list(success = TRUE, ...))

# The reply that `expr` gives, or its failure as an error reply. Routes whose callers read failures
# from the body pass status 200.
.reply_or_error <- function(expr, status = 500L) {
  tryCatch(
    expr,
    error = function(e) error_response(conditionMessage(e), status),
    interrupt = function(i) error_response("Interrupted", status)
  )
}

.warn_in_console <- function(...) broadcast_console(paste0("Warning: ", ...), "stderr")

broadcast_system <- function(data) .broadcast_json(.to_json(data))

# The htmlwidget that `x` is or stands for, else NULL.
.as_htmlwidget <- function(x) {
  if (inherits(x, "htmlwidget")) return(x)
  if (inherits(x, "tmap") && requireNamespace("tmap", quietly = TRUE)) {
    mode <- .or_else(suppressMessages(tmap::tmap_mode()))
    return(if (identical(mode, "view")) .or_else(tmap::tmap_leaflet(x)))
  }
  if (isS4(x) && inherits(x, "mapview")) .or_else(methods::slot(x, "map"))
}
