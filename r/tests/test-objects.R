server <- local_server()

chunk <- function(kind, path, ..., env = ".GlobalEnv") {
  server$post(paste0("/object/", kind), name = "row", envName = env, accessPath = path, ...)
}

selected <- function(code, source = "df", env = ".GlobalEnv") {
  reply <- server$post("/selection/query", code = code, sourceName = source, sourceEnv = env)
  reply$error %||% reply$rowIndices
}

test_that("access paths reach nested elements and are never evaluated", {
  server$run(
    "`my list` <- list(`a b` = list(0, data.frame(value = 7))); e <- list2env(list(inner = list2env(list(v = 8))))"
  )
  server$run("`my data` <- 9")
  expect_equal(chunk("vector", '`my list`$`a b`[[2]][["value"]]')$values, list("7"))
  expect_equal(chunk("vector", "v", env = "e$inner")$values, list("8"))
  expect_equal(server$post("/object/vector", name = "my data")$values, list("9"))
  for (path in c("`my list`$a", "`my list`[[2]]", "iris", "`my list`[[{ran <- 1}]]", "(ran <- 1)")) {
    expect_failure_reply(chunk("vector", path), 200L, "not found")
  }
  expect_false(server$value("exists('ran')"))
  expect_failure_reply(chunk("dataframe", "`my data`"), 200L, "Not a data frame")
})

test_that("cells show their values exactly", {
  cases <- list(
    "c(1/3, 1e5, 1e-7, 123456789.125, NA, NaN, -Inf, -0)" =
      c("0.333333333333333", "100000", "1e-07", "123456789.125", "NA", "NaN", "-Inf", "0"),
    "c(3e-45, -6.022e23, 1e-6, 1e20, 1e21, 1234567890123456)" =
      c("3e-45", "-6.022e+23", "0.000001", "100000000000000000000", "1e+21", "1234567890123456"),
    "c(100000L, NA)" = c("100000", "NA"),
    "c(' a\"b ', 'ü', NA)" = c(" a\"b ", "ü", "NA"),
    "factor(c('u', NA))" = c("u", "NA"),
    "c(TRUE, NA)" = c("TRUE", "NA"),
    "as.Date(c('2024-02-29', NA))" = c("2024-02-29", "NA"),
    ".POSIXct(1577872800 + c(0.1, 0.9999999), 'UTC')" = c("2020-01-01 10:00:00.1", "2020-01-01 10:00:01"),
    "as.POSIXct(c('2024-01-01', NA), tz = 'Pacific/Auckland')" = c("2024-01-01 00:00:00", "NA"),
    "as.difftime(1.5, units = 'hours')" = "1.5",
    "list(1:2, NULL, cars)" = c("1, 2", "NULL", "<data.frame>"),
    "sf::st_as_sfc(c('POINT (1 2)', 'POINT EMPTY', 'POLYGON ((0 0, 1 0, 1 1, 0 0))', 'POLYGON EMPTY'))" =
      c("POINT (1 2)", "NA", "POLYGON ((0 0, 1 0, 1 1, ...", "NA")
  )
  server$run("options(OutDec = ',', scipen = -5, digits = 3)")
  for (code in names(cases)) {
    server$run(paste("v <-", code))
    expect_equal(unlist(chunk("vector", "v")$values), cases[[code]], info = code)
  }
  server$run("options(OutDec = '.', scipen = 0, digits = 7)")
})

test_that("chunks are cut at the end and stay arrays", {
  server$run(
    "df <- data.frame(n = 1:3); m <- matrix(c(1:5, NA), 3); odd <- df; odd$m <- m; odd$d <- data.frame(a = 4:6, b = 'x')"
  )
  expect_equal(chunk("dataframe", "df", offset = 2)[-1L], list(
    columns = list(list(name = "n", type = "integer")), rows = list(list("3")), totalRows = 3,
    classes = list("data.frame"), storages = list("integer"), sfColumn = NULL
  ))
  expect_equal(chunk("dataframe", "df", limit = 0)$rows, list())
  expect_equal(chunk("dataframe", "df", offset = 9)$rows, list())
  expect_equal(chunk("dataframe", "odd", limit = 1)$rows, list(list("1", "1, 4", "4, x")))
  expect_equal(chunk("dataframe", "odd", limit = 0)$rows, list())
  expect_equal(
    chunk("matrix", "m", offset = 2)[-1L], list(nrow = 3, ncol = 2, type = "integer", rows = list(list("3", "NA")))
  )
  expect_equal(
    chunk("vector", 'df[["n"]]', offset = 1, limit = 1)[-1L],
    list(values = list("2"), type = "integer", totalLength = 3)
  )
})

test_that("a function's source keeps its comments, and its arguments their defaults", {
  source <- "function(a, b = c(1, 'x'), ...) {\n  a # why\n}"
  server$run(paste("tools <- list(f =", source, "); f <- tools$f"))
  expect_equal(chunk("function", "tools$f")$source, source)
  server$run('u <- "°C"; warm <- function(x) x + 12')
  expect_equal(eval(str2lang(chunk("function", "warm")$source))(1), 13)
  expect_type(eval(str2lang(chunk("function", "sd", env = "package:stats")$source)), "closure")
  expect_equal(server$post("/object/formals", name = "f")$args, list(
    list(name = "a", default = ""), list(name = "b", default = 'c(1, "x")'), list(name = "...", default = "")
  ))
  expect_equal(field(server$post("/object/formals", name = "sum")$args, "name"), c("...", "na.rm"))
  expect_equal(field(server$post("/object/formals", name = "file_ext", package = "tools")$args, "name"), "x")
  expect_equal(server$post("/object/formals", name = "Sys.time")$args, list())
})

test_that("spatial objects are listed, and given in longitude and latitude", {
  server$post("/session/reset")
  expect_equal(server$get("/spatial/list")$objects, list())
  server$run(c(
    "points <- sf::st_as_sfc(c('POINT (174.123456789 -36.5)', 'POINT EMPTY', 'POINT (175 -37)'), crs = 4326)",
    "layer <- sf::st_transform(sf::st_sf(n = c(1.123456789, NA, 3), geom = points), 2193)",
    "`my env` <- list2env(list(elev = terra::rast(volcano, crs = 'EPSG:2193')))",
    "arc <- sf::st_as_sfc('CIRCULARSTRING (0 0, 1.123456789 1, 2 0)', crs = 4326)"
  ))
  objects <- server$get("/spatial/list")$objects
  expect_equal(field(objects, "name"), c("arc", "layer", "points", "elev"))
  expect_equal(objects[[2L]], list(
    name = "layer", envName = ".GlobalEnv", class = "sf", geometryType = "POINT", nFeatures = 3, crs = "EPSG:2193",
    sfColumn = "geom"
  ))
  expect_equal(
    objects[[4L]][2:6],
    list(envName = "`my env`", class = "SpatRaster", nBands = 1, dims = list(87, 61), crs = "EPSG:2193")
  )

  features <- function(name) jsonlite::parse_json(server$post("/spatial/geojson", name = name)$geojson)$features
  layer <- features("layer")
  expect_equal(unlist(layer[[1L]]$geometry$coordinates), c(174.123456789, -36.5), tolerance = 1e-12)
  expect_equal(layer[[1L]]$properties, list(n = 1.123456789))
  expect_equal(layer[[2L]][c("properties", "geometry")], list(properties = list(n = NULL), geometry = NULL))
  expect_equal(features("arc")[[1L]]$geometry$type, "LineString")
  server$run("scaled <- layer; scaled$n <- scale(1:3); scaled$none <- matrix(0, 3L, 0L)")
  expect_equal(features("scaled")[[3L]]$properties, list(n = 1, none = ""))

  server$run("named <- layer; names(named$geom) <- 1:3")
  expect_equal(chunk("dataframe", "named")$storages, list("double", "named"))

  expect_match(server$post("/spatial/wkt", name = "arc", row = 0)$wkt, "^CIRCULARSTRING \\(0 0, 1.12345678[89]")
  expect_match(server$post("/spatial/wkt", name = "layer", row = 2, column = "geom")$wkt, "^POINT \\(17[45]")
  expect_failure_reply(server$post("/spatial/wkt", name = "layer", row = 3), 200L, "out of range")

  server$run("
    sf::st_write(sf::st_sf(geom = sf::st_sfc(sf::st_point(c(8, 47)))), file <- tempfile(fileext = '.gpkg'), quiet = TRUE)
    plan <- sf::st_read(file, quiet = TRUE)
  ")
  expect_failure_reply(server$post("/spatial/geojson", name = "plan"), 200L, "assign another with sf::st_set_crs")
})

test_that("projected shapes round a pole are sent in one piece, and drawn without a line round the world", {
  server$run("
    polar <- function(lng, lat, crs = 3031) sf::sf_project('EPSG:4326', paste0('EPSG:', crs), cbind((lng + 180) %% 360 - 180, lat))
    shape <- function(make, ..., crs = 3031) sf::st_sfc(make(polar(..., crs = crs)), crs = crs)
    face <- function(xy) sf::st_polygon(list(xy))
    isles <- function(xy) sf::st_multipolygon(lapply(seq(1, nrow(xy), 4), function(i) list(xy[c(i + 0:3, i), ])))
    coast <- c(seq(-175, 175, 10), -175)
  ")
  # The longitudes of the row, and the box and area in degrees of what the map shows instead.
  cases <- list(
    list("shape(sf::st_linestring, seq(147, 378, 3), -55)", c(147, 378)),
    list("shape(sf::st_linestring, seq(100, 330, 10), 75, crs = 3413)", c(100, 330)),
    list("shape(sf::st_linestring, coast, -60)", c(-175, 185)),
    list("shape(sf::st_multipoint, seq(10, 3000, 110), -60)", c(-170, 170)),
    list("shape(isles, rep(seq(0, 1000, 100), each = 4) + c(0, 9, 9, 0), -60 + c(0, 0, 5, 5))", c(-160, 189)),
    list("shape(sf::st_linestring, seq(170, 1500, 5), -50)", c(-180, 175), c(-180, -50, 180, -50), 0),
    list("shape(face, coast, -70)", c(-175, 175), c(-180, -90, 180, -70), 360 * 20),
    list("shape(face, coast, 80, crs = 3413)", c(-175, 175), c(-180, 80, 180, 90), 360 * 10),
    list("shape(face, c(-180, coast[1:36], 180, 0, 0, -180), c(rep(-70, 38), -90, -90, -70))", c(-180, 175), c(-180, -90, 180, -70), 360 * 20),
    list("sf::st_difference(shape(face, coast, -60), shape(face, coast, -70))", c(-175, 175), c(-180, -70, 180, -60), 360 * 10),
    # A cell of a grid that meets the pole, with a side along 180.
    list("sf::st_make_grid(sf::st_sfc(sf::st_linestring(cbind(c(0, 1e6), c(-1e6, 0))), crs = 3031), n = 1)", c(0, 180), c(90, -90, 180, -77.037), 996.63),
    # This coast begins within a bay.
    list("shape(face, c(coast[19:36], coast[1:18], 0, 25, 25, 5, 5), c(rep(-70, 36), -80, -80, -75, -75, -70))", c(-175, 175), c(-180, -90, 180, -70), 360 * 20 - 175)
  )
  for (case in cases) {
    server$run(paste("ring <-", case[[1L]]))
    geometry <- jsonlite::parse_json(server$post("/spatial/geojson", name = "ring")$geojson)$features[[1L]]$geometry
    expect_equal(range(unlist(geometry$coordinates)[c(TRUE, FALSE)]), case[[2L]], tolerance = 1e-6, label = case[[1L]])
    drawn <- if (length(case) > 2L) sf::read_sf(to_json(geometry$drawn))$geometry
    expect_identical(is.null(geometry$drawn), is.null(drawn), label = case[[1L]])
    if (is.null(drawn)) next
    expect_equal(unname(c(sf::st_bbox(drawn))), case[[3L]], tolerance = 1e-3, label = case[[1L]])
    expect_equal(sf::st_area(sf::st_set_crs(drawn, NA)), case[[4L]], tolerance = 1e-3, label = case[[1L]])
    # Else there would be a line from the coast to the pole.
    if (case[[4L]] > 0) expect_length(sf::st_cast(drawn, "POLYGON"), 1L)
  }

  # Islands that lie up to three turns apart, opened and saved as they are.
  server$run("ring <- shape(isles, rep(seq(0.1, 1000, 33.3), each = 4) + c(0, 9, 9, 0), -60 + c(0, 0, 5, 5))")
  edit <- list(row = 0, wkt = server$post("/spatial/wkt", name = "ring", row = 0)$wkt)
  saved <- server$post("/spatial/place", accessPath = "ring", edits = list(edit))$edits[[1L]]$wkt
  expect_identical(unclass(sf::st_as_sfc(saved))[[1L]], unclass(server$value("ring"))[[1L]])
})

test_that("features are sent again after their object was changed in place", {
  skip_if_not_installed("data.table")
  skip_if_not_installed("geos")
  server$run("
    shapes <- sf::st_as_sfc(c('POINT (1 2)', 'POINT (3 4)', 'POINT EMPTY'), crs = 4326)
    layer <- sf::st_sf(name = factor(c('c', 'a', 'b')), n = c(1, NA, 3), geom = shapes)
    table <- data.table::data.table(name = c('c', 'a', 'b'), n = 1:3, geom = shapes)
    marks <- data.frame(name = c('c', 'a', 'b'), n = 1:3, geom = geos::as_geos_geometry(sf::st_as_text(shapes)))
  ")
  held <- function() server$value("length(.tervik_env$sent_objects)")
  before <- held()
  changes <- c(
    "data.table::setorder(%s, name)", "data.table::set(%s, 2L, 'n', 9)", "data.table::setnames(%s, 'n', 'm')",
    "data.table::set(%s, 1L, 'geom', %s$geom[2])"
  )
  for (name in c("layer", "table", "marks")) {
    sent <- server$post("/spatial/geojson", name = name)
    for (change in gsub("%s", name, changes, fixed = TRUE)) {
      server$run("other <- 1")
      expect_equal(server$post("/spatial/geojson", name = name, stamp = sent$stamp)[-1L], sent["stamp"], label = change)
      server$run(change)
      now <- server$post("/spatial/geojson", name = name, stamp = sent$stamp)
      expect_false(identical(now$geojson %||% sent$geojson, sent$geojson), label = change)
      sent <- now
    }
  }
  expect_equal(held(), before + 3)

  server$run("layer$time <- as.POSIXlt(Sys.time() + 1:3); layer$n <- setClass('Amount', contains = 'numeric')(1:3)")
  stamp <- server$post("/spatial/geojson", name = "layer")$stamp
  expect_equal(server$post("/spatial/geojson", name = "layer", stamp = stamp)[-1L], list(stamp = stamp))
  server$run("rm(layer, table, marks)")
  expect_equal(held(), before)
})

test_that("geos geometries work alone and as a column", {
  skip_if_not_installed("geos")
  server$run("g <- geos::as_geos_geometry(c('POINT (1 2)', NA), crs = 4326); table <- data.frame(id = 1:2, g = g)")
  info <- Find(function(object) object$name == "g", server$get("/spatial/list")$objects)
  expect_equal(info[-(1:2)], list(class = "geos_geometry", geometryType = "POINT", nFeatures = 2, crs = "EPSG:4326"))
  expect_equal(chunk("dataframe", "table")$rows, list(list("1", "POINT (1 2)"), list("2", "NA")))
  feature <- jsonlite::parse_json(server$post("/spatial/geojson", name = "table")$geojson)$features[[1L]]
  expect_equal(list(feature$properties, feature$geometry$coordinates), list(list(id = 1), list(1, 2)))
  expect_equal(server$post("/spatial/wkt", name = "table", row = 0)$wkt, "POINT (1 2)")
})

test_that("a restored table gets the methods of its columns before it is shown", {
  skip_if_not_installed("bit64")
  # The bits of the integer64 1, made without its package.
  server$run("restored <- list2DF(list(n = structure(2^-1074, class = 'integer64'), t = I('a')))")
  server$run("restored$m <- matrix(1:2, 1)")
  expect_equal(chunk("dataframe", "restored")[c("rows", "storages")], list(
    rows = list(list("1", "a", "1, 2")), storages = list("double", "character", "nested")
  ))
})

test_that("a selection query gives source positions and leaves the source alone", {
  server$run(c(
    "df <- data.frame(k = c('a', 'b', 'a', 'c'), x = c(1, 5, 1, 3)); tb <- dplyr::as_tibble(df); other <- df[2, ]",
    "e <- list2env(list(l = list(df = df)), parent = emptyenv()); before <- df",
    "layer <- sf::st_as_sf(cbind(df, y = 0), coords = c('x', 'y')); zone <- sf::st_buffer(layer[4, ], 0.5)"
  ))
  cases <- list(
    list("dplyr::filter(df, x > 1)", list(1, 3)),
    list("dplyr::filter(df, x > 9)", list()),
    list("dplyr::distinct(df)", list(0, 1, 3)),
    list("df |>\n  dplyr::arrange(-x) |>\n  dplyr::slice(c(2, 2))", list(3)),
    list("df[df$x > 1, 'k', drop = FALSE]", list(1, 3)),
    list("dplyr::distinct(tb, k, .keep_all = TRUE)", list(0, 1, 3), "tb"),
    list("dplyr::anti_join(l$df, other)", list(0, 2, 3), "l$df", "e"),
    list("dplyr::slice_max(e$l$df, x, n = 1)", list(1), "e$l$df"),
    list("sf::st_filter(tervik_linearize(layer), zone)", list(3), "layer"),
    list("dplyr::distinct(layer)", list(0, 1, 3), "layer")
  )
  for (case in cases) expect_equal(do.call(selected, case[-2L]), case[[2L]], info = case[[1L]])
  expect_match(selected("tb[tb$x > 1, 'k']", "tb"), "can't be traced")
  expect_match(selected("dplyr::filter(df, absent)"), "absent")
  expect_true(server$value("identical(df, before) && identical(e$l$df, before)"))
})

test_that("tervik_linearize straightens curves and nothing else", {
  server$run(c(
    "wkt <- c('POINT (1 2)', 'CURVEPOLYGON (CIRCULARSTRING (0 0, 2 0, 0 0))')",
    "straight <- tervik_linearize(sf::st_sf(id = 1:2, shape = sf::st_as_sfc(wkt, crs = 2193)))"
  ))
  expect_equal(server$value("list(names(straight), sf::st_crs(straight)$epsg)"), list(c("id", "shape"), 2193L))
  expect_equal(server$value("as.numeric(sf::st_area(straight))"), c(0, pi), tolerance = 0.01)
  expect_true(server$value("identical(tervik_linearize(cars), cars)"))
})

test_that("tervik_calc_crs picks the UTM zone of geographic data", {
  epsg_for <- function(wkt, crs = 4326) {
    server$value(sprintf("tervik_calc_crs(sf::st_sf(g = sf::st_as_sfc(%s, crs = %d)))$epsg", deparse1(wkt), crs))
  }
  expect_equal(epsg_for(c("POINT (8.5 47.4)", "POINT EMPTY")), 32632L)
  expect_equal(epsg_for("POLYGON ((174 -37, 176 -37, 176 -36, 174 -37))"), 32760L)
  expect_equal(epsg_for(c("POINT (177 -17)", "POINT (-179 -17)")), 32760L)
  expect_equal(epsg_for("POINT (1750000 5900000)", 2193), 2193L)
})

test_that("a buffer says by how much it falls short", {
  buffer <- function(wkt, crs = 4326) {
    layer <- sprintf("sf::st_as_sfc(%s, crs = %d)", literal(wkt), crs)
    buffered <- sprintf("tervik_in_calc_crs(%s, operation = \\(x) sf::st_buffer(x, 1000))", layer)
    server$value(sprintf("tryCatch({ %s; 'nothing' }, message = conditionMessage)", buffered))
  }
  expect_match(buffer("MULTIPOINT (-70 -10, -36 -8)"), "up to 5 % too short")
  expect_match(buffer("POINT (0 7000000)", 3857), "up to 4[0-9] % too short")
  expect_equal(buffer("MULTIPOINT (8 47, 10 47)"), "nothing")
})
