server <- local_server()

test_that("a search lists loaded names first and no hit twice", {
  hits <- server$post("/help/search", query = "median")$result$results
  keys <- vapply(hits, function(hit) paste(hit$name, hit$package), "")
  expect_equal(
    hits[keys == "median stats"], list(list(name = "median", package = "stats", type = "function", source = "loaded"))
  )
  expect_equal(unique(field(hits, "source")), c("loaded", "index"))
  expect_named(hits[[length(hits)]], c("name", "package", "title", "type", "source"))
  expect_lte(length(hits), 20L)

  expect_equal(server$post("/help/search", query = "  ")[-1L], list(results = list()))
  expect_equal(server$post("/help/search", query = "median", limit = 0)$result, list(results = list()))
  expect_true(server$post("/help/search", query = "(")$success)
})

test_that("the exact name leads, however many others contain it", {
  for (name in c("lm", "sum", "plot", "c", "data.frame")) {
    expect_equal(server$post("/help/search", query = name)$result$results[[1L]]$name, name)
  }
})

test_that("a help page comes with its text, its examples and its package", {
  page <- server$post("/help/doc", topic = "median", package = "")$result
  expect_match(page$html, "^<html><head><style>body .*Compute the sample median.*</body></html>$")
  expect_false(grepl("R.css", page$html, fixed = TRUE))
  expect_match(page$examples, "median(1:4)", fixed = TRUE)
  expect_equal(page$package, "stats")
  expect_equal(server$post("/help/doc", topic = "sum")$result$package, "")
  expect_equal(
    server$post("/help/doc", topic = "Reserved", package = "base")$result[3:4], list(package = "base", examples = "")
  )

  # Among the search's hits, though help() doesn't know it.
  expect_match(server$post("/help/doc", topic = "Grid Viewports", package = "grid")$result$html, "pushViewport")

  expect_failure_reply(server$post("/help/doc"), 400L, "^topic required$")
  expect_failure_reply(
    server$post("/help/doc", topic = "median", package = "absent"), 404L, "^No documentation found for 'median'$"
  )
  expect_match(server$run("?median"), "Compute the sample median")
})

test_that("a package shows its exports and vignettes", {
  overview <- server$post("/help/package", package = "httr2")$result
  expect_equal(overview$version, format(packageVersion("httr2")))
  expect_true("request" %in% overview$functions)
  expect_failure_reply(server$post("/help/package", package = "absent"), 404L, "^Package 'absent' not installed$")

  expect_equal(server$post("/help/vignettes", package = "tools")[-1L], list(vignettes = list()))
  expect_true("httr2" %in% field(server$post("/help/vignettes", package = "httr2")$result$vignettes, "name"))
  expect_match(server$post("/help/vignette", package = "httr2", name = "httr2")$result$html, "</html>$")
  expect_failure_reply(
    server$post("/help/vignette", package = "httr2", name = "../html/00Index"), 404L, "not available"
  )
})

test_that("R's own help server answers while nothing runs", {
  address <- sprintf("http://127.0.0.1:%d/library/stats/html/lm.html", server$value("tools::startDynamicHelp(NA)"))
  page <- curl::curl_fetch_memory(address, curl::new_handle(noproxy = "*", timeout = 60L))
  expect_match(rawToChar(page$content), "Fitting Linear Models")
})
