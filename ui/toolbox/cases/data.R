# What the cases work on. Plane figures are given in steps of 100 m, so that areas are hectares.
suppressMessages(loadNamespace("terra"))
# In a plain R, terra has just let PROJ ask for datum grids.
invisible(sf::sf_proj_network(FALSE))
near <- function(a, b, tolerance = 1e-6) isTRUE(all.equal(as.numeric(a), as.numeric(b), tolerance = tolerance))
ha <- function(x) as.numeric(if (inherits(x, "geos_geometry")) geos::geos_area(x) else sf::st_area(x)) / 1e4
cells <- function(r) as.numeric(terra::values(r))
at <- function(x, y) cbind(5e5 + 100 * x, 4e6 + 100 * y)
ring <- function(x1, y1, x2, y2) at(c(x1, x2, x2, x1, x1), c(y1, y1, y2, y2, y1))
rectangle <- function(...) sf::st_polygon(list(ring(...)))
plane <- function(...) sf::st_sfc(..., crs = 32617)

mt <- mtcars
`my data` <- mtcars
grouped <- dplyr::group_by(mtcars, cyl)
pop <- data.frame(pop = c(1, 3), k = c("a", "b"))
people <- data.frame(
  id = 1:4, zip = c("01234", "1234", "TRUE", NA), `full name` = c(" Ann ", "bob7", "Cy.d.e", "Di|x"), size = factor(c(10, 20, 10, 30)),
  a = c(1, NA, 3, NA), b = c(9, 8, NA, NA), when = as.POSIXct("2020-01-02 03:00", tz = "Asia/Tokyo"), day = "25/12/2021",
  check.names = FALSE
)
visits <- data.frame(
  id = 1:3, day = as.Date("2020-01-01") + 0:2, at = as.POSIXct("2020-01-02 03:00", tz = "Asia/Tokyo") + 0:2 * 3600,
  `fee, net` = 4:6, ` "x"` = factor(c(10.5, 20, 5)), check.names = FALSE
)
pets <- data.frame(owner = c(1L, 1L, 3L, 9L), pet = c("cat", "dog", "eel", "fox"))
long <- data.frame(id = c(1, 1, 2, 2), key = c("x", "y", "x", "y"), value = 1:4)
attach(list(hidden = head(mtcars, 4)), name = "extra data")

nc <- sf::st_read(system.file("shape/nc.shp", package = "sf"), quiet = TRUE)
grouped_nc <- dplyr::group_by(nc, big = AREA > 0.1)
nc_m <- sf::st_transform(nc, 32119)
nc_z <- sf::st_zm(nc_m, drop = FALSE, what = "Z")
nc_ft <- sf::st_transform(nc, 2264)
nc_gpkg <- sf::st_read(system.file("gpkg/nc.gpkg", package = "sf"), quiet = TRUE)
nc_geos <- geos::as_geos_geometry(nc_m)
three <- nc_m[c(1, 37, 50), ]
three_geos <- nc_geos[c(1, 37, 50)]
site_ft <- sf::st_sf(geometry = sf::st_sfc(sf::st_point(c(2e6, 7e5)), crs = 2264))
cities <- sf::st_as_sf(data.frame(x = c(-58, 3, 77), y = c(-35, 6, 29)), coords = 1:2, crs = 4326)
land <- function(...) sf::st_polygon(list(matrix(c(...), ncol = 2, byrow = TRUE)))
lands <- sf::st_sf(
  name = c("America", "Guiana", "France", "Eurasia", "Indonesia", "Australia", "Fiji", "Antarctica"),
  geometry = sf::st_sfc(
    land(-165, 66, -95, 72, -60, 49, -80, 25, -97, 16, -105, 20, -125, 40, -125, 49, -165, 66), land(-54, 2, -52, 2, -52, 6, -54, 6, -54, 2),
    land(0, 43, 7, 43, 7, 49, 0, 49, 0, 43), land(8, 44, 40, 44, 78, 8, 105, 10, 120, 30, 180, 66, 100, 77, 10, 60, 8, 44),
    land(95, 5, 141, -3, 141, -9, 115, -9, 95, 5), land(114, -22, 142, -11, 153, -28, 140, -38, 115, -34, 114, -22),
    sf::st_multipolygon(list(list(cbind(c(177, 180, 180, 177, 177), c(-19, -19, -16, -16, -19))), list(cbind(c(-180, -179, -179, -180, -180), c(-19, -19.1, -16.1, -16, -19))))),
    land(-180, -90, 180, -90, 180, -70, 0, -70, -180, -70, -180, -90), crs = 4326
  )
)
lands_robin <- sf::st_transform(lands, "+proj=robin")
lands_arctic <- sf::st_transform(lands, 3995)
lands_paris <- sf::st_transform(sf::st_set_crs(sf::st_segmentize(sf::st_set_crs(lands, NA), 1), 4326), "+proj=aeqd +lat_0=48 +lon_0=2")
fiji <- lands[7, ]
fiji_m <- sf::st_transform(fiji, 3832)
fiji_unsplit <- sf::st_transform(fiji_m, 4326)
world_box <- sf::st_sf(geometry = sf::st_as_sfc(sf::st_bbox(c(xmin = -175.2, ymin = -60, xmax = 179.4, ymax = 90), crs = 4326)))
arctic <- sf::st_sf(geometry = sf::st_buffer(sf::st_sfc(sf::st_point(c(0, 0)), crs = 3413), 3e6))
stations <- sf::st_as_sf(data.frame(id = 1:60, expand.grid(x = seq(-175, 155, 30), y = seq(50, 90, 10))), coords = c("x", "y"), crs = 4326)
overseas <- sf::st_sf(geometry = sf::st_combine(lands[2:3, ]))
world_grid <- sf::st_sf(geometry = sf::st_make_grid(lands, n = c(6, 3)))
stops <- sf::st_as_sf(data.frame(id = 1:60, expand.grid(x = seq(-124, -69, 5), y = seq(26.3, 47, 5))), coords = c("x", "y"), crs = 4326)
stops_m <- sf::st_transform(stops, 5070)
far_stops <- stops[sf::st_coordinates(stops)[, 1] <= -85, ]
# The same overlay by plain sf, in degrees.
in_degrees <- function(f, a, b) suppressWarnings(f(sf::st_set_crs(a, NA), sf::st_set_crs(b, NA)))
extent <- function(x) sum(sf::st_area(sf::st_set_crs(sf::st_geometry(x), NA)))
nowhere <- sf::st_sf(geometry = sf::st_sfc(sf::st_point(c(0, 0))))
seats <- sf::st_sf(NAME = nc$NAME, geometry = sf::st_centroid(sf::st_geometry(nc)))
some_seats <- seats[1:40, ]
no_county <- nc_m[0, ]
squares <- sf::st_sf(id = 1:2, kind = c("wood", "field"), geometry = plane(rectangle(0, 0, 2, 4), rectangle(2, 0, 4, 4)))
squares_deg <- sf::st_transform(squares, 4326)
shapes <- sf::st_geometry(squares)
strips <- sf::st_sf(id = 1:2, n = c(10, 20), geom = plane(rectangle(1, 0, 5, 1), rectangle(1, 1, 3, 2)))
spots <- sf::st_sf(n = c(1, 2, 6), some = c(1, NA, 6), geom = plane(sf::st_point(at(0.5, 3.5)), sf::st_point(at(3.4, 0.5)), sf::st_point(at(3.6, 0.5))))
spots_deg <- sf::st_transform(spots, 4326)
spots_xy <- dplyr::mutate(spots, x = 1:3, y = 4:6)
pairs <- sf::st_sf(n = c(3, 5), geom = plane(sf::st_multipoint(at(c(0.5, 3.5), c(3.5, 0.5))), sf::st_multipoint(at(2.5, 2.5))))
road <- sf::st_sf(geom = plane(sf::st_linestring(at(c(0.5, 1.5, 3.5), c(2, 2.1, 2))), sf::st_linestring(at(c(10, 13), c(0, 4)))))
site_road <- sf::st_set_crs(sf::st_set_crs(road, NA), 'LOCAL_CS["site"]')
mixed <- sf::st_sf(geometry = plane(rectangle(0, 0, 1, 1), sf::st_multipolygon(list(list(ring(2, 0, 3, 1)), list(ring(4, 0, 5, 1))))))
gappy <- sf::st_sf(id = 1:4, geometry = c(sf::st_geometry(mixed), plane(sf::st_polygon(), rectangle(6, 0, 7, 1)))[c(1, 3, 2, 4)])
gappy_z <- sf::st_zm(gappy, drop = FALSE, what = "Z")
tracks <- sf::st_sf(id = 1:3, geometry = sf::st_as_sfc(c("MULTILINESTRING ((0 0, 1 0), (2 0, 3 0))", "MULTILINESTRING EMPTY", "MULTILINESTRING ((4 0, 5 0))")))
bow <- sf::st_sf(geometry = plane(sf::st_polygon(list(at(c(0, 2, 2, 0, 0), c(0, 2, 0, 2, 0))))))
disc <- sf::st_sf(geometry = sf::st_as_sfc("CURVEPOLYGON (CIRCULARSTRING (0 0, 200 0, 0 0))", crs = 32617))
long_sf <- sf::st_sf(long, geometry = sf::st_geometry(spots)[c(1, 1, 2, 2)])
named_alike <- sf::st_sf(named_alike = 1:2, geometry = shapes)
e <- list2env(list(nc = nc[51:100, ]))
e$nc$NAME[1] <- "Elsewhere"
lst <- list(cars = mtcars)

grid4 <- function(values, shift = 0) {
  terra::rast(nrows = 4, ncols = 4, extent = terra::ext(c(at(c(0, 4) + shift, c(0, 4)))), crs = "EPSG:32617", vals = values, names = "v")
}
elev <- terra::rast(system.file("ex/elev.tif", package = "terra"))
g <- grid4(1:16)
holed <- grid4(replace(1:16, 6, NA))
whole <- terra::writeRaster(holed, "whole.tif", datatype = "INT4U")
island <- grid4(replace(rep(NA, 16), c(6, 7), c(6, 7)))
east <- grid4(100, shift = 2)
askew <- grid4(100, shift = 1.4)
slope <- grid4(rep(0:3 * 100, 4))
shares <- grid4(rep(c(0.2, 0.4), each = 8))
bands <- stats::setNames(c(g, g * 3, g * 5), c("red", "nir", "blue"))
A <- g
B <- g * 3
xyz <- data.frame(x = c(1, 2, 1, 2), y = c(2, 2, 1, 1), z = 5:8)

counts <- data.frame(id = 1:3, pop = c(5e7, 2e8, 60.5), there = c(TRUE, FALSE, NA), text = c("9", "100", "25"))
counts$mixed <- c("9", "n/a", "100")
counts$band <- ordered(c("5", "10", "20"), c("5", "10", "20"))
counts$km <- units::set_units(c(5, 7.5, 9), km)
counts$wait <- as.difftime(c(5, 7.5, 9), units = "mins")
counts$clock <- data.table::as.ITime(c("09:00", "14:30", "15:00"))
counts$big <- bit64::as.integer64(c("9007199254740993", "9007199254740992", NA))
spots_km <- sf::st_sf(km = units::set_units(c(5, 7.5, 9), km), geometry = sf::st_geometry(spots))
written <- data.frame(
  id = 1:3, at = c("2021-03-27T14:30:00.5Z", "2021-03-27 16:30+02:00", "2021-03-27"), day = c("2020/01/02", "2021-12-25", "NA"),
  mixed = c("2021-03-27 14:30", "", "2021-03-27"), sum = c("1e5", "1,200", ""), n = c(" 12 ", NA, "+7"), whole = c(1e5, 250000, 3e9)
)
written$far <- units::set_units(written$whole, m)
people_selected <- people[4:1, ]

logo <- terra::rast(system.file("ex/logo.tif", package = "terra"))
codes <- grid4(c(36061000100, 2^53 - 1, -1.5, NA, 1:12))
bytes <- grid4(c(0, 255, NA, 3:15))
classes <- grid4(c(1:3, NA, rep(1, 12)))
levels(classes) <- data.frame(id = 1:3, kind = c("wood", "field", "lake"), owner = c("p", "q", "r"))
terra::activeCat(classes) <- 2
terra::coltab(classes) <- data.frame(value = 1:3, col = c("red", "green", "blue"))
land <- grid4(rep(c(111, 112, 523, NA), 4))
levels(land) <- data.frame(code = c(111, 112, 523), cover = c("city", "suburb", "sea"))
terra::coltab(land) <- data.frame(value = c(111, 112, 523), col = c("red", "pink", "blue"))
land <- c(land, land)
names(land) <- c("year 2012", "year 2018")
labels_of <- function(r) lapply(as.data.frame(r, na.rm = FALSE), as.character)
colours_of <- function(r) unname(as.matrix(terra::coltab(r)[[1]]))[match(1:3, terra::coltab(r)[[1]][[1]]), ]

twice <- data.frame(k = c("a", "b", "a"), n = c(1, 2, 1))
con <- DBI::dbConnect(duckdb::duckdb())
lazy <- dplyr::copy_to(con, long, "long")

usa <- terra::rast(terra::ext(-2.5e6, 1e6, 2e6, 5e6), resolution = 2.5e5, crs = "EPSG:32617", vals = 1, names = "v")
usa_centres <- sf::st_transform(sf::st_as_sf(terra::as.points(usa)), 4326)
usa_cells <- sf::st_transform(sf::st_segmentize(sf::st_as_sf(terra::as.polygons(usa, dissolve = FALSE)), 1e4), 4326)

# A water tower in Norfolk and a church in Amersfoort, whose places in their national grids are known.
towers <- sf::st_sf(geometry = sf::st_sfc(lapply(1:9, function(i) sf::st_point(c(1.7160739722, 52.6580078333))), crs = 4326))
church <- terra::rast(terra::ext(c(5.3866, 5.3886, 52.1542, 52.1562)), resolution = 1e-4, crs = "EPSG:4326", vals = 1)
