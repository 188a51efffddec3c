server <- local_server()
socket <- server$socket()

start_with <- function(...) {
  server$post("/session/reset")
  server$run(c(...))
  socket$drain()
}

by_name <- function(objects) structure(objects, names = field(objects, "name"))

global_objects <- function() by_name(server$get("/env/list")$environments[[1L]]$objects)

user_names <- function() server$value("setdiff(ls(), .tervik_env$system_names)")

test_that("objects are described by class, shape and a short preview", {
  start_with(
    "frame <- iris; `my data` <- cars['speed']; f <- function(a, ...) a; few <- c(1.5, 10); many <- letters",
    "counts <- table(c(1, 1)); kinds <- factor(c('u', 'v')); nothing <- NULL; env <- new.env(); items <- list(1, 2)",
    "layer <- sf::st_as_sf(cars, coords = 1:2); setClass('P', list(a = 'numeric')); s4 <- new('P')",
    "length.odd <- function(x) stop('no'); odd <- structure(1, class = 'odd')",
    "call <- (function(absent) environment())(); formal <- list(alist(a = ))",
    "grid <- terra::rast(nrows = 6200, ncols = 8000); lazy <- dbplyr::lazy_frame(a = 1, b = 2)",
    "empty <- data.frame(); model <- lm(dist ~ speed, cars)",
    "makeActiveBinding('broken', function() stop('no'), environment())"
  )
  objects <- global_objects()
  previews <- c(
    frame = "150 obs. of 5 variables", f = "function(a, ...)", few = " 1.5 10.0", many = "a b c d e ...",
    kinds = "u v", env = "<environment>", items = "List of 2", layer = "50 obs. of 1 variables", s4 = "P",
    nothing = "NULL", broken = "NULL", empty = "0 obs. of 0 variables", formal = "List of 1", model = "List of 12",
    grid = "8,000 \u00d7 6,200 cells, 1 band", lazy = "Lazy table of 2 variables"
  )
  expect_equal(field(objects[names(previews)], "preview"), previews)
  expect_equal(objects[["my data"]], list(
    name = "my data", class = "data.frame", size = as.numeric(object.size(cars["speed"])), length = 1,
    dim = list(50, 1), preview = "50 obs. of 1 variables", isEnvironment = FALSE, isList = FALSE, isDataFrame = TRUE,
    columns = list(list(name = "speed", type = "numeric"))
  ))
  expect_equal(objects$counts$dim, list(1))
  expect_equal(objects$env[c("length", "dim", "children")], list(length = NULL, dim = NULL, children = list()))
  expect_equal(objects$layer[c("isList", "columns")], list(isList = FALSE, columns = NULL))
  expect_equal(objects$odd$class, "odd")

  stats <- by_name(server$get("/env/list")$environments)[["package:stats"]]
  expect_true(stats$isSearchPath)
  expect_equal(by_name(stats$objects)$median, list(
    name = "median", class = "function", size = 0, length = NULL, dim = NULL, preview = "",
    isEnvironment = FALSE, isList = FALSE
  ))
})

test_that("children stop at cycles and at the third level", {
  start_with(
    "e <- new.env(); e$self <- e; e$a <- new.env(); e$a$b <- new.env(); e$a$b$c <- new.env()",
    "l <- list(1, deep = list(deeper = list(1)), env = e)"
  )
  objects <- global_objects()
  e <- by_name(objects$e$children)
  expect_false("children" %in% names(e$self))
  expect_equal(e$a$children[[1L]]$children[[1L]]$name, "c")
  expect_null(e$a$children[[1L]]$children[[1L]]$children)
  l <- by_name(objects$l$children)
  expect_named(l, c("[[1]]", "deep", "env"))
  expect_named(l$deep$children[[1L]], c("name", "class", "size", "length", "dim", "preview", "isEnvironment", "isList"))
  expect_equal(field(l$env$children, "name"), c("a", "self"))
})

test_that("of thousands of records only the first have rows of their own", {
  start_with("records <- rep(list(list(id = 1, tags = list('a', 'b'))), 9000)")
  rows <- global_objects()$records$children
  expect_equal(which(lengths(lapply(rows, `[[`, "children")) == 2L), 1:5000)
  expect_length(rows, 9000)
})

test_that("the size of long text is estimated closely", {
  start_with("distinct <- paste('text', 1:50000); repeated <- rep(letters, 2000); frame <- data.frame(distinct, n = 1)")
  for (object in global_objects()[c("distinct", "repeated", "frame")]) {
    expect_equal(object$size, server$value(sprintf("as.numeric(object.size(%s))", object$name)), tolerance = 0.05)
  }
})

test_that("a lazy table is listed without knowing its rows", {
  skip_if_not_installed("duckdb")
  start_with("con <- DBI::dbConnect(duckdb::duckdb()); lazy <- dplyr::copy_to(con, cars)")
  lazy <- global_objects()$lazy
  expect_equal(lazy[c("class", "dim")], list(class = "tbl_dbi", dim = list(NULL, 2)))
  expect_null(lazy$tvikProxy)
})

test_that("a change that an object's preview shows is broadcast, one further in is not", {
  start_with("v <- 1:7; n <- 5; f <- factor('a'); d <- as.difftime(1, units = 'mins'); g <- function(x) x")
  server$run("v[7] <- 5L")
  expect_length(socket$drain(), 0L)
  previews <- c(n = "9", f = "b", d = "1 hours", g = "function(x, y)")
  changes <- c("n <- 9", "f <- factor('b')", "d <- as.difftime(1, units = 'hours')", "g <- function(x, y) x")
  for (i in seq_along(changes)) {
    server$run(changes[[i]])
    name <- names(previews)[[i]]
    expect_equal(by_name(socket$drain()[[1L]]$data$objects)[[name]]$preview, previews[[name]])
  }
  server$run("v[8] <- 5L")
  messages <- socket$drain()
  expect_equal(field(messages, "type"), "env")
  expect_equal(messages[[1L]]$data, server$get("/env/list")$environments[[1L]])
})

test_that("each change reaches the intended object and not its namesake", {
  start_with(
    "x <- 'global'; inner <- list2env(list(x = 'top')); e <- list2env(list(inner = list2env(list(x = 'nested'))))",
    "`my env` <- new.env(); `my data` <- cars"
  )
  contents <- function() {
    server$value("unlist(list(x = get0('x'), inner = as.list(inner), e = as.list(e$inner), my = as.list(`my env`)))")
  }
  steps <- list(
    list("/env/rename", list(oldName = "x", newName = "y", envName = "e$inner"), c(e.y = "nested")),
    list("/env/rename", list(oldName = "y", newName = "y", envName = "e$inner"), c(e.y = "nested")),
    list("/env/move", list(name = "y", fromEnv = "e$inner", toEnv = 'e[["inner"]]'), c(e.y = "nested")),
    list("/env/move", list(name = "y", fromEnv = "e$inner", toEnv = "my env"), c(my.y = "nested")),
    list(
      "/env/copy", list(name = "y", fromEnv = "`my env`", toEnv = "e$inner"), c(e.y_copy = "nested", my.y = "nested")
    ),
    list("/env/remove", list(name = "y_copy", envName = "e$inner"), c(my.y = "nested")),
    list("/env/remove", list(name = "x", envName = "e$inner"), c(my.y = "nested"))
  )
  for (step in steps) {
    expect_true(server$post(step[[1L]], .body = step[[2L]])$success)
    expect_equal(contents(), c(x = "global", inner.x = "top", step[[3L]]), info = to_json(step[1:2]))
  }

  expect_failure_reply(server$post("/env/rename", oldName = "x", newName = "z", envName = "e"), 500L, "'x' not found")
  expect_failure_reply(server$post("/env/move", name = "x"), 500L, "^toEnv required$")
  expect_failure_reply(server$post("/env/move", name = "x", toEnv = "gone"), 500L, "^Environment 'gone' not found$")
  expect_failure_reply(server$post("/env/move", name = "x", toEnv = "package:stats"), 500L, "cannot add")
  expect_failure_reply(
    server$post("/env/move", name = "sd", fromEnv = "package:stats", toEnv = ".GlobalEnv"), 500L, "locked"
  )
  expect_failure_reply(server$post("/env/move", name = "e", toEnv = "e$inner"), 500L, "into itself")

  server$post("/env/copy", name = "my data")
  server$post("/env/create", name = "fresh", parentEnv = "package:stats")
  expect_setequal(user_names(), c("x", "inner", "e", "my env", "my data", "my data_copy", "fresh"))
  expect_equal(server$value("environmentName(parent.env(fresh))"), "package:stats")
})

test_that("objects of every kind are renamed, copied, moved and removed unchanged", {
  skip_if_not_installed("duckdb")
  start_with(
    ".con <- DBI::dbConnect(duckdb::duckdb()); setClass('P', list(a = 'numeric')); box <- new.env()",
    ".kept <- list(`my data` = cars, items = list(1, NULL), kinds = factor('u'), s4 = new('P', a = 1))",
    ".kept$lazy <- dplyr::copy_to(.con, cars); list2env(.kept, globalenv())"
  )
  names <- server$value("names(.kept)")
  expect_equal(unlist(server$post("/object/vector", name = "kinds")$values), "u")
  expect_equal(server$post("/object/dataframe", name = "my data")$totalRows, 50L)
  step <- function(route, body, global, boxed = character()) {
    for (name in names) expect_true(server$post(route, .body = body(name))$success)
    expect_setequal(field(global_objects()$box$children, "name") %||% character(), boxed)
    expect_setequal(user_names(), c("box", global))
    expect_true(server$value(c(
      "local({ now <- c(mget(setdiff(ls(.GlobalEnv), c('box', .tervik_env$system_names)), .GlobalEnv), as.list(box))",
      "identical(unname(now), unname(.kept[sub('2(_copy)?$', '', names(now))])) })"
    )))
  }
  renamed <- paste0(names, "2")
  copies <- paste0(renamed, "_copy")
  step("/env/rename", function(name) list(oldName = name, newName = paste0(name, "2")), renamed)
  step("/env/copy", function(name) list(name = paste0(name, "2")), c(renamed, copies))
  step("/env/move", function(name) list(name = paste0(name, "2"), toEnv = "box"), copies, renamed)
  step("/env/remove", function(name) list(name = paste0(name, "2"), envName = "box"), copies)
})

test_that("a database link follows a rename and ends when the variable holds something else", {
  skip_if_not_installed("duckdb")
  start_with("source <- cars")
  db <- local_database(server)
  db$save("source", "roads")
  for (name in c("a", "b", "c")) db$connect("roads", name)
  linked <- function(objects = global_objects()) names(Filter(function(object) !is.null(object$tvikProxy), objects))
  expect_equal(global_objects()$a$tvikProxy, list(
    handle = db$handle, name = "roads", kind = "data.frame", spatialFormat = NULL, geometryType = NULL,
    geometryColumn = NULL, pkColumn = "_tvik_rowid", crs = NULL
  ))

  server$post("/env/rename", oldName = "a", newName = "renamed")
  server$post("/env/rename", oldName = "source", newName = "b")
  server$post("/env/copy", name = "c")
  expect_equal(linked(), c("c", "renamed"))

  server$run("1")
  socket$drain()
  server$run("c <- dplyr::filter(c, speed > 10)")
  expect_equal(linked(by_name(of_type(socket$drain(), "env")[[1L]]$data$objects)), "renamed")

  server$post("/env/save", filePath = file.path(server$home, "links.RData"), excludeSystem = TRUE)
  warnings <- text_of(socket$drain(), "stderr")
  expect_match(warnings, "'c' will not work after loading")
  expect_false(grepl("'renamed'", warnings))
})

test_that("a raster layer is dropped when only its values change", {
  start_with("elev <- terra::rast(volcano, crs = 'EPSG:3857')")
  expect_true(server$post("/raster/register", name = "elev", envName = ".GlobalEnv", layerId = "rl_1")$success)
  server$run("elev <- elev * 2")
  expect_equal(of_type(socket$drain(), "raster_layer_invalidated")[[1L]]$data$layerId, "rl_1")
})

test_that("the reset removes everything of the user's, also under a system name", {
  start_with(".hidden <- 1; route <- 'A1'; x <- 1")
  expect_true(server$post("/session/reset")$success)
  expect_equal(server$value("setdiff(ls(all.names = TRUE), .tervik_env$system_names)"), character())
  expect_true(server$value("is.function(route) && exists('.Random.seed')"))
})

test_that("frames that an error left for debugging are listed without running their code again", {
  server$run("runs <- 0; f <- function(x) x; work <- function() { runs <<- runs + 1; stop('e') }")
  server$execute("withCallingHandlers(f(work()), error = function(e) dump.frames())")
  expect_equal(server$run("runs; class(last.dump)"), "[1] 1\n[1] \"dump.frames\"\n")
})

test_that("listing an object leaves the user's S4 methods for R's own functions in force", {
  server$run("setClass('Trip', contains = 'numeric'); trip <- new('Trip', 1:3 + 0)")
  server$run("setMethod('length', 'Trip', function(x) 42L); setMethod('dim', 'Trip', function(x) 6:7)")
  expect_equal(server$run("length(trip); dim(trip)"), "[1] 42\n[1] 6 7\n")
})
