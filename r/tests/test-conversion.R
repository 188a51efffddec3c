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

test_that("what says that there is no value becomes NA, and what can't be read is refused unless it may", {
  server$run("none <- c('', ' ', '-', '.', 'NA', 'n/a', '#N/A', 'null', 'Unknown')")
  for (type in c("numeric", "integer", "logical", "Date", "POSIXct")) {
    expect_true(server$value(sprintf("all(is.na(tervik_convert(none, '%s')))", type)), info = type)
  }
  expect_true(server$value("identical(as.character(tervik_convert(none, 'factor')), none)"))
  expect_match(server$value("c(try(tervik_convert(c('1', '1,200', 'none'), 'numeric'), silent = TRUE))"), '"1,200" is not a number.*keep the column.s type and use a formula')
  expect_match(
    server$value("tryCatch(tervik_convert(c('2021-12-25', '25/12/2021'), 'Date', unreadable = NA), warning = conditionMessage)"),
    '^1 value became NA: "25/12/2021" is not a date'
  )
})

test_that("the formula that a refusal names reads the column as it is written", {
  read <- function(texts, type) {
    server$run(paste("x <-", deparse(texts)))
    refusal <- server$value(sprintf("c(try(tervik_convert(x, '%s'), silent = TRUE))", type))
    server$value(paste("as.character(", sub(".*a formula like (.*), which blanks.*", "\\1", refusal), ")"))
  }
  for (day in c("28.04.2024", "28-4-2024", "04-28-2024", "28.4.2024 14:30")) expect_equal(read(day, "Date"), "2024-04-28")
  expect_equal(read(c("soon", "2024-04-28", "2024-04-29"), "Date"), c(NA, "2024-04-28", "2024-04-29"))
  # The one year of two digits rules out the right format, but not that of the month first.
  expect_error(read(c("05.03.2021", "07.04.2021", "23.08.70"), "Date"))
  expect_equal(read("28.04.2024 14:30:15", "POSIXct"), "2024-04-28 14:30:15")
  expect_equal(read(c("165,5", "3"), "numeric"), c("165.5", "3"))
  expect_equal(read("1,234.5", "numeric"), "1234.5")
})

test_that("a column of whole numbers tells how many values lost decimals", {
  said <- function(x) server$value(sprintf("tryCatch(tervik_convert(%s, 'integer'), message = conditionMessage)", x))
  expect_equal(said("c(1, 1.5, -0.5, NA)"), "2 values lost decimals.\n")
  expect_equal(said("factor(c('2.5', '2.5', 'n/a', '3.0'))"), "2 values lost decimals.\n")
  expect_equal(said("c('1e3', '-7', '')"), c(1000, -7, NA))
})
