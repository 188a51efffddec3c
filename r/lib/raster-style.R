# From a layer's symbology to numbers, and from cell values to colours.

.TERVIK_DEFAULT_COLORMAP <- list(
  list(position = 0, color = "#440154"),
  list(position = 0.25, color = "#3b528b"),
  list(position = 0.5, color = "#21918c"),
  list(position = 0.75, color = "#5ec962"),
  list(position = 1, color = "#fde725")
)
.TERVIK_DEFAULT_CATEGORY_COLOR <- "#8b949e"
.TERVIK_TILE_SIZE <- 256L

.tervik_clamp <- function(x, low, high) {
  pmin(pmax(x, low), high)
}

# 256 rows of red, green, blue and alpha in 0..1.
.tervik_raster_build_lut <- function(stops) {
  if (length(stops) == 0L) stops <- .TERVIK_DEFAULT_COLORMAP
  positions <- vapply(stops, function(stop) as.numeric(stop[["position"]]), 0)
  colors <- t(grDevices::col2rgb(vapply(stops[order(positions)], `[[`, "", "color"), alpha = TRUE)) / 255
  if (length(unique(positions)) == 1L) return(colors[rep(1L, 256L), ])
  # Two stops at one position are a hard edge, not their mean.
  ramp <- function(channel) stats::approx(sort(positions), channel, 0:255 / 255, rule = 2L, ties = "ordered")$y
  apply(colors, 2L, ramp)
}

.tervik_raster_percent_from_sample <- function(values, percents) {
  values <- .tervik_finite(values)
  stats::quantile(if (length(values) > 0L) values else 0:1, .tervik_clamp(percents / 100, 0, 1), names = FALSE)
}

.tervik_raster_resolve_stretch <- function(stretch, bands, stats, sample) {
  type <- stretch[["type"]] %||% "percent"
  percents <- c(stretch[["pLow"]] %||% 2, stretch[["pHigh"]] %||% 98)
  is_usual <- all(percents == c(2, 98))
  limits <- vapply(seq_along(bands), function(k) {
    band <- stats[[bands[k]]]
    custom <- function(values) if (length(values) > 0L) values[[min(k, length(values))]]
    as.numeric(switch(type,
      minmax = c(band$min, band$max),
      stddev = .tervik_clamp(band$mean + c(-1, 1) * (stretch[["nStd"]] %||% 2) * band$sd, band$min, band$max),
      custom = c(custom(stretch[["min"]]) %||% band$min, custom(stretch[["max"]]) %||% band$max),
      if (is_usual) c(band$q02, band$q98) else .tervik_raster_percent_from_sample(sample[, bands[k]], percents)
    ))
  }, c(0, 0))
  lo <- limits[1L, ]
  list(lo = lo, hi = ifelse(limits[2L, ] > lo, limits[2L, ], lo + 1e-9), type = type)
}

.tervik_raster_resolve_categories <- function(categories, band) {
  if (length(categories) == 0L) categories <- band$levels
  if (length(categories) == 0L) categories <- list(list(value = 0))
  colors <- vapply(categories, function(category) category[["color"]] %||% .TERVIK_DEFAULT_CATEGORY_COLOR, "")
  list(
    categories = categories,
    cat_values = vapply(categories, function(category) as.numeric(category[["value"]] %||% NA), 0),
    cat_lut = t(grDevices::col2rgb(colors)) / 255
  )
}

# The fields of a layer entry that a restyle replaces.
.tervik_raster_resolve_style <- function(symbology, stats, sample) {
  mode <- symbology[["mode"]] %||% "singleband"
  bands <- .tervik_clamp(as.integer(unlist(symbology[["bands"]]) %||% 1L), 1L, length(stats))
  if (mode == "rgb" && length(bands) < 3L) bands <- rep_len(bands, 3L)
  style <- list(
    symbology = list(
      mode = mode,
      bands = bands,
      nodataTransparent = !isFALSE(symbology[["nodataTransparent"]]),
      # Between two classes lies no class, or a third one.
      resampling = if (mode != "categorical" && identical(symbology[["resampling"]], "bilinear")) "bilinear" else "nearest"
    ),
    stretch = .tervik_raster_resolve_stretch(symbology[["stretch"]], bands, stats, sample),
    lut = .tervik_raster_build_lut(symbology[["colormap"]])
  )
  if (mode != "categorical") return(style)
  c(style, .tervik_raster_resolve_categories(symbology[["categories"]], stats[[bands[1L]]]))
}

# The nearest of 0..255 for values on that scale; 0 for a missing one.
.tervik_byte_levels <- function(x) {
  # Past 2^52 a double has no fraction: this rounds as round() does, in a third of the time.
  as.integer(pmin.int(pmax.int(x, 0, na.rm = TRUE), 255) + 2^52 - 2^52)
}

# The opaque RGBA bytes of those rows of a table of colours in 0..1. Looked up as one integer each, which is quicker.
.tervik_color_bytes <- function(colors, rows) {
  bytes <- as.raw(round(255 * t(cbind(colors[, 1:3, drop = FALSE], 1))))
  writeBin(readBin(bytes, "integer", nrow(colors))[rows], raw())
}

# `values`: a tile's cells row by row, one column per band, the last one alpha. Gives the bytes that png takes as they
# are: RGBA x width x height.
.tervik_raster_colorize <- function(values, entry) {
  style <- entry$symbology
  channels <- if (style$mode == "rgb") 1:3 else 1L
  bands <- lapply(channels, function(k) values[, min(style$bands[k], ncol(values) - 1L)])
  stretched <- function(k) {
    .tervik_byte_levels((bands[[k]] - entry$stretch$lo[k]) / (entry$stretch$hi[k] - entry$stretch$lo[k]) * 255)
  }
  clear <- if (style$nodataTransparent) unlist(lapply(Filter(anyNA, bands), function(band) which(is.na(band))))
  if (style$mode == "rgb") {
    image <- as.raw(rbind(stretched(1L), stretched(2L), stretched(3L), 255L))
  } else if (style$mode == "categorical") {
    category <- match(bands[[1L]], entry$cat_values, nomatch = 0L, incomparables = c(NA, NaN))
    clear <- which(category == 0L)
    image <- .tervik_color_bytes(entry$cat_lut, pmax.int(category, 1L))
  } else {
    image <- .tervik_color_bytes(entry$lut, stretched(1L) + 1L)
  }
  # Most cells are opaque. Sixteen-bit rasters have an alpha of 65535.
  alpha <- values[, ncol(values)]
  faint <- c(which(alpha < 255), if (anyNA(alpha)) which(is.na(alpha)))
  image[4L * faint] <- as.raw(.tervik_byte_levels(alpha[faint]))
  image[4L * clear] <- as.raw(0L)
  dim(image) <- c(4L, .TERVIK_TILE_SIZE, .TERVIK_TILE_SIZE)
  image
}
