server <- local_server()
seed <- server$value(".Random.seed")
server$run("
  nc <- sf::st_read(system.file('gpkg/nc.gpkg', package = 'sf'), quiet = TRUE)
  sf::st_write(sf::st_transform(nc, 32119), 'projected.gpkg', quiet = TRUE)
  projected <- sf::st_read('projected.gpkg', quiet = TRUE)
  layer <- function(wkt, crs = 4326) sf::st_sf(id = seq_along(wkt), geometry = sf::st_as_sfc(wkt, crs = crs))
")

features <- function(db, name, bbox, limit = 5000) db$call("/dataset/spatial-tile", name, bbox = bbox, limit = limit)

keys_in <- function(...) vapply(features(...)$geojson$features, function(feature) feature$properties[["_tvik_rowid"]], 0)

test_that("layers come back as they were", {
  db <- local_database(server)
  layers <- c(
    file = "projected",
    tibble = "sf::st_read('projected.gpkg', quiet = TRUE, as_tibble = TRUE)[c(9, 3), c('geom', 'NAME')]",
    grouped = "dplyr::group_by(nc, big = AREA > 0.1)",
    alone = "sf::st_sf(geometry = sf::st_as_sfc('POINT Z (1 2 3)'))",
    curves = "layer(c('CURVEPOLYGON (CIRCULARSTRING (0 0, 0.1 1, 2 0, 1 -1, 0 0))', 'POLYGON ((0 0, 1 0, 1 1, 0 0))', 'POINT EMPTY'))",
    two = "sf::st_sf(id = 1, a = sf::st_as_sfc('POINT (1 2)', crs = '+proj=laea +lat_0=12'), b = sf::st_as_sfc('POINT (3 4)'))"
  )
  for (name in names(layers)) {
    db$save(layers[[name]], name)
    expect_equal(db$load(name), server$value(layers[[name]]), tolerance = 0, label = name)
  }
  db$save("nc[0, ]", "none")
  expect_equal(dim(db$load("none")), c(0, 15))
  expect_length(keys_in(db, "none", c(-180, -85, 180, 85)), 0)

  file <- db$objects()$file
  expect_equal(file[c("geometry_type", "crs", "n_rows", "editable")], list(geometry_type = "MULTIPOLYGON", crs = "EPSG:32119", n_rows = 100, editable = TRUE))
  expect_equal(unlist(file$bbox), server$value("as.numeric(sf::st_bbox(projected))"))
  expect_equal(is.na(db$sql("SELECT _tvik_wkt_true AS wkt FROM data_curves")$wkt), c(FALSE, TRUE, TRUE))

  db$save("geos::as_geos_geometry('LINESTRING (0 0, 1 0.1)', crs = 3857)", "geos")
  db$connect("geos", "g", "load")
  expect_equal(server$value("geos::geos_write_wkt(g)"), "LINESTRING (0 0, 1 0.1)")
  expect_equal(db$objects()$geos$crs, "EPSG:3857")
})

test_that("a layer is found at every zoom, also in the next turn of the world", {
  db <- local_database(server)
  db$save("projected")
  raleigh <- c(-78.64, 35.78)
  wake <- server$value("which(nc$NAME == 'Wake')")
  for (reach in 400 / 4^(0:9)) {
    for (turn in c(0, -360)) {
      view <- c(raleigh[1] + turn - reach, max(raleigh[2] - reach, -85), raleigh[1] + turn + reach, min(raleigh[2] + reach, 85))
      expect_true(wake %in% keys_in(db, "projected", view), label = toString(view))
    }
  }
  expect_equal(keys_in(db, "projected", view), wake)
  expect_length(keys_in(db, "projected", c(100, -40, 110, 40)), 0)
  expect_setequal(keys_in(db, "projected", c(-170, -80, -79, 80)), server$value("which(sapply(nc$geom, function(g) sf::st_bbox(g)[1]) < -79)"))

  db$connect("projected", "lazy")
  expect_equal(server$value("tvik_materialize(lazy, c(-78.7, 35.7, -78.6, 35.8), \"NAME = 'Wake' OR NAME = 'Ashe'\")$NAME"), "Wake")
  expect_s3_class(server$value("tvik_materialize(cars)"), "data.frame")
  expect_equal(db$call("/dataset/collect", "projected", bbox = view)$nRows, 1)
  expect_equal(server$value("projected_local$NAME"), "Wake")
  expect_equal(unlist(db$call("/dataset/bbox", "projected")$bbox), c(-84.32, 33.88, -75.46, 36.59), tolerance = 0.002)

  db$save("sf::st_transform(layer(c('POINT (178 -17)', 'POINT (-179 -17.5)')), 3460)", "fiji")
  expect_equal(keys_in(db, "fiji", c(179, -20, 185, -10)), 2)
  expect_equal(keys_in(db, "fiji", c(-185, -20, -179.5, -10)), 1)
  fitted <- function(wkt) {
    db$save(sprintf("layer(%s)", deparse1(wkt)), "wide")
    unlist(db$call("/dataset/bbox", "wide")$bbox)
  }
  expect_equal(fitted(c("MULTIPOINT (172 52, -179 51)", "POINT EMPTY", "LINESTRING (-160 60, -130 55)")), c(172, 51, 230, 60))
  expect_equal(fitted("LINESTRING (-179 0, 179 1)"), c(-179, 0, 179, 1))
  expect_equal(fitted("MULTIPOINT (-120 0, 10 0, 140 1)"), c(-120, 0, 140, 1))
  db$save("sf::st_transform(layer(c('POINT (0 -89.9)', 'POINT (90 -70)', 'POINT (-135 -70)')), 3031)", "pole")
  expect_equal(keys_in(db, "pole", c(-180, -75, 180, -60)), 2:3)

  db$save("layer(c('POINT (1000 500)', 'POINT (1360 500)'), sf::NA_crs_)", "plan")
  expect_match(db$refusal("/dataset/spatial-tile", "plan", bbox = c(0, 0, 1, 1)), "has no CRS")
  expect_equal(db$call("/dataset/collect", "plan", bbox = c(900, 0, 1100, 900))$nRows, 1)
})

test_that("the limit counts features that really meet the view", {
  db <- local_database(server)
  bowtie <- "POLYGON ((8 0, 10 2, 10 0, 8 2, 8 0))"
  db$save(sprintf("layer(c(rep('LINESTRING (0 0, 10 10)', 20), '%s', 'POINT (9 1)', 'POINT (9 1.5)'))", bowtie), "t")
  corner <- c(8, 0, 10, 2)
  expect_equal(keys_in(db, "t", corner, limit = 2), 21:22)
  expect_true(features(db, "t", corner, limit = 2)$truncated)
  expect_false(features(db, "t", corner, limit = 3)$truncated)
})

test_that("odd geometries neither fail a view nor come back changed", {
  db <- local_database(server)
  layers <- list(
    measured = c("LINESTRING M (0 0 1, 2 2 3)", "LINESTRING M (0 1.4 1, 6 9 3)"),
    unreadable = c("POLYGON ((0 0, 2 0, 2 2, 0 2))", "LINESTRING (0 1.4, 6 9)"),
    missing = c("POINT Z (1 1 3)", "POINT EMPTY"),
    arcs = c("CIRCULARSTRING Z (0 0 1, 1 1 2, 2 0 3)", "POINT Z (9 9 1)")
  )
  for (name in names(layers)) {
    source <- sprintf("layer(%s)", paste(deparse(layers[[name]]), collapse = ""))
    db$save(source, name)
    expect_equal(db$load(name), server$value(source), tolerance = 0, label = name)
    expect_equal(keys_in(db, name, c(0.5, 0.5, 1.5, 1.5)), 1, label = name)
  }
  db$save("layer(c(rep('POINT EMPTY', 200), 'POINT Z (1 2 3)'))", "late")
  expect_true(db$call("/dataset/has-zm", "late")$hasZM)
  expect_match(db$try_save("transform(layer('POINT (1 2)'), Geometry = 1)", "t")$error, "rename the column 'Geometry'")
})

test_that("moving one vertex changes only that vertex", {
  db <- local_database(server)
  db$save("projected")
  ring <- function() {
    positions <- features(db, "projected", c(-90, 30, -70, 40), limit = 1)$geojson$features[[1]]$geometry$coordinates
    matrix(unlist(positions), ncol = 2, byrow = TRUE)
  }
  edited <- ring()
  edited[5, ] <- c(-85.123456789, 37.987654321)
  wkt <- sprintf("MULTIPOLYGON (((%s)))", toString(sprintf("%.17g %.17g", edited[, 1], edited[, 2])))
  reply <- db$call("/dataset/update-geometry", "projected", edits = list(list(rowId = 1, wkt = wkt), list(rowId = 999, wkt = wkt)))
  expect_equal(reply$applied, 1)
  expect_lt(max(abs(ring() - edited)), 1e-9)
  expect_identical(db$load("projected")[-1, ], server$value("projected")[-1, ])
  expect_equal(keys_in(db, "projected", c(-85.2, 37.9, -85, 38.1)), 1)
})

test_that("curves are kept beside their straight copy", {
  db <- local_database(server)
  db$save("layer(c('LINESTRING (0 0, 1 1)', 'LINESTRING (0 0, 2 2)'), 3857)", "t")
  db$connect("t", "lazy")
  edit <- function(...) db$call("/dataset/update-geometry", "t", edits = list(list(rowId = 2, ...)))
  edit(wkt = "LINESTRING(0 0, 1 1, 2 0)", wktTrue = "COMPOUNDCURVE(CIRCULARSTRING(0 0, 1 1, 2 0))")
  row <- db$call("/dataset/row-wkt", "t", rowId = 2)
  expect_true(row$hasCurve)
  expect_equal(sf::st_as_sfc(row$wkt)[[1]], sf::st_as_sfc("COMPOUNDCURVE(CIRCULARSTRING(0 0, 1 1, 2 0))")[[1]])
  expect_true("_tvik_wkt_true" %in% server$value("colnames(lazy)"))
  expect_equal(db$call("/dataset/preview", "t")$columns[[3]], list(name = "geometry", type = "sfc_LINESTRING"))
  for (column in c("geometry", "_tvik_wkt_true", "_tvik_rowid")) {
    expect_match(db$refusal("/dataset/rename-column", "t", oldName = column, newName = "x"), "cannot be renamed")
    expect_match(db$refusal("/dataset/delete-column", "t", column = column), "cannot be deleted")
  }

  edit(wkt = "LINESTRING(0 0, 0 1)")
  expect_false(db$call("/dataset/row-wkt", "t", rowId = 2)$hasCurve)
  db$call("/dataset/add-column", "t", newColumn = "km", formula = "round(as.numeric(sf::st_length(geometry)) / 1000)")
  expect_equal(db$load("t")$km, c(0, 111))

  expect_match(db$refusal("/dataset/update-geometry", "t", edits = list(list(rowId = 1, wkt = "LINE"))), "no valid WKT")
  db$save("layer('POINT Z (1 2 3)')", "z")
  expect_match(db$refusal("/dataset/update-geometry", "z", edits = list(list(rowId = 1, wkt = "POINT (1 1)"))), "Z or M")
})

test_that("rasters come back with the same cells", {
  db <- local_database(server)
  server$run("
    on_disk <- function(values, ..., rows = 1) {
      r <- terra::rast(nrows = rows, ncols = NROW(values) / rows, nlyrs = NCOL(values), vals = values)
      terra::writeRaster(r, tempfile(fileext = '.tif'), ...)
    }
    classes <- terra::rast(matrix(c(1, 2, NA), 300, 3), crs = 'EPSG:3857')
    levels(classes) <- data.frame(id = 1:2, `land use` = c('forest', 'wäter'), check.names = FALSE)
  ")
  rasters <- list(
    zero = c("on_disk(rep_len(c(255, NA, 7), 3e5), rows = 600, datatype = 'INT1U', NAflag = 0)", "INT1U"),
    white = c("on_disk(replace(rep(1, 2e5), 2, 255), rows = 2, datatype = 'INT1U', NAflag = NA)", "FLT8S"),
    declared = c("on_disk(cbind(c(-5, NA), c(32767, 0)), datatype = 'INT2S', NAflag = -9999)", "INT2S"),
    wide = c("on_disk(c(-2147483647, NA), datatype = 'INT4S')", "INT4S"),
    mixed = c("c(on_disk(1:2, datatype = 'INT1U'), on_disk(c(0.5, 300), datatype = 'FLT4S'))", "FLT8S"),
    scaled = c("terra::`scoff<-`(on_disk(1:2, datatype = 'INT1U'), value = cbind(0.1, 0))", "FLT8S"),
    bare = c("terra::rast(volcano / 3)", "FLT8S"),
    classes = c("c(classes, classes * 2)", "FLT8S")
  )
  facts <- "list(terra::values(r), names(r), terra::crs(r, proj = TRUE), terra::ext(r)[], lapply(terra::levels(r), function(l) unname(as.list(l))))"
  for (name in names(rasters)) {
    server$run(paste("r <-", rasters[[name]][1]))
    saved <- server$value(facts)
    db$save("r", name)
    server$run("rm(r)")
    db$connect(name, "r")
    expect_equal(server$value(facts), saved, tolerance = 0, label = name)
    expect_equal(db$call("/dataset/preview", name)$preview$dtype, rasters[[name]][2], label = name)
  }
  expect_equal(proxies_of(server)[["r"]], "classes")
  server$run("r <- r[[1]]")
  expect_false("r" %in% names(proxies_of(server)))
  expect_equal(db$call("/dataset/preview", "zero")$preview$levels, 3)
  expect_equal(db$sql("SELECT count(*) AS n FROM _tvik_raster_tiles WHERE name = 'zero' GROUP BY level ORDER BY level")$n, c(6, 2, 1))

  block <- db$sql("SELECT data FROM _tvik_raster_tiles WHERE name = 'declared'")$data[[1]]
  expect_equal(readBin(memDecompress(block, "gzip"), "integer", 9, size = 2, endian = "little"), c(-5, -9999, 32767, 0))
  expect_equal(db$call("/dataset/collect", "zero")[c("varName", "kind")], list(varName = "zero_local", kind = "raster"))
  expect_equal(db$refusal("/dataset/add-column", "zero"), "add_column not supported for raster")
})

test_that("files of earlier versions are brought forward", {
  path <- file.path(local_folder(), "old.Tvik")
  server$run(sprintf("local({
    con <- DBI::dbConnect(duckdb::duckdb(%s, shared_home = FALSE))
    on.exit(DBI::dbDisconnect(con))
    for (table in c('_tvik_objects', '_tvik_rasters')) DBI::dbExecute(con, sprintf('CREATE TABLE %%s (%%s)', table, .TVIK_SCHEMA[[table]]))
    store <- function(name, kind, obj) {
      .tvik_insert(con, '_tvik_objects', list(name = name, kind = kind, data = serialize(obj, NULL)))
    }
    store('roads', 'sf', layer('POINT (1 2)'))
    store('clashing', 'sf', transform(layer('POINT (1 2)'), ID = 2))
    store('hill', 'raster', NULL)
    .tvik_insert(con, '_tvik_rasters', list(name = 'hill', data = serialize(terra::wrap(terra::rast(volcano)), NULL)))
  })", literal(path)))
  socket <- server$socket()
  db <- local_database(server, path)
  expect_match(text_of(socket$drain(), "stderr"), "Migration failed for 'clashing'")
  expect_equal(lapply(db$objects(), `[[`, "spatial_format"), list(clashing = "serialized", hill = NULL, roads = "duckdb_geometry"))
  expect_equal(db$load("clashing")$ID, 2)
  db$connect("clashing", "copy")
  expect_s3_class(server$value("copy"), "sf")

  for (i in 1:2) db$connect("hill", "hill")
  expect_equal(text_of(socket$drain(), "stdout"), "[Tvik] Upgrading raster 'hill' to tiled storage (one-time)...\n")
  expect_equal(server$value("terra::as.matrix(hill, wide = TRUE)"), volcano)
  expect_equal(nrow(db$sql("FROM _tvik_rasters")), 0)

  db$sql("UPDATE _tvik_objects SET crs = 'NAD83 / North Carolina', data = NULL WHERE name = 'roads'")
  expect_equal(sf::st_crs(db$load("roads"))$epsg, 32119)
  db$sql("UPDATE _tvik_objects SET crs = 'WGS 84' WHERE name = 'roads'")
  expect_equal(sf::st_crs(db$load("roads"))$epsg, 4326)
})

test_that("an index does not block changes of columns", {
  db <- local_database(server)
  db$save("transform(layer('POINT (1 2)'), other = 1)", "t")
  if (!db$objects()$t$has_spatial_index) {
    db$sql("CREATE INDEX data_t_geom_idx ON data_t (other)")
    db$sql("UPDATE _tvik_objects SET has_spatial_index = TRUE")
  }
  db$call("/dataset/delete-column", "t", column = "id")
  expect_named(db$load("t"), c("other", "geometry"))
  expect_equal(db$objects()$t$has_spatial_index, nrow(db$sql("FROM duckdb_indexes()")) > 0)
})

test_that("none of this drew a random number", {
  expect_identical(server$value(".Random.seed"), seed)
})

test_that("a layer whose datum has a grid to download is drawn without one, and PROJ's setting stays", {
  db <- local_database(server)
  db$save("nc", "nc")
  # Nothing listens there.
  server$run("invisible(sf::sf_proj_network(TRUE, 'http://127.0.0.1:1'))")
  withr::defer(server$run("invisible(sf::sf_proj_network(FALSE))"))
  expect_length(keys_in(db, "nc", c(-85, 33, -75, 37)), 100L)
  expect_true(server$value("sf::sf_proj_network()"))
})

test_that("what a query gives of a layer is not saved over that layer", {
  db <- local_database(server)
  db$save("sf::st_as_sf(cbind(cars, id = 1:50), coords = 1:2, crs = 4326)", "stops")
  before <- db$load("stops")
  db$connect("stops", "stops")
  server$run("stops <- dplyr::filter(stops, id > 40)")
  expect_equal(server$post("/db/preview-tbl", varName = "stops")$sfColumn, "geometry")
  expect_match(db$try_save("stops")$error, "loses its geometry")
  for (source in c("dplyr::collect(stops)", "dplyr::rename(dplyr::collect(stops), g = geometry)", "tvik_collect(stops)")) {
    expect_match(db$try_save(source, "stops")$error, "another name", label = source)
  }
  expect_identical(db$load("stops"), before)
  db$save("dplyr::select(stops, id)", "ids")
  expect_equal(db$load("ids")$id, 41:50)
  expect_null(server$post("/db/preview-tbl", varName = "dplyr::select(stops, id)")$sfColumn)
  db$save("data.frame(geometry = 1)", "stops")
  expect_equal(db$load("stops"), data.frame(geometry = 1))
})

test_that("a raster keeps its colour table and gains none, also in a file from before they were kept", {
  db <- local_database(server)
  server$run("
    painted <- named <- terra::rast(matrix(0:3, 2), crs = 'EPSG:3857')
    terra::coltab(painted) <- data.frame(value = 0:3, color = c('red', '#0000ff80', 'gray', 'gold'))
    levels(named) <- data.frame(id = 0:3, use = letters[1:4])
    both <- c(named, painted)
  ")
  db$save("named")
  db$sql("ALTER TABLE _tvik_raster_meta DROP COLUMN colour_tables")
  db$close()
  db$open()
  db$save("painted")
  db$save("both")
  colours <- function(name) server$value(sprintf("lapply(terra::coltab(%s), function(t) unname(as.list(t)))", name))
  for (name in c("named", "painted", "both")) {
    db$connect(name, "back")
    expect_equal(colours("back"), colours(name), info = name)
    expect_equal(proxies_of(server)[["back"]], name)
  }
})

test_that("a raster keeps the times, units, classes and colours of its bands, also in a file from before they were kept", {
  db <- local_database(server)
  db$sql("ALTER TABLE _tvik_raster_meta DROP COLUMN band_facts")
  db$close()
  db$open()
  server$run("
    bands <- function(n) terra::rast(nrows = 2, ncols = 2, nlyrs = n, vals = rep(1:2, 2 * n))
    days <- months <- moments <- years <- bands(2)
    terra::time(days) <- as.Date(c('1850-01-31', '2024-02-29'))
    terra::units(days) <- c('mm', 'K')
    terra::time(months, 'yearmonths') <- as.Date(c('2001-03-01', '2001-11-01'))
    terra::time(moments) <- as.POSIXct(c('2024-07-01 03:04', '2024-12-01'), tz = 'Europe/Berlin')
    terra::time(years, 'years') <- 2001:2002
    land <- bands(1)
    levels(land) <- data.frame(id = 1:2, use = c('beech', 'lake'), group = c('forest', 'water'), share = c(0.5, 2))
    terra::activeCat(land) <- 2
    names(land) <- 'cover'
    picture <- terra::`RGB<-`(bands(3), value = 3:1)
  ")
  facts <- "list(terra::time(%1$s), terra::timeInfo(%1$s), terra::units(%1$s), names(%1$s), terra::cats(%1$s), terra::activeCat(%1$s), terra::RGB(%1$s))"
  for (name in c("days", "months", "moments", "years", "land", "picture")) {
    db$save(name)
    db$connect(name, "back")
    expect_equal(server$value(sprintf(facts, "back")), server$value(sprintf(facts, name)), label = name)
  }
})
