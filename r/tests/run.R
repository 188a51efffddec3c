# Runs the server's tests: `Rscript r/tests/run.R [filter]`. The filter is a regular expression over
# the names of the test files.

script <- sub("^--file=", "", grep("^--file=", commandArgs(), value = TRUE)[[1L]])
folder <- dirname(normalizePath(gsub("~+~", " ", script, fixed = TRUE)))
filter <- commandArgs(trailingOnly = TRUE)

Sys.setenv(TESTTHAT_EDITION = "3")
results <- as.data.frame(testthat::test_dir(
  folder,
  filter = if (length(filter) > 0L) filter[[1L]],
  reporter = testthat::SummaryReporter$new(show_praise = FALSE, max_reports = 50L),
  stop_on_failure = FALSE
))

failed <- results$failed > 0L | results$error
skipped <- results$skipped & !failed
cat(sprintf("%d passed, %d failed, %d skipped\n", sum(!failed & !skipped), sum(failed), sum(skipped)))
quit(save = "no", status = as.integer(any(failed)))
