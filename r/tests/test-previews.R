folder <- local_folder()
in_folder <- function(name) file.path(folder, name)

# Stands in for Kaggle in a process of its own: one archive behind basic authentication, and a page
# that is no archive. Every request is noted in "requests.txt".
serve_kaggle <- function(folder, port) {
  setwd(folder)
  httpuv::startServer("127.0.0.1", port, list(call = function(req) {
    cat(req$PATH_INFO, "\n", file = "requests.txt", append = TRUE)
    allowed <- identical(req$HTTP_AUTHORIZATION, paste("Basic", jsonlite::base64_enc("ada:secret")))
    is_archive <- req$PATH_INFO == "/api/v1/datasets/download/ada/my-data"
    body <- if (is_archive) readBin("data.zip", "raw", 1e5) else "<html>Sign in</html>"
    list(status = if (allowed) 200L else 401L, headers = list("Content-Type" = "application/zip"), body = body)
  }))
  file.create("requests.txt")
  repeat httpuv::service()
}

kaggle_port <- httpuv::randomPort(20000L, 30000L)
kaggle <- callr::r_bg(serve_kaggle, list(folder, kaggle_port))
withr::defer(kaggle$kill())
server <- local_server(env = c(TERVIK_KAGGLE = paste0("http://127.0.0.1:", kaggle_port), no_proxy = "127.0.0.1"))

preview <- function(name, format, ...) server$post("/data/preview", file_path = in_folder(name), format = format, ...)

types_of <- function(reply) structure(field(reply$result$columns, "type"), names = field(reply$result$columns, "name"))

table <- data.frame(place = c("Zürich", "Bern"), height = c(408.5, 540), day = as.Date("2024-01-01"))
table_types <- c(place = "character", height = "numeric", day = "Date")

test_that("text files are read with their separator, header and encoding", {
  writeLines(c("a note", "n;ok", "1;TRUE"), in_folder("a.csv"))
  expect_equal(types_of(preview("a.csv", "csv", sep = ";", skip = 1)), c(n = "integer", ok = "logical"))
  expect_equal(
    types_of(preview("a.csv", "txt", sep = ";", skip = 2, header = FALSE)), c(V1 = "integer", V2 = "logical")
  )
  expect_equal(types_of(preview("a.csv", "tsv", sep = ";", skip = 1)), c(n.ok = "character"))

  writeBin(iconv("\ufeffHöhe,Ort\n1.5,Zürich\n", "UTF-8", "UTF-16LE", toRaw = TRUE)[[1L]], in_folder("wide.csv"))
  expect_equal(unname(types_of(preview("wide.csv", "csv", encoding = "UTF-16"))), c("numeric", "character"))
  expect_equal(preview("wide.csv", "csv", encoding = "UTF-16LE")$result$columns[[1L]]$name, "Höhe")

  writeLines('[{"only": 1.5}]', in_folder("a.json"))
  expect_equal(
    preview("a.json", "json_tabular")$result,
    list(columns = list(list(name = "only", type = "numeric")), is_spatial = FALSE, sheet_names = list())
  )
  expect_failure_reply(preview("a.csv", "raster"), 500L, "^Unknown format: raster$")
  expect_failure_reply(preview("absent.csv", "csv"), 500L, "No such file")
})

# What the server says of a file with this content: the arguments that read.csv() needs, or why none would do.
layout_of <- function(content, ...) {
  if (is.raw(content)) writeBin(content, in_folder("table")) else cat(content, file = in_folder("table"))
  reply <- server$post("/data/layout", file_path = in_folder("table"), format = "csv", ...)
  if (reply$success) reply$layout else reply$error
}

written <- function(x, ...) paste0(paste(utils::capture.output(utils::write.table(x, ...)), collapse = "\n"), "\n")

test_that("files that read.csv() gets right are left to it", {
  texts <- data.frame(n = c('say "hi"', "a, b", "line\nbreak"), v = c(NA, 0.12345678901234567, 3))
  zipped <- memCompress(charToRaw("a,b\n1,2\n"), "bzip2")
  right <- list(
    written(cars, sep = ","), written(cars, sep = ",", quote = FALSE), zipped,
    written(data.frame(town = c("Bern, BE", "Chur, GR")), sep = ","),
    written(texts, sep = ",", na = "", qmethod = "double"),
    written(texts, sep = ",", row.names = FALSE, qmethod = "double"),
    "a,b,c\n1,2,3\n4\n5,6\n", "a,b,\n1,2,\n", "a,b\n1,\"5'11\"\"\"\n", 'a,b,c\n1,foo "x, y" bar,3\n',
    'a,b\n1,The "Big" One\n2,"x"\n',
    'a,b\r\n1,say "hi"\r\n\r\n2,"x\r\ny"\r\n', "  \n\na,b\n1,O'Neil\n",
    "a\n123456789012345\n100000000000000000000\n0000000000000000001\n", "", "a,b"
  )
  for (content in right) expect_length(layout_of(content), 0L)
  expect_length(layout_of("a note, and more, of it\n1,2\n", skip = 1, header = FALSE), 0L)
  expect_length(layout_of("x y\n1 5'11\"\n2 \"a b\"\n", sep = ""), 0L)
  expect_length(layout_of("x  y\nr1 1 2 \nr2 3 4 \n", sep = ""), 0L)
  expect_length(layout_of(written(data.frame(age = 31:33, note = NA, town = "Bern"), na = ""), sep = " "), 0L)
})

test_that("other files are read by arguments of their own, or refused with their line", {
  expect_equal(layout_of("a,b,c\nAl,5'11\",6'2\"\nBo,5,6\n"), list(quote = ""))
  expect_equal(layout_of('a,b\n1,2" x 4"\n'), list(quote = ""))
  expect_equal(layout_of("year temp rain\n2001 12.1  300\n2002  9.8 1200\n", sep = " "), list(sep = ""))
  expect_equal(layout_of(paste0(paste(utils::capture.output(cars), collapse = "\n"), "\n"), sep = " "), list(sep = ""))
  expect_equal(layout_of('a,b\n1,The "Big" One\n2,"The" x\n'), list(quote = ""))
  expect_equal(
    layout_of("\na,b b\n1,10,\n2,20\n"),
    list(header = FALSE, skip = 2L, col_names = list("a", "b.b", "surplus1"), col_classes = list(surplus1 = "NULL"))
  )
  wide <- paste0(strrep("1,2\n", 9), "1,2,3\n")
  expect_equal(layout_of(wide, header = FALSE), list(col_names = list("V1", "V2", "V3")))
  as_text <- function(...) list(col_classes = stats::setNames(rep(list("character"), ...length()), c(...)))
  expect_equal(layout_of('a,b b,c\n1,"12345678901234567",\n"x\ny",2,-9999999999999999999\n'), as_text("b.b", "c"))
  expect_equal(layout_of("b,c\nr1,1,12345678901234567\n"), as_text("c"))
  expect_equal(layout_of("b,c\n1.23E+18,1e-5\n12345678901234567,1.2e+30\n"), as_text("b"))
  late <- paste0(strrep("12345678901234567,1\n", 1500), "12345678901234567,12345678901234567\n")
  expect_equal(layout_of(late, header = FALSE), as_text("V1", "V2"))

  refused <- c(
    "a,b\n\n\"Lee, Al\",5'11\"\nBo,6\nCy,6'2\"\n" = "^Line 3 has a quotation mark",
    "a,b\n\"x\ny\",1\n\"Lee,5\nBo,6\n" = "^Line 4 has a quotation mark",
    "a,b\nLee, Al,5\n" = "^Line 2 has 3 cells, but the header in line 1 has 2",
    "a,b,c\n1,2,3\n1,2,3\n1,2,3\n1,2,3\n1,2,3\n1,Lee, Al,3\n" = "^Line 7 has 4 cells",
    "a note\na,b,c\n1,2,3\n" = "^Line 2 has 3 cells",
    "a note\na,b\n1,2\n" = "^Line 2 has 2 cells, .* Choose another delimiter, or skip the lines above",
    "town;size\nBern;3,5\nChur;4,2\n" = "^Line 2 has 2 cells, .* Choose another delimiter"
  )
  for (content in names(refused)) expect_match(layout_of(content), refused[[content]])
  expect_match(layout_of("\"Lee, Al\",5'11\",6'2\"\n", header = FALSE), "^Line 1 has a quotation mark")
  western <- function(text) iconv(text, "UTF-8", "latin1", toRaw = TRUE)[[1L]]
  expect_match(layout_of(western("Höhe,n\n1,2\n")), "^Line 1 is not written in UTF-8. Load the file with another")
  expect_equal(types_of(preview("table", "csv", encoding = "latin1")), c("Höhe" = "integer", n = "integer"))
  expect_match(layout_of(iconv("\ufeffn\n1\n", "UTF-8", "UTF-16LE", toRaw = TRUE)[[1L]]), "such as UTF-16.$")
  expect_length(layout_of(western("Höhe\nn\n1\n"), skip = 1), 0L)
  expect_match(layout_of(western("town\nÉlan\n"))$encoding_advice, "^Line 2 is not written in UTF-8")
  expect_match(preview("table", "csv")$error, "\nLine 2 is not written in UTF-8")
  layout_of("a,b\n1,\"x\n")
  expect_match(preview("table", "csv")$error, "^Line 2 has a quotation mark")
})

expect_workbook <- function(name, format) {
  first <- preview(name, format, sheet = "")
  expect_equal(types_of(first), table_types)
  expect_equal(first$result$sheet_names, list("places", "cars"))
  expect_equal(types_of(preview(name, format, sheet = "cars")), c(speed = "numeric", dist = "numeric"))
}

test_that("an Excel workbook gives real types and its sheets", {
  skip_if_not_installed("writexl")
  writexl::write_xlsx(list(places = table, cars = cars), in_folder("a.xlsx"))
  expect_workbook("a.xlsx", "excel")
})

test_that("an ODS workbook gives real types and its sheets", {
  skip_if_not_installed("readODS")
  readODS::write_ods(list(places = table, cars = cars), in_folder("a.ods"))
  expect_workbook("a.ods", "ods")
})

test_that("statistics and spatial files give their columns", {
  writers <- list(sas = haven::write_sas, spss = haven::write_sav, stata = haven::write_dta)
  files <- c(sas = "a.sas7bdat", spss = "a.sav", stata = "a.dta")
  for (format in names(files)) {
    suppressWarnings(writers[[format]](table, in_folder(files[[format]])))
    expect_equal(types_of(preview(files[[format]], format)), table_types, info = format)
  }

  layer <- sf::st_sf(Name = "a", geometry = sf::st_as_sfc("POINT (1 2)", crs = 4326))
  files <- c(geojson = "a.geojson", shapefile = "a.shp", kml = "a.kml", spatial = "a.gpkg")
  for (format in names(files)) {
    sf::st_write(layer, in_folder(files[[format]]), quiet = TRUE)
    reply <- preview(files[[format]], format)
    expect_true(reply$result$is_spatial)
    expect_equal(unname(types_of(reply)[c(1L, length(reply$result$columns))]), c("character", "sf"), info = format)
  }
})

test_that("a Kaggle archive is downloaded once, and a failed download is not kept", {
  # A workbook is a ZIP archive that needs no zip program.
  file.copy(readxl::readxl_example("datasets.xlsx"), in_folder("data.zip"))
  entries <- utils::unzip(in_folder("data.zip"), list = TRUE)
  entries <- entries[entries$Length > 0, ]
  wait_until(function() file.exists(in_folder("requests.txt")), "the Kaggle stand-in")
  files <- function(ref, key = "secret") server$post("/kaggle/files", ref = ref, username = "ada", apiKey = key)

  expect_failure_reply(files("ada/my-data", ""), 500L, "^ref, username and apiKey are required$")
  expect_failure_reply(files("ada/my-data", "wrong"), 200L, "401")
  expect_failure_reply(files("ada/page"), 200L, "cannot be opened")
  expect_length(server$value("list.files(tempdir(), 'kaggle', all.files = TRUE)"), 0L)

  for (i in 1:2) reply <- files("ada/my-data")
  expect_equal(field(reply$files, "name"), entries$Name)
  expect_equal(field(reply$files, "totalBytes"), entries$Length)
  expect_equal(basename(reply$zipPath), ".kaggle_ada_my_data.zip")
  expect_length(readLines(in_folder("requests.txt")), 3L)
})
