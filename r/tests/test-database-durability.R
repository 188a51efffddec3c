test_that("an answered edit survives the end of the process, and is in a copy of the file", {
  server <- local_server()
  db <- local_database(server)
  db$save("cars")
  for (signal in c(tools::SIGTERM, tools::SIGKILL)) {
    db$connect("cars", "cars_db")
    db$call("/dataset/update-cell", "cars", rowId = 1, column = "speed", value = 90 + signal)
    copy <- file.path(local_folder(), "copy.Tvik")
    file.copy(db$path, copy)
    server$restart(signal)
    db$open()
    expect_equal(db$load("cars")$speed[1], 90 + signal)
    expect_equal(local_database(server, copy)$load("cars")$speed[1], 90 + signal)
  }

  locked <- local_server()$post("/db/open", filePath = db$path)$error
  expect_match(locked, "lock")
  expect_no_match(locked, "Context")
})

test_that("a file that was replaced on disk takes no write until it is opened again", {
  skip_on_os("windows")
  db <- local_database(local_server())
  db$save("cars")
  Sys.setFileTime(db$path, Sys.time())
  db$call("/dataset/update-cell", "cars", rowId = 1, column = "speed", value = 1)
  copy <- paste0(db$path, ".new")
  file.copy(db$path, copy)
  file.rename(copy, db$path)
  expect_match(db$refusal("/dataset/update-cell", "cars", rowId = 2, column = "speed", value = 2), "open it again")
  expect_match(db$try_save("women")$error, "open it again")
  db$close()
  db$open()
  db$call("/dataset/update-cell", "cars", rowId = 3, column = "speed", value = 3)
  expect_equal(db$load("cars")$speed[1:3], c(1, 4, 3))
})

test_that("after a fatal error the file is open again under its handle, its variables bound", {
  server <- local_server()
  db <- local_database(server)
  db$save("cars")
  db$connect("cars", "cars_db")
  db$sql("SET debug_checkpoint_abort = 'before_header'")
  db$call("/dataset/update-cell", "cars", rowId = 1, column = "speed", value = 99)
  expect_equal(db$sql("SELECT current_setting('debug_checkpoint_abort') AS fault")$fault, "NONE")
  expect_equal(server$value("max(dplyr::collect(cars_db)$speed)"), 99)
  expect_equal(proxies_of(server), c(cars_db = "cars"))
})

test_that("running out of space says so and costs nothing", {
  skip_if_not(grepl("bash", readLines(file.path(R.home("bin"), "R"), 1L)), "the size limit needs an R that starts through bash")
  limit <- file.path(local_folder(), "limit.sh")
  file.create(limit)
  server <- local_server(c(BASH_ENV = limit))
  rasters <- local_database(server)
  rasters$save("terra::rast(matrix(sin(1:2.4e6), 2e3))", "large")
  writeLines(c("trap '' XFSZ", "ulimit -f 8000"), limit)
  # GDAL writes at once when it may keep little in memory, else at the end.
  for (megabytes in c(1, 100)) {
    server$restart()
    server$run(sprintf("Sys.setenv(GDAL_CACHEMAX = %d)", megabytes))
    rasters$open()
    expect_match(rasters$refusal("/db/connect-object", "large", varName = "r"), "Could not rebuild.*(File too large|Write error)")
  }

  db <- local_database(server)
  db$save("cars")
  db$connect("cars", "cars_db")
  too_large <- c("data.frame(x = sin(1:3e6))", "as.data.frame(matrix(sin(1:2e6), 1e4))", "terra::rast(matrix(sin(1:2e6), 1e3))", "sin(1:2e6)")
  for (source in too_large) {
    expect_match(db$try_save(source, "cars")$error, "File too large|Could not write", label = source)
    expect_equal(server$value("nrow(dplyr::collect(cars_db))"), 50)
  }
  db$save("women")
  server$restart(tools::SIGKILL)
  db$open()
  expect_named(db$objects(), c("cars", "women"))
  expect_identical(db$load("cars"), cars)
})
