server <- local_server()
server$run("
  at_auckland <- function(values) {
    terra::rast(values, extent = terra::ext(1756000, 1756610, 5917000, 5917870), crs = 'EPSG:2193')
  }
  # Covers tile 4/8/7 exactly; `...` are the bands, each a value for the left half and one for the right.
  halves <- function(..., file = FALSE, options = list(datatype = 'INT1U', NAflag = NA)) {
    side <- 20037508.342789244 / 8
    values <- sapply(list(...), function(band) rep(rep(band, each = 8), 16))
    r <- terra::rast(nrows = 16, ncols = 16, nlyrs = ncol(values), extent = terra::ext(0, side, 0, side), crs = 'EPSG:3857', vals = values)
    if (file) terra::writeRaster(r, tempfile(fileext = '.tif'), wopt = options) else r
  }
")

register <- function(name, id, ...) succeeded(server$post("/raster/register", name = name, layerId = id, symbology = list(...)))

tile_path <- function(layer, tile) sub("{z}/{x}/{y}", paste(tile, collapse = "/"), layer$tileUrl, fixed = TRUE)

tile <- function(layer, tile = c(4, 8, 7)) {
  reply <- server$request("GET", tile_path(layer, tile), token = NULL)
  if (reply$status != 200L) stop("The tile has status ", reply$status)
  round(png::readPNG(reply$body) * 255)
}

# The colours in the middle of a tile's left and right half; "none" where it is transparent.
sides <- function(layer) {
  pixels <- tile(layer)[128, c(64, 192), ]
  # That tile comes from the source, and this one from the warped file.
  expect_equal(tile(layer, c(0, 0, 0))[120, c(132, 140), ], pixels)
  ifelse(pixels[, 4] == 0, "none", paste0(grDevices::rgb(pixels[, 1:3], maxColorValue = 255), ifelse(pixels[, 4] == 255, "", " faded")))
}

show <- function(code, ...) {
  server$run(paste("shown <-", code))
  sides(register("shown", "shown", ...))
}

as_is <- list(type = "custom", min = list(0), max = list(255))
greys <- list(list(position = 1, color = "white"), list(position = 0, color = "#000000"))

test_that("tiles show the raster where it is, and a restyle ends the old addresses", {
  server$run("hill <- at_auckland(volcano)")
  first <- register("hill", "hill", colormap = greys, stretch = list(type = "minmax"))
  expect_equal(first[c("version", "maxzoom", "stretch")], list(version = 1, maxzoom = 20, stretch = list(lo = list(94), hi = list(195))))

  summit <- server$value("c(terra::project(terra::xyFromCell(hill, which.max(hill[])), 'EPSG:2193', 'EPSG:4326'))")
  place <- c(summit[1] / 360 + 0.5, 0.5 - asinh(tan(summit[2] * pi / 180)) / (2 * pi)) * 2^15
  pixel <- ceiling(place %% 1 * 256)
  expect_equal(tile(first, c(15, floor(place)))[pixel[2], pixel[1], ], rep(255, 4), tolerance = 0.02)
  expect_true(all(tile(first, c(15, 0, 0)) == 0))
  expect_equal(server$post("/raster/value", name = "hill", lng = summit[1] - 360, lat = summit[2])$bands[[1]]$value, "195")
  expect_equal(server$post("/raster/value", name = "hill", lng = 0, lat = 0)$bands, list(list(name = "lyr.1", value = NULL)))

  warped <- "file.mtime(.tervik_env$raster_layers$hill$warped_path)"
  before <- server$value(warped)
  expect_equal(register("hill", "hill")$version, 2)
  expect_identical(server$value(warped), before)
  expect_equal(server$request("GET", tile_path(first, c(15, floor(place))))$status, 404L)
})

test_that("objects of the raster package are listed, drawn and followed like others", {
  skip_if_not_installed("raster")
  socket <- server$socket()
  server$run("old <- raster::raster(halves(c(0, 255))); stacked <- raster::stack(old, old)")
  listed <- Filter(function(object) object$name %in% c("old", "stacked"), server$get("/spatial/list")$objects)
  expect_equal(unname(lapply(listed, `[`, c("class", "nBands", "dims"))), list(
    list(class = "RasterLayer", nBands = 1L, dims = list(16L, 16L)),
    list(class = "RasterStack", nBands = 2L, dims = list(16L, 16L))
  ))
  shown <- register("old", "old", stretch = as_is, colormap = greys)
  expect_equal(sides(shown), c("#000000", "#FFFFFF"))
  server$run("other <- 1")
  expect_equal(of_type(socket$drain(), "raster_layer_invalidated"), list())
  server$run("old[1] <- 7")
  expect_length(of_type(socket$drain(), "raster_layer_invalidated"), 1L)
})

test_that("a raster that changed or vanished loses its layer, and its addresses are never used again", {
  socket <- server$socket()
  dropped <- function(code) {
    socket$drain()
    server$run(code)
    unlist(lapply(of_type(socket$drain(), "raster_layer_invalidated"), function(message) message$data$layerId))
  }
  server$run("r <- at_auckland(volcano)")
  changes <- c("r <- r * 2", "r[2] <- 0", "r <- halves(1:2, 3:4, file = TRUE)", "r <- r[[2:1]]", "terra::NAflag(r) <- 1", "rm(r)")
  for (i in seq_along(changes)) {
    expect_equal(register("r", "changing")$version, i)
    expect_null(dropped("other <- 1"))
    expect_equal(dropped(changes[i]), "changing", label = changes[i])
  }
  expect_false(server$value("file.exists(file.path(.tervik_raster_dir(), 'changing.tif'))"))
})

test_that("the map shows what the object holds, not what its file holds", {
  rgb <- function(code, ...) show(code, mode = "rgb", bands = 1:3, stretch = as_is, ...)
  server$run("image <- halves(c(255, 10), c(255, 20), c(255, 30), file = TRUE)")
  expect_equal(rgb("image"), c("#FFFFFF", "#0A141E"))
  expect_equal(rgb("image[[3:1]]"), c("#FFFFFF", "#1E140A"))
  expect_equal(rgb("terra::`NAflag<-`(terra::deepcopy(image), value = 255)"), c("none", "#0A141E"))
  expect_equal(rgb("terra::shift(image, dx = terra::xmax(image) / 2)"), c("none", "#FFFFFF"))
  expect_equal(rgb("terra::`scoff<-`(image, value = cbind(rep(2, 3), 0))"), c("#FFFFFF", "#14283C"))

  expect_equal(rgb("halves(c(9, 9), c(NA, 9), c(9, 9))"), c("none", "#090909"))
  expect_equal(rgb("halves(c(9, 9), c(NA, 9), c(9, 9))", nodataTransparent = FALSE), c("#090009", "#090909"))
  expect_equal(rgb("halves(c(9, 9), c(NA, 9), c(9, 9), file = TRUE, options = list(datatype = 'INT1U'))"), c("none", "#090909"))
  expect_equal(rgb("halves(c(9, 9), c(9, 9), c(9, 9), c(0, 80), file = TRUE)"), c("#090909", "#090909"))
  expect_equal(rgb("halves(c(9, 9), c(9, 9), c(9, 9), c(0, 255), file = TRUE)"), c("none", "#090909"))
  expect_equal(rgb("halves(c(9, 999), file = TRUE, options = list(datatype = 'INT2U', NAflag = NA))"), c("#090909", "#FFFFFF"))
})

test_that("a last band named alpha is a mask whatever its values", {
  picture <- function(...) {
    code <- paste0("setNames(halves(", ..., "), c('red', 'green', 'blue', 'alpha'))")
    show(code, mode = "rgb", bands = list(1, 2, 3), stretch = as_is)
  }
  expect_equal(picture("c(255, 0), c(0, 0), c(0, 0), c(200, 0), file = TRUE"), c("#FF0000 faded", "none"))
  expect_equal(picture("c(255, 0), c(0, 0), c(0, 0), c(200, 0)"), c("#FF0000 faded", "none"))
  expect_equal(picture("c(255, NA), c(0, NA), c(0, NA), c(255, NA)"), c("#FF0000", "none"))
  expect_equal(picture("c(255, NA), c(0, NA), c(0, NA), c(200, 200)"), c("#FF0000 faded", "none"))
})

test_that("categories keep their colours and their values", {
  server$run("
    cover <- halves(c(1, 5))
    levels(cover) <- data.frame(id = c(1, 5), cover = c('forest', 'water'))
    terra::coltab(cover) <- data.frame(value = 1, color = '#00FF00')
  ")
  expect_equal(show("cover", mode = "categorical"), c("#00FF00", "#8B949E"))
  expect_equal(show("cover", mode = "categorical", categories = list(list(value = 5, color = "blue"))), c("none", "#0000FF"))
  expect_equal(server$post("/raster/value", name = "cover", lng = 20, lat = 10)$bands, list(list(name = "cover", value = "water")))

  smooth <- register("cover", "cover", mode = "categorical", resampling = "bilinear")
  expect_true(all(tile(smooth) == tile(register("cover", "cover", mode = "categorical"))))

  server$run("codes <- at_auckland(volcano %/% 50 * 10)")
  register("codes", "codes")
  register("codes", "codes", mode = "categorical")
  expect_equal(server$value("terra::unique(.tervik_env$raster_layers$codes$warped[[1]])[[1]]"), c(10, 20, 30))
})

test_that("a band says when R takes its cells for more than numbers", {
  server$run("
    plain <- halves(1:2)
    tinted <- plain
    terra::coltab(tinted) <- data.frame(1:2, c('red', 'blue'))
    classes <- terra::as.factor(plain)
    kinds <- c(plain, tinted, classes, plain > 1)
  ")
  coded <- vapply(server$post("/raster/info", name = "kinds")$bands, function(band) isTRUE(band$coded), NA)
  expect_equal(coded, c(FALSE, TRUE, TRUE, TRUE))
})

test_that("a file that names no CRS is drawn in the one that terra guesses", {
  server$run("unnamed <- tempfile(fileext = '.tif')
    terra::writeRaster(terra::rast(matrix(9, 4, 4), extent = terra::ext(0, 45, 0, 45)), unnamed)
    guessed <- terra::rast(unnamed)")
  expect_equal(tile(register("guessed", "guessed"))[128, 128, 4], 255)
})

test_that("rasters of the whole globe fill the map", {
  # The cells round the poles of a climate grid lie half beyond them.
  for (extent in c("-180, 180, -90, 90", "0, 360, -90, 90", "0, 360, -90.5, 90.5")) {
    server$run(sprintf("world <- terra::rast(extent = c(%s), crs = 'EPSG:4326', vals = 1)", extent))
    layer <- register("world", "world")
    expect_equal(unlist(layer$bounds4326), c(-180, -90, 180, 90))
    expect_true(all(tile(layer, c(0, 0, 0))[, , 4] == 255))
    expect_equal(server$post("/raster/value", name = "world", lng = -100, lat = 0)$bands[[1]]$value, "1")
  }
})

test_that("drawing a raster doesn't let GDAL download datum grids, without which shapes get lost offline", {
  server <- local_server()
  server$run("sf::st_crs(4326); r <- terra::rast(matrix(1:4, 2), crs = 'EPSG:4326')")
  expect_true(server$post("/raster/register", name = "r")$success)
  expect_false(server$value("sf::sf_proj_network()"))
})

# What is drawn at random places of the raster `shown` at a zoom, as grey levels (NA for nothing), and what it holds there.
drawn_and_held <- function(layer, zoom, n = 60) {
  cells <- withr::with_seed(1, stats::runif(2 * n))
  probe <- server$value(sprintf("local({
    box <- as.vector(terra::ext(shown))
    share <- matrix(0.02 + 0.96 * %s, ncol = 2)
    xy <- cbind(box[1] + share[, 1] * diff(box[1:2]), box[3] + share[, 2] * diff(box[3:4]))
    list(held = terra::extract(shown, xy)[[1]], lonlat = .tervik_project_points(xy, terra::crs(shown), 4326))
  })", deparse1(cells)))
  places <- cbind((probe$lonlat[, 1] / 360 + 0.5) %% 1, 0.5 - asinh(tan(probe$lonlat[, 2] * pi / 180)) / (2 * pi)) * 2^zoom
  drawn <- apply(places, 1, function(place) {
    pixel <- tile(layer, c(zoom, floor(place)))[ceiling(place[2] %% 1 * 256), ceiling(place[1] %% 1 * 256), ]
    if (pixel[4] > 0) pixel[1] else NA
  })
  list(drawn = drawn, held = probe$held)
}

chequered <- function(west, east, south, north, crs) {
  server$run(sprintf(
    "shown <- terra::rast(outer(1:40, 1:40, function(i, j) 1 + 8 * (i + j) %%%% 2), extent = terra::ext(%s), crs = '%s')",
    toString(c(west, east, south, north)), crs
  ))
  register("shown", "shown", colormap = greys, stretch = as_is)
}

test_that("close up every place shows its own cell, and no zoom short of an overview invents a value", {
  layer <- chequered(1500000, 1501200, 2000000, 2001200, "EPSG:5070")
  close_up <- drawn_and_held(layer, layer$maxzoom)
  expect_gte(mean(close_up$drawn == close_up$held), 0.98)
  for (zoom in layer$maxzoom - 5:6) expect_setequal(stats::na.omit(drawn_and_held(layer, zoom)$drawn), c(1, 9))

  copy <- server$value(".tervik_env$raster_layers$shown$source$file")
  expect_true(file.exists(copy))
  server$post("/raster/unregister", layerId = "shown")
  expect_false(file.exists(copy))
})

test_that("a file is drawn as terra reads it, and no close tile reads all of it", {
  chequered(2, 2.4, 44, 44.4, "EPSG:4326")
  server$run("
    write <- function(r) terra::sources(terra::writeRaster(r, tempfile(fileext = '.tif'), datatype = 'FLT4S', NAflag = -9999))
    one <- write(shown)
    three <- write(c(shown, 10 - shown, shown * 2))
  ")
  # terra 1.9 puts the bands of the first in an order of its own, and finds some in the second, where GDAL has none.
  quantities <- sprintf("BAND_%1$d_PDS_TEMPLATE_ASSEMBLED_VALUES=%2$d %2$d 2 0 0 0 0 1 0 1 0 0 255 0 0", 1:3, c(0, 1, 0))
  cases <- list(
    list("grb2", "three", c("-of", "GRIB", rbind("-co", quantities))), list("nc", "three", c("-of", "netCDF")),
    list("asc", "one", c("-of", "AAIGrid")), list("png", "one", c("-of", "PNG", "-ot", "Byte"))
  )
  for (case in cases) {
    server$run(sprintf(
      "file <- tempfile(fileext = '.%s'); sf::gdal_utils('translate', %s, file, %s); shown <- terra::rast(file)",
      case[[1]], case[[2]], deparse1(case[[3]])
    ))
    layer <- register("shown", "shown", colormap = greys, stretch = as_is)
    close_up <- drawn_and_held(layer, layer$maxzoom, 20)
    expect_gte(mean(close_up$drawn == round(close_up$held)), 0.95, label = case[[1]])
    expect_match(server$value(".tervik_env$raster_layers$shown$source$file"), "[.]tif$")
  }
})

test_that("a raster across the date line is drawn on both sides, from a warp of its own size", {
  cases <- list(
    list(179.8, 180.2, -17, -16.6, "EPSG:4326"), list(-180.2, -179.8, -17, -16.6, "EPSG:4326"),
    list(2050000, 2250000, 3900000, 4100000, "EPSG:3460")
  )
  for (case in cases) {
    layer <- do.call(chequered, case)
    expect_equal(unlist(layer$bounds4326)[c(1, 3)], c(180, 180), tolerance = 0.01)
    expect_lt(server$value("terra::ncell(.tervik_env$raster_layers$shown$warped)"), 3000)
    expect_false(anyNA(drawn_and_held(layer, layer$maxzoom - 6, 20)$drawn))
    close_up <- drawn_and_held(layer, layer$maxzoom, 20)
    expect_gte(mean(close_up$drawn == close_up$held), 0.95)
  }
  expect_equal(tile(chequered(160, 200, -20, 20, "EPSG:4326"), c(0, 0, 0))[128, c(5, 128, 252), 4], c(255, 0, 255))
})

test_that("only bytes that are marked as colours make a picture", {
  channels <- function(code) {
    server$run(paste("marked <-", code))
    vapply(server$post("/raster/info", name = "marked")$bands, function(band) band$channel %||% 0, 0)
  }
  expect_equal(channels("terra::`RGB<-`(halves(1:2, c(NA, 4), 5:6, 7:8), value = 3:1)"), c(3, 2, 1, 0))
  expect_equal(channels("terra::`RGB<-`(halves(1:2, 3:4, c(5, 600)), value = 1:3)"), c(0, 0, 0))
  expect_equal(channels("halves(1:2, 3:4, 5:6)"), c(0, 0, 0))
})

test_that("statistics, stretches and histograms come from the cells", {
  server$run("two <- c(terra::rast(matrix(0:100, 1), crs = 'EPSG:3857'), terra::rast(matrix(NA_real_, 1, 101), crs = 'EPSG:3857'))")
  limits <- function(...) unlist(register("two", "two", stretch = list(...))$stretch, use.names = FALSE)
  expect_equal(limits(), c(2, 98))
  expect_equal(limits(type = "percent", pLow = 5, pHigh = 90), c(5, 90))
  expect_equal(limits(type = "stddev", nStd = 1), 50 + c(-1, 1) * sd(0:100))
  expect_equal(limits(type = "custom", min = list(NULL), max = list(7)), c(0, 7))

  info <- server$post("/raster/info", name = "two")
  expect_equal(info[c("crs", "dtype", "approx")], list(crs = "EPSG:3857", dtype = "FLT8S", approx = FALSE))
  expect_equal(unlist(info$bands[[2]][c("min", "max", "sd")]), c(min = 0, max = 0, sd = 0))
  expect_equal(sum(unlist(server$post("/raster/histogram", name = "two", bins = 2)$counts)), 101)
  expect_equal(server$post("/raster/histogram", name = "two", band = 9)$counts, list())

  server$run("declaring <- halves(1:2, file = TRUE, options = list(datatype = 'INT2S', NAflag = -9999))")
  expect_equal(server$post("/raster/info", name = "declaring")$nodata, -9999)
  server$run("large <- terra::rast(nrows = 400, ncols = 400, vals = 1)")
  expect_equal(sum(unlist(server$post("/raster/histogram", name = "large")$counts)), 1e5)
})

test_that("bad requests say what is wrong", {
  server$run("bare <- terra::rast(volcano); fine <- halves(1:2)")
  expect_equal(server$post("/raster/info")$error, "name is required")
  expect_equal(server$post("/raster/register", name = "cars")$error, "'cars' is not a SpatRaster")
  expect_match(server$post("/raster/register", name = "bare")$error, "'bare' has no CRS")
  server$run("site <- terra::rast(volcano, crs = 'LOCAL_CS[\"site\", UNIT[\"metre\", 1]]')")
  expect_equal(server$post("/raster/register", name = "site")$error, "Could not project the raster extent to EPSG:3857")
  expect_equal(server$post("/raster/value", name = "fine", lng = "1", lat = 1)$error, "lng/lat are required")
  expect_match(register("fine", "../up")$layerId, "^rl_[0-9a-f]{32}$")
})

test_that("the cache drops the tile stored first", {
  kept <- server$value("{
    for (i in 1:512) .tervik_tile_cache_put(paste0('a|', i), as.raw(1))
    .tervik_tile_cache_put('a|1', as.raw(2))
    .tervik_tile_cache_put('ab|1', as.raw(3))
    full <- lapply(c('a|1', 'a|2'), .tervik_tile_cache_get)
    .tervik_tile_cache_evict('a|')
    list(full, ls(.tervik_env$raster_tile_cache))
  }")
  expect_equal(kept, list(list(NULL, as.raw(1)), "ab|1"))
})

test_that("an export whose last bytes find no room fails", {
  # The package loaded last words GDAL's errors.
  for (packages in list(c("sf", "terra"), c("terra", "sf"))) {
    server <- local_limited_server()
    for (package in packages) server$run(sprintf("invisible(loadNamespace('%s'))", package))
    server$run("r <- terra::rast(matrix(sin(1:1e5), 1e2)); invisible(tervik_write_raster(r, 'whole.tif'))")
    server$limit_files(file.size(file.path(server$home, "whole.tif")) - 5000)
    expect_match(server$execute("tervik_write_raster(r, 'cut.tif')")$error, "File too large|IO error", label = package)
  }
})
