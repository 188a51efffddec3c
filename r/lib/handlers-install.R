# Installing, updating and removing packages in a child R, so that the session stays free. The
# child's output file is the only way back; it is polled between requests.

.INSTALL_POLL_SECONDS <- 0.2

# install.packages() reports a failure as a warning and goes on with the other packages.
.INSTALL_FAILURE_WARNINGS <- c(
  "non-zero exit status", "not available", "download of package", "installation of .* failed",
  "cannot remove", "unable to move"
)

# remove.packages() says nothing when it may not delete the folder.
.CHECKED_REMOVAL <- c(
  "remove.packages <- function(pkgs, lib = .libPaths()[1L]) {",
  "  utils::remove.packages(pkgs, lib)",
  "  left <- Filter(dir.exists, file.path(lib, pkgs))",
  '  if (length(left) > 0L) stop("cannot remove ", toString(left), ": not writable, or in use")',
  "}"
)

.install_script <- function(code) {
  failure_pattern <- .string_literals(paste(.INSTALL_FAILURE_WARNINGS, collapse = "|"))
  c(
    sprintf(".libPaths(c(%s))", paste(.string_literals(.libPaths()), collapse = ", ")),
    # The warnings are recognised by their English words.
    'Sys.setenv(LANGUAGE = "en")',
    "options(warn = 1)",
    .CHECKED_REMOVAL,
    ".failures <- character()",
    "tryCatch({",
    "  withCallingHandlers({",
    gsub("\r\n?", "\n", code),
    "  }, warning = function(w) {",
    sprintf("    if (!grepl(%s, conditionMessage(w))) return()", failure_pattern),
    "    .failures <<- c(.failures, conditionMessage(w))",
    '    invokeRestart("muffleWarning")',
    "  })",
    '  if (length(.failures) > 0) stop(paste(.failures, collapse = "; "))',
    '  cat("\\nTERVIK_INSTALL_SUCCESS\\n")',
    '}, error = function(e) cat("\\nTERVIK_INSTALL_ERROR:", gsub("\\\\s+", " ", conditionMessage(e)), "\\n", sep = ""))'
  )
}

# The shell writes the last line, not R: so the job also ends when R is killed or can't parse the code.
.start_install_child <- function(script, outfile) {
  run <- paste(shQuote(file.path(R.home("bin"), "Rscript")), "--no-save --no-restore", shQuote(script))
  if (.Platform$OS.type == "windows") {
    shell(sprintf("(%s & echo.& echo TERVIK_INSTALL_COMPLETE) >> %s 2>&1", run, shQuote(outfile)), wait = FALSE)
  } else {
    command <- sprintf("(%s; echo; echo TERVIK_INSTALL_COMPLETE) < /dev/null >> %s 2>&1", run, shQuote(outfile))
    system(command, wait = FALSE)
  }
}

handle_packages_install <- function(body) {
  code <- .required(body, "code")
  job <- list2env(list(
    script = tempfile(tmpdir = tempdir(check = TRUE), fileext = ".R"), outfile = tempfile(fileext = ".txt"),
    last_pos = 0, success = NA, unfinished = raw()
  ))
  writeLines(enc2utf8(.install_script(code)), job$script, useBytes = TRUE)
  .start_install_child(job$script, job$outfile)

  .tervik_env$job_seq <- .tervik_env$job_seq + 1L
  id <- sprintf("job_%d", .tervik_env$job_seq)
  .tervik_env$install_jobs[[id]] <- job
  .schedule_install_poll(id)
  .success_response(status = "running")
}

.schedule_install_poll <- function(id) later::later(function() poll_install_job(id), .INSTALL_POLL_SECONDS)

# The lines that were finished since the last poll. Bytes wait, since a read may end inside a character.
.read_job_lines <- function(job) {
  size <- file.size(job$outfile)
  if (!isTRUE(size > job$last_pos)) return(character())
  con <- file(job$outfile, "rb")
  on.exit(close(con))
  seek(con, job$last_pos)
  bytes <- c(job$unfinished, readBin(con, "raw", size - job$last_pos))
  job$last_pos <- size

  is_finished <- seq_along(bytes) <= max(0L, which(bytes == as.raw(10L)))
  job$unfinished <- bytes[!is_finished]
  trimws(strsplit(.bytes_as_text(bytes[is_finished]), "\n", fixed = TRUE)[[1L]])
}

# Not interruptible: a poll that broke off would never schedule the next.
poll_install_job <- function(job_id) {
  job <- .tervik_env$install_jobs[[job_id]]
  if (is.null(job)) return(invisible())
  suspendInterrupts({
    for (line in .or_else(.read_job_lines(job), character())) {
      if (line == "TERVIK_INSTALL_COMPLETE") return(.finish_install_job(job_id, job))
      if (line == "TERVIK_INSTALL_SUCCESS") {
        job$success <- TRUE
      } else if (startsWith(line, "TERVIK_INSTALL_ERROR:")) {
        job$success <- FALSE
        broadcast_console(sub("^TERVIK_INSTALL_ERROR:", "Error: ", line), "stderr")
      } else if (nzchar(line)) {
        broadcast_console(line)
      }
    }
    .schedule_install_poll(job_id)
  })
}

.finish_install_job <- function(id, job) {
  if (is.na(job$success)) broadcast_console("Error: the installing R process ended before it was done", "stderr")
  # Also after a failure: the job's other packages may have been installed.
  .tervik_env$packages_cache <- NULL
  .or_else(broadcast_packages_if_changed())
  broadcast_system(list(type = "install_complete", success = isTRUE(job$success)))
  unlink(c(job$outfile, job$script))
  .tervik_env$install_jobs[[id]] <- NULL
}
