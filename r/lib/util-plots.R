# The graphics device behind the plots pane. It stays open between evaluations, so that lines() adds
# to an earlier plot(); pictures are taken by replaying its display list into another file.

.PLOT_SIZE <- list(width = 800L, height = 600L, dpi = 96L)

.PLOT_DEVICES <- list(
  png = function(file, width, height, dpi) grDevices::png(file, width, height, units = "px", res = dpi),
  jpg = function(file, width, height, dpi) grDevices::jpeg(file, width, height, units = "px", res = dpi, quality = 95),
  pdf = function(file, width, height, dpi) {
    # pdf() itself writes Latin-1 text only.
    device <- if (capabilities("cairo")) grDevices::cairo_pdf else grDevices::pdf
    device(file, width = width / dpi, height = height / dpi)
  }
)

# The last bytes of a whole picture. The devices don't notice a disk that fills up.
.PLOT_ENDINGS <- list(
  png = as.raw(c(0x49, 0x45, 0x4e, 0x44, 0xae, 0x42, 0x60, 0x82)),
  jpg = as.raw(c(0xff, 0xd9)),
  pdf = charToRaw("%%EOF\n")
)

# R crashes when the disk fills up under jpeg(), so there must be room first: noise takes a byte per pixel.
.prove_room <- function(file, bytes) {
  on.exit(unlink(file))
  tryCatch(writeBin(raw(bytes), file), warning = function(w) .stop_for_full_disk(file))
}

# Entries of a display list that set something up and leave the page as it looks.
.SETUP_OPERATIONS <- c(
  "C_par", "C_layout", "C_clip", "C_strWidth", "C_strHeight", "C_plot_new", "C_plot_window", "palette", "palette2",
  "gridDirty", "setGPar", "setGridState", "setCurrentGrob", "setviewport", "unsetviewport", "upviewport",
  "downviewport", "downvppath", "requireNamespace", "invisible"
)

.open_capture_device <- function(...) {
  file <- tempfile(tmpdir = tempdir(check = TRUE), fileext = ".png")
  do.call(.PLOT_DEVICES$png, c(file, .PLOT_SIZE))
  grDevices::dev.control("enable")
  number <- as.integer(grDevices::dev.cur())
  device <- list2env(list(number = number, file = file, sent = list(), has_unsent_page = TRUE))
  .tervik_env$capture_devices <- c(.tervik_env$capture_devices, device)
  .tervik_env$last_capture_file <- file
  invisible(device)
}

# The number alone doesn't tell: after dev.off() it goes to the next device that the user opens.
.is_device_open <- function(device) {
  device$number %in% grDevices::dev.list() &&
    identical(attr(.Devices[[device$number]], "filepath") %||% device$file, device$file)
}

.current_capture_device <- function() {
  is_current <- function(device) device$number == grDevices::dev.cur() && .is_device_open(device)
  Find(is_current, .tervik_env$capture_devices, right = TRUE)
}

.restore_device <- function(number) if (number %in% grDevices::dev.list()) grDevices::dev.set(number)

.record_plot <- function(device) {
  previous <- grDevices::dev.cur()
  on.exit(.restore_device(previous))
  grDevices::dev.set(device$number)
  grDevices::recordPlot()
}

.drawing_operations <- function(recording) {
  operations <- as.list(recording[[1L]])
  names <- vapply(operations, function(operation) {
    what <- operation[[2L]][[1L]]
    as.character(if (is.call(what)) what[[1L]] else if (is.list(what)) what$name)[1L]
  }, "")
  operations[!names %in% .SETUP_OPERATIONS]
}

# The bytes of the file that `draw()` gives on a device of its own.
.render_plot <- function(draw, format = "png", size = .PLOT_SIZE) {
  file <- tempfile(tmpdir = tempdir(check = TRUE), fileext = paste0(".", format))
  previous <- grDevices::dev.cur()
  on.exit({
    unlink(file)
    .restore_device(previous)
  })
  if (format == "jpg") .prove_room(file, 2 * size$width * size$height)
  do.call(.PLOT_DEVICES[[format]], c(file, size))
  own <- grDevices::dev.cur()
  tryCatch(draw(), finally = grDevices::dev.off(own))
  if (!file.exists(file)) stop("Nothing was drawn")
  bytes <- .read_bytes(file)
  ending <- .PLOT_ENDINGS[[format]]
  if (!identical(utils::tail(bytes, length(ending)), ending)) .stop_for_full_disk(file)
  bytes
}

.base64 <- function(bytes) gsub("\n", "", jsonlite::base64_enc(bytes), fixed = TRUE)

.png_address <- function(bytes) paste0("data:image/png;base64,", .base64(bytes))

.broadcast_plot <- function(bytes) {
  .console()$flush()
  broadcast_system(list(type = "plot", data = .png_address(bytes)))
}

.send_page_if_changed <- function(device) {
  recording <- .record_plot(device)
  drawn <- .drawing_operations(recording)
  device$has_unsent_page <- FALSE
  if (length(drawn) == 0L || identical(drawn, device$sent)) return(invisible())
  device$sent <- drawn
  # Replaying repeats the warnings that drawing gave already.
  tryCatch(
    {
      .broadcast_plot(.render_plot(function() suppressWarnings(grDevices::replayPlot(recording))))
      .tervik_env$last_plot <- recording
    },
    error = function(e) .warn_in_console("the plot could not be shown: ", conditionMessage(e), "\n")
  )
}

.is_recording <- function() {
  probe <- call("invisible", Sys.time())
  do.call(grDevices::recordGraphics, list(probe, list(), baseenv()))
  operations <- as.list(grDevices::recordPlot()[[1L]])
  identical(operations[[length(operations)]][[2L]][[1L]], probe)
}

# After an error inside a drawing call, such as an unknown colour, a device records nothing more
# until R returns to its prompt, which here it never does. A new device takes over the picture.
.revive_capture_device <- function() {
  stuck <- .current_capture_device()
  if (is.null(stuck) || .or_else(.is_recording(), FALSE)) return(invisible())
  recording <- grDevices::recordPlot()
  reopen <- function(device) {
    device$has_unsent_page <- FALSE
    grDevices::dev.off()
    .open_capture_device()
  }
  fresh <- reopen(stuck)
  fresh$sent <- .drawing_operations(recording)
  tryCatch(suppressWarnings(grDevices::replayPlot(recording)), error = function(e) reopen(fresh))
}

# A device closed in mid-expression can't be recorded any more, but it has written its file.
.send_last_page <- function(device) {
  if (!device$has_unsent_page || !isTRUE(file.size(device$file) > 0)) return(invisible())
  .tervik_env$last_plot <- NULL
  .broadcast_plot(.read_bytes(device$file))
}

.send_changed_plots <- function() {
  devices <- .tervik_env$capture_devices
  open <- vapply(devices, .is_device_open, NA)
  .tervik_env$capture_devices <- devices[open]
  for (device in devices[!open]) .send_last_page(device)
  for (device in devices[open]) .send_page_if_changed(device)
}

.before_new_page <- function() {
  device <- .current_capture_device()
  if (is.null(device)) return(invisible())
  .send_page_if_changed(device)
  .revive_capture_device()
  device <- .current_capture_device()
  device$sent <- list()
  device$has_unsent_page <- TRUE
}

# With par(mfrow), most new plots are a further panel of the same page.
.before_base_plot <- function() {
  if (!is.null(.current_capture_device()) && graphics::par("page")) .before_new_page()
}
