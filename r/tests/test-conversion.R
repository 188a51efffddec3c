server <- local_server()

test_that("a text is a time of the clocks here, on its own and in groups", {
  server$run("Sys.setenv(TZ = 'Europe/Berlin')")
  expect_equal(server$value("as.numeric(tervik_convert(c('2021-01-01 10:00', '2021-06-01T10:00'), 'POSIXct'))"), c(1609491600, 1622534400))
  expect_match(server$value("c(try(tervik_convert(c('2021-06-01 10:00', '2021-03-28 02:30'), 'POSIXct'), silent = TRUE))"), '"2021-03-28 02:30".*skipped')

  server$run("Sys.setenv(TZ = 'America/Sao_Paulo')")
  expect_equal(server$value("format(tervik_convert(as.Date(c('2017-10-15', '2017-10-16')), 'POSIXct'), '%d %H')"), c("15 01", "16 00"))
})

test_that("a long integer is true or false like any number", {
  expect_equal(server$value("tervik_convert(bit64::as.integer64(c(1, 0, NA)), 'logical')"), c(TRUE, FALSE, NA))
})

test_that("a column of whole numbers tells how many values lost decimals", {
  said <- function(x) server$value(sprintf("tryCatch(tervik_convert(%s, 'integer'), message = conditionMessage)", x))
  expect_equal(said("c(1, 1.5, -0.5, NA)"), "2 values lost decimals.\n")
  expect_equal(said("factor(c('2.5', '2.5', 'NA', '3.0'))"), "2 values lost decimals.\n")
  expect_equal(said("c('1e3', '-7', '')"), c(1000, -7, NA))
})
