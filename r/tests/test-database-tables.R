server <- local_server()
seed <- server$value(".Random.seed")

cells <- function(reply, column) {
  position <- match(column, vapply(reply$columns, `[[`, "", "name"))
  vapply(reply$rows, function(row) row[[position]] %||% NA_character_, "")
}

test_that("objects come back identical", {
  db <- local_database(server)
  objects <- c(
    fit = "lm(dist ~ speed, cars)",
    Roads = "data.frame(id = 1:2)",
    roads = "data.frame(id = 3:5)",
    "Straße 'ü\"" = 'data.frame(`größe "x"` = c("Ärger", NA, "NA", iconv("é", "UTF-8", "latin1")), check.names = FALSE)',
    factors = 'data.frame(f = factor(c("z", NA, "a"), c("z", "unused", "a"), ordered = TRUE), none = factor(NA), na = addNA(c(1, NA, 2)))',
    times = 'data.frame(d = as.Date(c("2020-02-29", NA)), i = data.table::as.IDate("2020-01-01"),
      t = as.POSIXct("2020-06-01 12:00:00.25", tz = "Pacific/Auckland"), h = as.difftime(c(1, 0.1), units = "hours"))',
    numbers = "tibble::tibble(x = c(NA, NaN, Inf, 1 / 3), big = bit64::as.integer64('9007199254740993'), b = NA, m = units::set_units(1:4, m))",
    labelled = 'tibble::tibble(x = haven::labelled(1:2, c(yes = 1L), label = "Question"))',
    nested = 'tibble::tibble(l = list(1, NULL, list("a")), m = matrix(1:6, 3), z = 1i, d = data.frame(a = 1:3))',
    grouped = "dplyr::group_by(iris, Species)",
    series = "data.frame(level = Nile)",
    halves = "data.frame(x = structure(c(0.5, 2), class = c('labelled', 'integer')))",
    misread = 'data.frame(s = c("Stra\\xdfe", NA), f = structure(1:2, levels = c("\\xe4", "a"), class = "factor"))',
    both_missing = 'data.frame(f = structure(c(1L, 2L, NA), levels = c("a", NA), class = "factor"))',
    odd_times = "data.frame(mean = .Date(c(0.5, 1)), far = .Date(1e10), ms = .POSIXct(1.6e15), none = .POSIXct(NA))",
    hostile = 'setNames(data.frame(1, 2, 3, 4, 5), c("a\\"; DROP TABLE _tvik_objects; --", "?", "%s", "rowid", "*"))',
    named = "mtcars",
    subset = "cars[c(9, 3), ]",
    empty = "data.frame()",
    no_rows = "iris[0, ]",
    no_names = "mtcars[0, ]",
    image = "as.raster(matrix(0:1, 2, 2))",
    nothing = "NULL"
  )
  for (name in names(objects)) db$save(objects[[name]], name)
  for (name in names(objects)) expect_identical(db$load(name), server$value(objects[[name]]), label = name)
  expect_equal(cells(db$call("/dataset/preview", "series", limit = 1), "level"), "1120")
  expect_equal(cells(db$call("/dataset/preview", "halves"), "x"), c("0.5", "2"))
  kinds <- vapply(db$objects()[c("fit", "roads", "nested", "image")], `[[`, "", "kind")
  expect_equal(unname(kinds), c("rds", "data.frame", "tibble", "image"))

  db$save("data.table::data.table(a = 2:1, key = 'a')", "keyed")
  db$connect("keyed", "dt", "load")
  expect_equal(server$value("{ dt[, b := a]; c(data.table::key(dt), names(dt)) }"), c("a", "a", "b"))

  db$save("list(terra::vect('POINT (1 2)'))", "pointers")
  db$connect("pointers", "p", "load")
  expect_equal(server$value("c(terra::crds(p[[1]]))"), c(1, 2))
})

test_that("a table comes without the attributes that would load dead, and no refusal names our own parts", {
  db <- local_database(server)
  pointer <- 'methods::new("externalptr")'
  with_pointers <- "structure(%s, problems = %s, more = list(%s), kept = quote(a))"
  read <- sprintf(with_pointers, "data.frame(a = 1:2)", pointer, pointer)
  column <- sprintf("data.frame(a = %s)", sprintf(with_pointers, "1:2", pointer, pointer))
  db$save(read, "t")
  expect_identical(db$load("t"), structure(data.frame(a = 1:2), kept = quote(a)))
  db$save(column, "t")
  expect_identical(db$load("t"), data.frame(a = structure(1:2, kept = quote(a))))
  expect_match(db$try_save(sprintf("data.frame(id = 1, doc = I(list(%s)))", pointer), "t")$error, "this 'doc' will not work")
})

test_that("a refused import leaves the old object", {
  db <- local_database(server)
  db$save("cars", "t")
  expect_match(db$try_save("data.frame(id = 1, ID = 2)", "t")$error, "'id', 'ID'")
  expect_match(db$try_save(sprintf("list(%s)", db$con()), "t")$error, "will not work after loading")
  expect_identical(db$load("t"), cars)

  swallowing <- "local({ con <- %s; try(.tvik_transaction(con, try(DBI::dbExecute(con, 'SELECT error(1::VARCHAR)'), TRUE)), TRUE) })"
  expect_match(server$value(sprintf(swallowing, db$con())), "aborted")
})

test_that("replacing and deleting clear what was stored", {
  db <- local_database(server)
  db$save("mtcars", "t")
  db$connect("t", "lazy")
  db$save("lazy", "t")
  expect_identical(db$load("t"), mtcars)
  db$save("dplyr::filter(lazy, cyl == 6)", "t")
  expect_equal(db$objects()$t$n_rows, 7)

  db$save("terra::rast(volcano)", "t")
  expect_false("data_t" %in% db$sql("SHOW TABLES")$name)
  db$call("/db/delete-object", "t")
  expect_equal(db$sql("SELECT count(*) AS n FROM _tvik_raster_tiles")$n, 0)
  expect_length(db$objects(), 0)
  expect_length(proxies_of(server), 0)
})

test_that("pages follow the keys through edits and deletions", {
  db <- local_database(server)
  db$save("data.frame(x = 1:700 * 1e5, y = NA_real_, row.names = paste0('r', 1:700))", "t")
  page <- db$call("/dataset/preview", "t", offset = 500, limit = 500)
  expect_equal(page[c("totalRows", "pkColumn")], list(totalRows = 700, pkColumn = "_tvik_rowid"))
  expect_length(page$rows, 200)
  expect_equal(page$rows[[1]], list("501", "50100000", NULL))

  gone <- c(1, 2, 10:300, 305, 700)
  db$call("/dataset/update-cell", "t", rowId = 3, column = "y", value = 1 / 3)
  db$call("/dataset/delete-rows", "t", rowIds = gone)
  for (offset in c(0, 5, 100, 400, 900)) {
    expected <- utils::head(setdiff(1:700, gone)[seq_len(700 - length(gone)) > offset], 10)
    expect_equal(as.integer(cells(db$call("/dataset/preview", "t", offset = offset, limit = 10), "_tvik_rowid")), expected)
  }
  expect_equal(cells(db$call("/db/preview-object", "t", n = 1), "y"), "0.333333333333333")
  expect_equal(rownames(db$load("t")), paste0("r", setdiff(1:700, gone)))
  expect_equal(db$objects()$t$n_rows, 700 - length(gone))
})

test_that("a cell holds what was typed, or the edit is refused", {
  db <- local_database(server)
  db$save(name = "t", 'tibble::tibble(i = 1:2, x = 0, f = factor("a"), b = TRUE, d = as.Date("2020-01-01"), s = "a", l = I(list(1, 2)),
    t = as.POSIXct("2020-01-01", tz = "Asia/Tokyo"), h = as.difftime(1, units = "hours"))')
  edits <- list(i = 2.7, x = NULL, f = "it's", b = "FALSE", d = "2021-03-04", s = "'; --", t = "2020-05-06 07:08:09", h = "1.5")
  for (column in names(edits)) db$call("/dataset/update-cell", "t", rowId = 1, column = column, value = edits[[column]])
  page <- db$call("/dataset/preview", "t", limit = 1)
  for (column in names(edits)) expect_equal(cells(page, column), as.character(edits[[column]] %||% NA), label = column)

  edited <- db$load("t")
  expect_equal(levels(edited$f), c("a", "it's"))
  for (column in c("i", "x", "b", "d", "l", "t", "h", "_tvik_rowid", "nope")) {
    expect_type(db$refusal("/dataset/update-cell", "t", rowId = 2, column = column, value = "nonsense"), "character")
  }
  db$call("/dataset/update-cell", "t", rowId = 99, column = "f", value = "nobody's")
  expect_identical(db$load("t"), edited)
})

test_that("formulas give R's answer, in SQL where that is the same", {
  db <- local_database(server)
  data <- data.frame(speed = c(-7, 2.5, 0, NA, NaN, 1e308), n = c(2147483647L, -3L, 0L, NA, 1L, 2L), s = c("a", "c", NA, "ü", "", "a"))
  data$day <- as.Date("2020-01-01") + 0:5
  db$save(paste(deparse(data), collapse = ""), "t")
  in_sql <- c(
    "speed * 2", "-2^2 + n", "n + 1L", "n * n", "n / 0L", "speed^3", "log(speed)", "sqrt(speed)", "floor(speed) - abs(n)", "nchar(s)",
    "ifelse(speed > 0, 'up', 'it\\'s')", "!is.na(speed) & s == 'a' | n < 0", "speed - -1"
  )
  in_r <- c("cumsum(speed)", "round(speed)", "n %% 3", "s < 'b'", "speed^0", "day + 1", "factor(s)", "mean(n, na.rm = TRUE)", "as.list(n)")
  for (formula in c(in_sql, in_r)) {
    reply <- db$call("/dataset/add-column", "t", newColumn = formula, formula = formula)
    expect_equal(reply$used_pushdown, formula %in% in_sql, label = formula)
  }
  stored <- db$load("t")
  for (formula in c(in_sql, in_r)) {
    expect_identical(stored[[formula]], rep(suppressWarnings(eval(str2lang(formula), data)), length.out = 6), label = formula)
  }

  db$call("/dataset/add-column", "t", newColumn = "n", formula = "n / 2")
  db$call("/dataset/add-column", "t", newColumn = "day", formula = "format(day)")
  expect_identical(db$load("t")[1:4], transform(data, n = n / 2, day = format(day)))
  expect_match(db$refusal("/dataset/add-column", "t", newColumn = "z", formula = "1:4"), "one for each of the 6 rows")
  expect_match(db$refusal("/dataset/add-column", "t", newColumn = "SPEED", formula = "1"), "'speed', 'SPEED'")
})

test_that("column changes carry attributes and variables along", {
  db <- local_database(server)
  db$save("data.frame(h = as.difftime(1:2, units = 'hours'), l = I(list(1, 'a')), x = 1)", "t")
  for (var in c("first", "second", "copied")) db$connect("t", var)
  server$run("copied <- dplyr::collect(copied)")
  db$call("/dataset/rename-column", "t", oldName = "h", newName = 'my "h"')
  db$call("/dataset/rename-column", "t", oldName = "l", newName = "L")
  db$call("/dataset/delete-column", "t", column = "x")

  expect_identical(db$load("t"), data.frame(`my "h"` = as.difftime(1:2, units = "hours"), L = I(list(1, "a")), check.names = FALSE))
  expect_equal(server$value("names(dplyr::collect(second))"), c("_tvik_rowid", 'my "h"', "L"))
  expect_equal(server$value("names(copied)"), c("_tvik_rowid", "h", "l", "x"))
  expect_equal(proxies_of(server), c(first = "t", second = "t"))
  expect_equal(cells(server$post("/db/preview-tbl", varName = "dplyr::filter(first, L == 'a')", n = 5), "L"), "a")
  expect_match(db$refusal("/dataset/delete-column", "t", column = "_tvik_rowid"), "cannot be deleted")
  expect_match(db$refusal("/dataset/spatial-tile", "t"), "not supported")
})

test_that("a query is shown and saved with the values of its table", {
  db <- local_database(server)
  server$run('trips <- data.frame(
    n = 1:3, start = as.POSIXct("2021-07-01 00:30", "Europe/Berlin") + 0:2, took = as.difftime(1:3 / 2, units = "hours"),
    id = bit64::as.integer64("9007199254740993") + 0:2, small = bit64::as.integer64(1:3), m = units::set_units(1:3, m),
    f = factor(c("z", "a", NA), c("z", "unused", "a"), ordered = TRUE), stops = I(list(1, 2:3, "a")),
    row.names = c("x", "y", "z")
  )')
  db$save("trips", "Straße 1")
  db$connect("Straße 1", "lazy")
  queries <- c(
    "dplyr::filter(%s, n > 1)", "dplyr::filter(%s, n > 5)", "head(dplyr::arrange(%s, dplyr::desc(n)), 2)",
    "dplyr::rename(%s, took = start, start = took)", "dplyr::select(%s, id, m)", "dplyr::transmute(%s, m = n * 1.5)",
    "dplyr::summarise(%s, last = max(id, na.rm = TRUE))", "dplyr::semi_join(%s, dplyr::filter(%1$s, n == 2), by = 'n')",
    "dplyr::arrange(dplyr::inner_join(%s, dplyr::mutate(%1$s, n = n + 1L), by = 'n'), n)"
  )
  for (query in queries) {
    db$save(sprintf(query, "lazy"), "result")
    saved <- as.list(db$load("result"))
    expect_identical(saved[!startsWith(names(saved), "_tvik")], as.list(server$value(sprintf(query, "trips"))), info = query)
  }
  shown <- server$post("/db/preview-tbl", varName = "dplyr::filter(lazy, n == 1)")
  expect_equal(c(cells(shown, "start"), cells(shown, "id")), c("2021-07-01 00:30:00", "9007199254740993"))
  expect_match(db$try_save("dplyr::select(lazy, n, stops)", "Straße 1")$error, "only a text for each value of 'stops'")
  db$save("dplyr::select(lazy, '_tvik_rowid', stops)", "result")
  expect_identical(db$load("result")$stops, server$value("trips$stops"))
  db$save("dplyr::filter(lazy, n > 1)", "Straße 1")
  expect_equal(rownames(db$load("Straße 1")), c("y", "z"))
})

test_that("a variable whose database can't be opened keeps its link while it stays as it was loaded", {
  server <- local_server()
  db <- local_database(server)
  variables <- c("stays", "renamed", "removed", "replaced")
  db$save("cars")
  db$save("terra::rast(volcano)", "elev")
  for (var in variables) db$connect("cars", var)
  db$connect("elev", "raster")
  saved <- file.path(server$home, "saved.RData")
  server$post("/env/save", filePath = saved, excludeSystem = TRUE)

  away <- paste0(db$path, ".away")
  file.rename(db$path, away)
  server$restart()
  server$post("/env/load", filePath = saved)
  proxies <- c(lapply(variables, function(var) list(varName = var, name = "cars")), list(
    list(varName = "raster", name = "elev"), list(varName = "absent", name = "cars")
  ))
  project <- list(list(filePath = db$path, inProject = "test.Tvik", proxies = proxies))
  expect_match(server$post("/db/reconnect", databases = project)$errors[[1]], "not found")
  server$run("rm(removed); replaced <- 1; absent <- 1")
  server$run("rm(absent)")
  server$post("/env/rename", oldName = "renamed", newName = "new")
  links <- server$get("/db/proxies")$proxies
  expect_equal(unique(lapply(links, `[`, c("filePath", "inProject"))), list(project[[1]][c("filePath", "inProject")]))
  expect_equal(proxies_of(server), c(stays = "cars", raster = "elev", new = "cars"))

  socket <- server$socket()
  server$post("/env/save", filePath = saved, excludeSystem = TRUE)
  expect_length(socket$drain(), 0L)

  file.rename(away, db$path)
  project[[1]]$proxies <- lapply(links, `[`, c("varName", "name"))
  db$handle <- server$post("/db/reconnect", databases = project)$handles[[1]]
  expect_equal(sort(proxies_of(server)), sort(c(stays = "cars", raster = "elev", new = "cars")))
  expect_equal(server$value("list(nrow(dplyr::collect(new)), replaced)"), list(50L, 1))
  server$post("/session/reset")
  expect_length(proxies_of(server), 0L)
  db$open()
})

test_that("files are neither created nor replaced by accident", {
  db <- local_database(server)
  missing <- file.path(dirname(db$path), "missing.Tvik")
  expect_match(server$post("/db/create", filePath = db$path)$error, "already exists")
  expect_match(server$post("/db/open", filePath = missing)$error, "not found")
  table <- file.path(dirname(db$path), "table.csv")
  utils::write.csv(cars, table)
  expect_match(server$post("/db/open", filePath = table)$error, "Not a project database")
  expect_equal(server$post("/db/open", filePath = db$path)$handle, db$handle)
  expect_equal(server$post("/dataset/bbox", handle = "h", name = "t")$error, "Unknown database handle: h")
  expect_equal(db$refusal("/dataset/bbox", "t"), "Object not found: t")

  db$save("cars")
  db$close()
  proxies <- list(list(varName = "again", name = "cars"), list(varName = "lost", name = "gone"))
  reply <- server$post("/db/reconnect", databases = list(list(filePath = missing), list(filePath = db$path, proxies = proxies)))
  db$handle <- reply$handles[[db$path]]
  expect_named(reply$handles, db$path)
  expect_equal(reply$errors[[2]], "lost: Object not found: gone")
  expect_equal(proxies_of(server), c(again = "cars"))
  expect_equal(nrow(db$sql("FROM _tvik_meta")), 1)
  expect_false(file.exists(missing))

  for (path in c("a", "b", "a")) server$post("/db/recents-add", filePath = path)
  expect_equal(server$get("/db/recents")$files, list("a", "b"))
})

test_that("nothing counts as saved in a file that was deleted", {
  skip_on_os("windows")
  db <- local_database(server)
  db$save("cars")
  unlink(db$path)
  expect_match(db$try_save("women")$error, "moved or deleted")
  expect_match(server$post("/db/create", filePath = db$path)$error, "still open")
  expect_identical(db$load("cars"), cars)
})

test_that("none of this drew a random number", {
  expect_identical(server$value(".Random.seed"), seed)
})

test_that("a date cell takes no day before its year", {
  db <- local_database(server)
  db$save("data.frame(day = as.Date('2020-01-01') + 0:1)", "days")
  expect_match(db$refusal("/dataset/update-cell", "days", rowId = 1, column = "day", value = "12/11/10"), "'12/11/10'")
  db$call("/dataset/update-cell", "days", rowId = 2, column = "day", value = "2010/11/12")
  expect_equal(db$load("days")$day, as.Date(c("2020-01-01", "2010-11-12")))
})
