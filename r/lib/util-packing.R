# Objects of terra and geos are pointers into memory: save() reports success and they load dead.
# For a saved file they are replaced by forms that hold the data, marked with the attribute
# "tervik_packed", and turned back on loading.

.PACKED_FORMS <- list(
  SpatRaster = list(pack = function(x) .pack_raster(x), unpack = function(x) .unpack_raster(x)),
  SpatVector = list(pack = function(x) terra::wrap(x), unpack = function(x) terra::unwrap(x)),
  SpatExtent = list(pack = function(x) x[1:4], unpack = function(x) terra::ext(as.vector(x))),
  "magick-image" = list(
    pack = function(x) magick::image_write(x, format = "miff"),
    unpack = function(x) magick::image_read(as.vector(x))
  ),
  geos_geometry = list(
    pack = function(x) structure(geos::geos_write_wkb(x), names = names(x), crs = attr(x, "crs")),
    unpack = function(x) structure(geos::geos_read_wkb(x, crs = attr(x, "crs")), names = names(x))
  )
)

# terra::wrap writes band names into R code unescaped and forgets colour tables and which bands are a picture's red,
# green and blue, so these travel beside it.
.pack_raster <- function(x) {
  plain <- terra::deepcopy(x)
  terra::set.names(plain, paste0("band", seq_len(terra::nlyr(x))))
  packed <- suppressWarnings(terra::wrap(plain))
  # Values that don't fit in memory stay in their files, and temporary files end with this R.
  files <- unlist(c(packed@attributes$sources$source, packed@attributes$filename))
  if (any(startsWith(normalizePath(as.character(files), "/", FALSE), normalizePath(tempdir(), "/")))) {
    stop("it is too large for memory and lies in a temporary file; keep it with terra::writeRaster()")
  }
  structure(
    packed,
    band_names = names(x), colour_tables = terra::coltab(x), channels = .raster_rgb(x), has_values = terra::hasValues(x)
  )
}

.unpack_raster <- function(packed) {
  x <- .reader_reopen(terra::unwrap(packed), unique(unlist(packed@attributes$sources$source)))
  if (!attr(packed, "has_values")) x <- terra::rast(x)
  x <- .with_rgb(.with_colour_tables(x, attr(packed, "colour_tables")), attr(packed, "channels"))
  terra::set.names(x, attr(packed, "band_names"))
  x
}

# `tables` as terra::coltab gives them.
.with_colour_tables <- function(x, tables) {
  for (band in which(lengths(tables) > 0L)) {
    # Some versions of terra call the first column "values" and take only "value" back.
    names(tables[[band]])[[1L]] <- "value"
    terra::coltab(x, layer = band) <- tables[[band]]
  }
  x
}

.raster_rgb <- function(x) if (terra::has.RGB(x)) terra::RGB(x)

.with_rgb <- function(x, channels) if (is.null(channels)) x else terra::`RGB<-`(x, value = channels)

.is_packed <- function(x) !is.null(attr(x, "tervik_packed", exact = TRUE))

# inherits() on an S4 object would attach the package that defines its class.
.packed_form_of <- function(x) if (is.object(x)) intersect(class(x), names(.PACKED_FORMS))[1L] else NA

.is_pointer <- function(x) {
  holds_pointer <- function(slot) typeof(slot) == "externalptr" || (isS4(slot) && any(startsWith(class(slot), "Rcpp_")))
  typeof(x) == "externalptr" || (isS4(x) && any(vapply(attributes(x), holds_pointer, NA)))
}

# A walk over a value and everything in its lists, data frames, plain environments and R6 objects.
# `replace` gives a replacement or NULL; so does the walk. Environments keep their identity and are
# changed in place, and `on_change` is told the old value.
.new_walk <- function(replace, on_change = function(env, name, value) NULL) {
  visited <- new.env()

  walk_list <- function(x) {
    elements <- unclass(x)
    changed <- FALSE
    # A packed extent or image is a plain vector too, but for its mark.
    is_plain <- function(x) is.atomic(x) && !is.object(x) && !.is_packed(x)
    for (i in which(!vapply(elements, is_plain, NA))) {
      replacement <- walk(elements[[i]])
      if (is.null(replacement)) next
      elements[[i]] <- replacement
      changed <- TRUE
    }
    if (changed) `oldClass<-`(elements, oldClass(x))
  }

  walk_environment <- function(env) {
    id <- format.default(env)
    if (!is.null(visited[[id]])) return(visited[[id]]$result)
    visited[[id]] <- list()
    for (name in Filter(function(name) !bindingIsActive(name, env), names(env))) {
      value <- .or_else(get(name, envir = env))
      replacement <- walk(value)
      if (is.null(replacement)) next
      visited[[id]] <- list(result = env)
      if (is.environment(replacement)) next
      assign(name, replacement, envir = env)
      on_change(env, name, value)
    }
    visited[[id]]$result
  }

  walk <- function(x) {
    replace(x) %||% if (typeof(x) == "list" && !inherits(x, c("sfc", "geos_geometry"))) {
      walk_list(x)
    } else if (typeof(x) == "environment" && (!is.object(x) || inherits(x, "R6")) && !nzchar(environmentName(x))) {
      walk_environment(x)
    }
  }
  walk
}

# `pack_all` gives the objects ready for save(), the names of those that hold something packed, and a
# sentence for each that won't survive, except those named in `quiet`. `restore` undoes what packing
# changed inside environments.
.new_packer <- function() {
  undo <- list()
  reason <- NULL
  give_up <- function(why) {
    reason <<- why
    NULL
  }

  pack <- function(x) {
    # Loaded without its package. The next load tries again.
    if (.is_packed(x)) return(x)
    form <- .packed_form_of(x)
    if (is.na(form)) return(if (.is_pointer(x)) give_up("it refers to something outside R's own memory"))
    tryCatch(
      structure(.PACKED_FORMS[[form]]$pack(x), tervik_packed = form),
      error = function(e) give_up(conditionMessage(e))
    )
  }
  walk <- .new_walk(pack, function(env, name, value) {
    undo[[length(undo) + 1L]] <<- list(env = env, name = name, value = value)
  })

  pack_all <- function(objects, quiet) {
    result <- list(objects = objects, names = character(), problems = character())
    for (i in seq_along(objects)) {
      name <- names(objects)[[i]]
      reason <<- NULL
      packed <- tryCatch(walk(objects[[i]]), error = function(e) give_up(conditionMessage(e)))
      if (!is.null(packed)) {
        result$objects[[i]] <- packed
        result$names <- c(result$names, name)
      }
      if (!is.null(reason) && !name %in% quiet) {
        result$problems <- c(result$problems, sprintf("'%s' will not work after loading: %s.", name, reason))
      }
    }
    result
  }

  restore <- function() for (old in undo) assign(old$name, old$value, envir = old$env)

  list(pack_all = pack_all, restore = restore)
}

# Whether a saved `x` will work after loading.
.survives_saving <- function(x) {
  packer <- .new_packer()
  on.exit(packer$restore())
  length(packer$pack_all(list(x = x), quiet = character())$problems) == 0L
}

# An object that can't be turned back, say for a missing package, stays packed and loses nothing.
.unpack_all <- function(objects, packed_names) {
  walk <- .new_walk(function(x) {
    if (.is_packed(x)) .PACKED_FORMS[[attr(x, "tervik_packed")]]$unpack(x)
  })
  for (name in intersect(packed_names, names(objects))) {
    tryCatch(
      objects[[name]] <- walk(objects[[name]]) %||% objects[[name]],
      error = function(e) .warn_in_console("'", name, "' could not be restored: ", conditionMessage(e))
    )
  }
  objects
}

# The class attributes of the objects and of everything in them, each once. Lists are taken a level at a time: with many
# thousands of them, a walk from one to the next would take longer than loading them.
.classes_within <- function(objects) {
  found <- list()
  walk <- .new_walk(function(x) {
    class <- oldClass(x)
    if (!is.null(class) && !list(class) %in% found) found[[length(found) + 1L]] <<- class
    NULL
  })
  while (length(objects) > 0L) {
    found <- unique(c(found, lapply(objects, oldClass)))
    types <- vapply(objects, typeof, "")
    for (environment in objects[types == "environment"]) walk(environment)
    lists <- objects[types == "list" & !.have_class(objects, c("sfc", "geos_geometry"))]
    objects <- unlist(lists, recursive = FALSE, use.names = FALSE)
  }
  found
}

# Whether `x` is what load() makes of a link to a database.
.is_dead_link <- function(x) {
  if ("tbl_dbi" %in% class(x)) return(!DBI::dbIsValid(dbplyr::remote_con(x)))
  .is_packed(x) || ("SpatRaster" %in% class(x) && is.null(.or_else(dim(x))))
}

# load() leaves what a file of ours holds packed, the links to a database dead, and our notes among the user's objects.
.revive_loaded <- function() {
  meta <- get0(".tervik_save_meta", envir = globalenv(), inherits = FALSE)
  if (is.null(meta)) return(invisible())
  rm(".tervik_save_meta", envir = globalenv())
  # The code may have gone on after load(), and given a variable a new value.
  for (var in Filter(function(var) .is_dead_link(get0(var, globalenv())), names(meta[["links"]]))) {
    record <- .tervik_env$tvik_proxies[[var]]
    if (identical(record$name, meta$links[[var]])) .or_else(.tvik_connect_variable(record$handle, record$name, var))
  }
  packed <- intersect(meta[["packed"]], names(globalenv()))
  list2env(.unpack_all(mget(packed, envir = globalenv()), packed), globalenv())
}
