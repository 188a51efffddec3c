server <- local_server()

in_home <- function(name) file.path(server$home, name)

saved_names <- function(file) sort(load(file, new.env()), method = "radix")

start_with <- function(...) {
  server$post("/session/reset")
  server$run(c(...))
}

test_that("tables, layers, rasters and geos geometries come back in a new process", {
  skip_if_not_installed("geos")
  start_with(
    "frame <- iris; layer <- sf::st_as_sf(cars, coords = 1:2, crs = 4326)",
    "elev <- terra::rast(volcano, crs = 'EPSG:2193'); names(elev) <- \"Maunga's height\"",
    "classes <- terra::rast(matrix(0:3, 2))",
    "terra::coltab(classes) <- data.frame(0:3, c('red', 'blue', 'gray', 'gold'))",
    "picture <- terra::rast(array(1:12, c(2, 2, 3))); terra::RGB(picture) <- 3:1",
    "blank <- terra::rast(nrows = 2, ncols = 2); box <- terra::ext(elev)",
    "points <- geos::as_geos_geometry(c('POINT (174.123456789012 -36.5)', NA), crs = 'EPSG:4326')",
    "nested <- list(deep = list(terra::vect(layer)), table = data.frame(id = 1:2, g = points), box = box)",
    "e <- new.env(parent = as.environment('package:stats')); e$elev <- elev; e$self <- e",
    "e$holder <- R6::R6Class(public = list(box = NULL))$new(); e$holder$box <- box"
  )
  describe <- c(
    "list(frame, layer, terra::values(elev), terra::crs(elev), unname(terra::coltab(classes)[[1]]), terra::RGB(picture),",
    "terra::hasValues(blank), box[1:4],",
    "geos::geos_write_wkt(points), attr(points, 'crs'), terra::geom(nested$deep[[1]]), class(nested$table),",
    "geos::geos_x(nested$table$g), nested$box[1:4], terra::values(e$self$elev), identical(e, e$self), e$holder$box[1:4])"
  )
  before <- server$value(describe)
  socket <- server$socket()
  socket$drain()
  expect_true(server$post("/env/save", filePath = in_home("tervik-env-1.RData"), excludeSystem = TRUE)$success)
  expect_length(socket$drain(), 0L)
  expect_identical(server$value(describe), before)
  expect_equal(format(file.mode(in_home("tervik-env-1.RData"))), "600")

  server$restart()
  loaded <- server$post("/env/load", filePath = in_home("tervik-env-1.RData"))
  expect_setequal(
    unlist(loaded$rdataLoadedNames),
    c("frame", "layer", "elev", "classes", "picture", "blank", "box", "points", "nested", "e")
  )
  expect_identical(server$value(describe), before)

  server$post("/env/create", name = "second")
  expect_true(server$post("/env/load", filePath = in_home("tervik-env-1.RData"), envName = "second")$success)
  expect_equal(server$value("terra::values(second$elev)"), before[[3L]])
  expect_true(server$get("/env/list")$success)
})

test_that("loaded objects have the methods of their packages, which aren't attached", {
  skip_if_not_installed("Matrix")
  start_with(
    "layer <- sf::st_as_sf(data.frame(v = 1:2, x = 1:2, y = 1:2), coords = 2:3); project <- list(parts = list(layer))",
    "sparse <- Matrix::Diagonal(2); odd <- structure(1, class = 'of_no_package')"
  )
  server$post("/env/save", filePath = in_home("classes.RData"), excludeSystem = TRUE)
  server$restart()
  expect_length(server$post("/env/load", filePath = in_home("classes.RData"))$rdataLoadedNames, 4L)
  expect_equal(server$value("names(layer[1, 'v'])"), c("v", "geometry"))
  expect_equal(server$value("names(project$parts[[1]][1, 'v'])"), c("v", "geometry"))
  expect_equal(server$value("sparse[1, ]"), c(1, 0))
  expect_false(any(c("package:sf", "package:Matrix") %in% server$value("search()")))
})

test_that("what was loaded without its package is unpacked once the package is there again", {
  skip_if(nzchar(system.file(package = "terra", lib.loc = .Library)), "terra can't be hidden")
  start_with("box <- terra::ext(1, 2, 3, 4); held <- list(box, terra::vect(cbind(5, 6)), 'text')")
  server$post("/env/save", filePath = in_home("packed.RData"), excludeSystem = TRUE)

  server$restart()
  server$run("assign('.lib.loc', .Library, envir = environment(.libPaths))")
  socket <- server$socket()
  server$post("/env/load", filePath = in_home("packed.RData"))
  expect_match(text_of(socket$drain(), "stderr"), "'box' could not be restored.*'held' could not be restored")
  server$post("/env/save", filePath = in_home("packed.RData"), excludeSystem = TRUE)

  server$restart()
  server$post("/env/load", filePath = in_home("packed.RData"))
  expect_equal(
    server$value("list(unname(box[1:4]), unname(held[[1]][1:4]), unname(terra::crds(held[[2]])[1, ]), held[[3]])"),
    list(1:4, 1:4, 5:6, "text")
  )
})

test_that("load() of a saved file gives working objects and keeps the links to a database", {
  db <- local_database(server)
  start_with("box <- terra::ext(1, 2, 3, 4); elev <- terra::rast(volcano)")
  db$open()
  for (name in c("cars", "elev")) {
    db$save(name)
    for (suffix in c("_db", "_new")) db$connect(name, paste0(name, suffix))
  }
  server$post("/env/save", filePath = in_home("own.RData"), excludeSystem = TRUE)
  new <- "cars_new <- data.frame(x = 1); elev_new <- elev[[1]] * 2"
  server$run(sprintf("box <- NULL; load(%s); elev <- terra::rast(volcano); %s", literal(in_home("own.RData")), new))
  expect_equal(server$value("unname(box[1:4])"), 1:4)
  expect_equal(server$value("list(cars_new, max(terra::values(elev_new)))"), list(data.frame(x = 1), 390))
  expect_equal(server$value("list(nrow(dplyr::collect(cars_db)), dim(elev_db))"), list(50L, c(87, 61, 1)))
  expect_equal(proxies_of(server), c(cars_db = "cars", elev_db = "elev"))
  expect_false(server$value("exists('.tervik_save_meta')"))
})

test_that("a project's unpacked copy is deleted after its loading, and no other file", {
  start_with("x <- 1")
  folders <- file.path(server$home, c("unpacked [1]", "own"))
  for (folder in folders) {
    dir.create(folder)
    server$post("/env/save", filePath = file.path(folder, "environment.RData"), excludeSystem = TRUE)
  }
  server$post("/env/load", filePath = file.path(folders[[1]], "environment.RData"), isUnpacked = TRUE)
  server$post("/env/load", filePath = file.path(folders[[2]], "environment.RData"))
  expect_equal(file.exists(folders), c(FALSE, TRUE))
})

test_that("what can't be saved, and what a namesake displaces, is named", {
  socket <- server$socket()
  start_with(
    "x <- 'global'; e <- list2env(list(x = 'inner')); pointer <- list(new('externalptr'))",
    "big <- terra::writeRaster(terra::rast(volcano), tempfile(fileext = '.tif')); terra::terraOptions(todisk = TRUE)"
  )
  socket$drain()
  server$post("/env/save", filePath = in_home("two.RData"), envNames = list(".GlobalEnv", "e"), excludeSystem = TRUE)
  server$run("terra::terraOptions(todisk = FALSE)")
  warnings <- text_of(socket$drain(), "stderr")
  expect_match(warnings, "'x' of .GlobalEnv was left out")
  expect_match(warnings, "'pointer' will not work")
  expect_match(warnings, "'big' will not work after loading: it is too large")
  saved <- new.env()
  load(in_home("two.RData"), saved)
  expect_equal(saved$x, "inner")
})

test_that("the server's functions are neither saved with a project nor replaced by a file", {
  start_with("route <- 'A1'; map_type <- function() 'mine'; .hidden <- 1")
  server$post("/env/save", filePath = in_home("own.RData"), excludeSystem = TRUE)
  expect_equal(saved_names(in_home("own.RData")), c(".tervik_save_meta", "map_type", "route"))
  server$post("/env/save", filePath = in_home("all.RData"))
  expect_true("tervik_linearize" %in% saved_names(in_home("all.RData")))

  tervik_linearize <- function(x) stop("old")
  save(tervik_linearize, file = in_home("old.RData"))
  server$post("/session/reset")
  expect_equal(server$post("/env/load", filePath = in_home("old.RData"))$rdataLoadedNames, list())
  server$post("/env/load", filePath = in_home("own.RData"))
  expect_equal(server$value("list(route, map_type(), tervik_linearize(1))"), list("A1", "mine", 1))
})

test_that("a saved package is attached again, or its copy stands in", {
  socket <- server$socket()
  start_with("a <- 1; b <- 2; attach(list(gift = 3), name = 'package:absent'); library(splines)")
  environments <- list(".GlobalEnv", "package:absent", "package:splines")
  server$post(
    "/env/save",
    filePath = in_home("p.RData"),
    envNames = environments,
    rdataLoadedNames = list("b", "z"),
    excludeSystem = TRUE
  )
  expect_equal(
    saved_names(in_home("p.RData")), c(".tervik_pkg_absent", ".tervik_pkg_splines", ".tervik_save_meta", "a", "b")
  )

  start_with("detach('package:absent'); detach('package:splines')")
  socket$drain()
  expect_equal(server$post("/env/load", filePath = in_home("p.RData"))$rdataLoadedNames, list("b"))
  expect_equal(
    text_of(socket$drain(), "stderr"),
    "Warning: package 'absent' is not installed. Its contents have been loaded into .GlobalEnv as a fallback."
  )
  expect_equal(server$value("list(gift, 'package:splines' %in% search())"), list(3, TRUE))
})

test_that("saving follows a link and keeps the mode; a save that fails keeps the old file", {
  start_with("x <- 1")
  file.create(in_home("real.RData"))
  Sys.chmod(in_home("real.RData"), "640")
  file.symlink(in_home("real.RData"), in_home("link.RData"))
  server$post("/env/save", filePath = in_home("link.RData"), excludeSystem = TRUE)
  expect_equal(saved_names(in_home("real.RData")), "x")
  expect_equal(format(file.mode(in_home("real.RData"))), "640")

  broken <- ".replace_file('real.RData', function(file) { writeLines('half', file); stop('disk full') })"
  expect_equal(server$execute(broken)$error, "disk full")
  expect_equal(saved_names(in_home("real.RData")), "x")
  expect_length(list.files(server$home, "^\\.tervik-", all.files = TRUE, recursive = TRUE), 0L)

  expect_failure_reply(server$post("/env/save", filePath = in_home("no/folder.RData")), 500L, "No such file")
  expect_failure_reply(server$post("/env/load", filePath = in_home("server.log")), 500L, "magic number")
})

test_that("a project's save that is cut off leaves nothing outside R's temporary folder", {
  writes_in <- function(path) {
    code <- "invisible(.replace_file(%s, function(file) { cat(dirname(file)); file.create(file) }))"
    server$run(sprintf(code, literal(in_home(path))))
  }
  expect_equal(writes_in("project.RData"), server$value("tempdir()"))
  server$run("dir.create('own')")
  expect_equal(writes_in("own/data.RData"), in_home("own"))
})

test_that("a disk that fills up in the last buffer fails the save and keeps the old file", {
  full <- local_limited_server()
  file <- in_home("last.RData")
  full$run("x <- iris")
  full$post("/env/save", filePath = file, excludeSystem = TRUE)
  full$run("y <- cars")
  full$limit_files(600)
  expect_failure_reply(full$post("/env/save", filePath = file, excludeSystem = TRUE), 500L, "Could not write")
  expect_equal(saved_names(file), "x")
})
