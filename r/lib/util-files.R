# Reading and writing whole files.

.read_bytes <- function(path) readBin(path, "raw", file.size(path))

.read_text <- function(path) paste(.valid_utf8(readLines(path, warn = FALSE, encoding = "UTF-8")), collapse = "\n")

# Lets `write(path)` fill a temporary file and renames that, so that a write that breaks off leaves
# the old file whole. A link is followed and the old mode kept.
.replace_file <- function(path, write) {
  path <- normalizePath(path, mustWork = FALSE)
  if (dir.exists(path)) stop("'", path, "' is a folder", call. = FALSE)
  existed <- file.exists(path)
  if (existed && file.access(path, 2L) != 0L) stop("No permission to write '", path, "'", call. = FALSE)

  # A project's objects are written beside R's own temporary folder, which is deleted even when R is killed meanwhile.
  folder <- if (dirname(path) == dirname(tempdir())) tempdir() else dirname(path)
  temporary <- tempfile(".tervik-", folder)
  on.exit(unlink(temporary, expand = FALSE))
  # The folder may take no new file and still let the old one be written.
  if (!file.create(temporary, showWarnings = FALSE)) return(.warning_as_error(write(path)))
  if (existed) Sys.chmod(temporary, file.mode(path), use_umask = FALSE)
  .warning_as_error({
    write(temporary)
    file.rename(temporary, path)
  })
}

# Lets `write(stream)` fill a gzip file. R doesn't notice a disk that fills up while it closes that file, but a whole
# stream ends in the length of its content.
.write_gzip <- function(path, write) {
  stream <- gzfile(path, "wb")
  written <- tryCatch(finally = close(stream), {
    write(stream)
    seek(stream)
  })
  back <- file(path, "rb", raw = TRUE)
  on.exit(close(back))
  seek(back, max(0, file.size(path) - 4))
  ending <- as.integer(readBin(back, "raw", 4L))
  if (length(ending) < 4L || sum(ending * 256^(0:3)) != written %% 2^32) .stop_for_full_disk(path)
}

.stop_for_full_disk <- function(path) {
  stop("Could not write to ", dirname(path), ": the disk may be full", call. = FALSE)
}

# R says why a file can't be opened, closed or renamed in a warning; the error, if any, doesn't. Its call would name the
# temporary file.
.warning_as_error <- function(expr) {
  fail <- function(condition) stop(conditionMessage(condition), call. = FALSE)
  withCallingHandlers(expr, warning = fail, error = fail)
}
