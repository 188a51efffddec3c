# A new project database, open in the server.
#
#   db$save("cars")                          stores an expression's value, under its own name by default
#   db$load("cars")                          the stored object, read back
#   db$call("/dataset/preview", "cars")      a route about a stored object; a failure fails the test
#   db$refusal("/dataset/preview", "nope")   the error text of a route that has to fail
#   db$sql("SELECT 1")                       a query on the server's own connection

succeeded <- function(reply) {
  if (!isTRUE(reply$success)) stop("The server answered: ", reply$error)
  invisible(reply)
}

local_database <- function(server, path = file.path(local_folder(frame), "test.Tvik"), frame = parent.frame()) {
  db <- new.env()
  db$path <- path
  db$open <- function() db$handle <- succeeded(server$post("/db/open", filePath = path))$handle
  db$close <- function() server$post("/db/close", handle = db$handle)
  post <- function(.route, .name, ...) server$post(.route, handle = db$handle, name = .name, ...)

  db$call <- function(...) succeeded(post(...))
  db$refusal <- function(...) post(...)$error %||% stop("The server did not refuse")
  db$try_save <- function(source, name = source, ...) post("/db/import-object", NULL, sourceVarName = source, targetName = name, ...)
  db$save <- function(...) succeeded(db$try_save(...))
  db$connect <- function(name, var, mode = "connect") db$call("/db/connect-object", name, varName = var, mode = mode)
  db$load <- function(name) {
    db$connect(name, "loaded", "load")
    server$value("loaded")
  }
  db$objects <- function() {
    objects <- db$call("/db/list-objects", NULL)$objects
    stats::setNames(objects, vapply(objects, `[[`, "", "name"))
  }
  db$con <- function() sprintf(".tvik_get_con(%s)", literal(db$handle))
  db$sql <- function(sql) server$value(sprintf("DBI::dbGetQuery(%s, %s)", db$con(), literal(sql)))

  if (!file.exists(path)) succeeded(server$post("/db/create", filePath = path))
  db$open()
  withr::defer(db$close(), frame)
  db
}

# The stored object behind each database-backed variable, by variable.
proxies_of <- function(server) {
  proxies <- succeeded(server$get("/db/proxies"))$proxies
  stats::setNames(vapply(proxies, `[[`, "", "name"), vapply(proxies, `[[`, "", "varName"))
}
