# Describing objects for the environment panel. Nothing here walks through large data.

.LISTING_DEPTH <- 3L
# A longer list is data, not structure: only its first elements become rows.
.MAX_LIST_CHILDREN <- 10000L
.MAX_PREVIEW_CHARS <- 1000L
# Longer text vectors and lists are measured by a sample: object.size takes 2 s for a million strings.
.MAX_MEASURED_LENGTH <- 10000L
.SIZE_SAMPLE <- 1000L

.first_class <- function(x) class(x)[[1L]]

.first_classes <- function(values) vapply(lapply(values, class), `[[`, "", 1L, USE.NAMES = FALSE)

# For each value, whether one of its S3 classes is among `classes`.
.have_class <- function(values, classes) {
  own <- lapply(values, oldClass)
  seq_along(values) %in% rep(seq_along(values), lengths(own))[unlist(own) %in% classes]
}

# What dump.frames() leaves isn't one: to read a frame of an interrupted call would run that call again.
.are_plain_lists <- function(values) {
  vapply(values, is.list, NA) & !.have_class(values, c("data.frame", "sf", "sfc", "dump.frames"))
}

# For each value, whether it is or holds a long text vector or list. Goes a level at a time.
.hold_long_vectors <- function(values, depth = 0L) {
  types <- vapply(values, typeof, "", USE.NAMES = FALSE)
  factors <- types == "integer" & .have_class(values, "factor")
  values[factors] <- lapply(values[factors], attr, "levels")
  counted <- factors | types %in% c("character", "list")
  values[counted] <- lapply(values[counted], unclass)
  is_long <- replace(counted, counted, lengths(values[counted]) > .MAX_MEASURED_LENGTH)

  lists <- which(types == "list" & !is_long)
  if (depth >= .LISTING_DEPTH || length(lists) == 0L) return(is_long)
  inner <- .hold_long_vectors(unlist(values[lists], recursive = FALSE, use.names = FALSE), depth + 1L)
  replace(is_long, rep(lists, lengths(values[lists]))[inner], TRUE)
}

.object_sizes <- function(values) {
  is_long <- .hold_long_vectors(values)
  sizes <- numeric(length(values))
  sizes[!is_long] <- vapply(values[!is_long], utils::object.size, 0)
  replace(sizes, is_long, vapply(values[is_long], .estimate_size, 0))
}

.object_size <- function(x) .object_sizes(list(x))

.estimate_size <- function(x) {
  n <- length(unclass(x))
  if (is.factor(x)) return(4 * n + .estimate_size(levels(x)))
  if (n <= .MAX_MEASURED_LENGTH) return(8 * n + sum(.object_sizes(unclass(x))))

  sample <- unname(.subset(x, seq.int(1, n, length.out = .SIZE_SAMPLE)))
  content <- as.numeric(utils::object.size(sample)) - 8 * .SIZE_SAMPLE
  # Equal strings are stored once: a sample that mostly repeats itself has met nearly all of them.
  repeats <- is.character(sample) && length(unique(sample)) < .SIZE_SAMPLE / 2
  8 * n + round(content * if (repeats) 1 else n / .SIZE_SAMPLE)
}

.vector_preview <- function(x) {
  cut <- length(x) > 6L
  paste(c(.format_together(if (cut) x[1:5] else x), if (cut) "..."), collapse = " ")
}

# What format() gives. That is the slowest call of a listing, so the usual cases go without it.
.format_together <- function(x) {
  if (is.character(x)) x <- substr(x, 1L, .MAX_PREVIEW_CHARS)
  if (is.object(x) || anyNA(x) || is.complex(x)) return(format(x))
  if (is.double(x)) {
    layout <- format.info(x)
    return(if (layout[[3L]] == 0L) sprintf(sprintf("%%%d.%df", layout[[1L]], layout[[2L]]), x + 0) else format(x))
  }
  widths <- if (length(x) > 1L) nchar(x, "width")
  if (all(widths == widths[1L])) as.character(x) else format(x)
}

.with_commas <- function(n) formatC(as.numeric(n), format = "f", digits = 0L, big.mark = ",", decimal.mark = ".")

.counted <- function(n, unit) paste0(.with_commas(n), " ", unit, if (n != 1) "s")

.raster_preview <- function(x) {
  size <- dim(x)
  paste(.with_commas(size[[2L]]), "\u00d7", .with_commas(size[[1L]]), "cells,", .counted(size[[3L]], "band"))
}

# The count is the catalogue's, noted when the variable was bound: a listing never queries the table.
.with_stored_previews <- function(previews, names) {
  records <- .tvik_bound_proxies()
  for (name in intersect(names(records), names)) {
    record <- records[[name]]
    if (record$kind == "raster" || !isTRUE(record$n_rows >= 0)) next
    file <- basename(.tervik_env$db_conns[[record$handle]]$file_path)
    previews[names == name] <- .json_strings(paste(.counted(record$n_rows, "row"), "in", file))
  }
  previews
}

.object_preview <- function(x) {
  if (is.atomic(x) && !is.null(x)) return(.vector_preview(x))
  if (is.data.frame(x)) return(sprintf("%d obs. of %d variables", .row_names_info(x, 2L), length(x)))
  if (is.function(x)) return(paste0("function(", paste(names(.function_formals(x)), collapse = ", "), ")"))
  if (is.environment(x)) return("<environment>")
  if (inherits(x, "tbl_lazy")) return(paste("Lazy table of", .counted(ncol(x), "variable")))
  if (isS4(x) && .first_class(x) == "SpatRaster") return(.raster_preview(x))
  if (is.list(x) && !inherits(x, "sfc")) sprintf("List of %d", length(x)) else .first_class(x)
}

# Primitives have no formals of their own, but args() knows those of most.
.function_formals <- function(f) {
  signature <- if (is.primitive(f)) args(f) else f
  if (!is.null(signature)) formals(signature)
}

# For each of the data frames a JSON array: the {name, type} of its columns. A name that is NA or no valid text is
# sent in a form that can be shown, and marked: it doesn't reach its column.
.columns_of_frames <- function(frames) {
  frames <- lapply(unname(frames), unclass)
  types <- .first_classes(unlist(frames, recursive = FALSE, use.names = FALSE))
  names <- unlist(lapply(frames, function(frame) names(frame) %||% character(length(frame))))
  names <- as.character(names)
  repaired <- is.na(names) | !(validUTF8(names) | Encoding(names) == "latin1")
  columns <- list(
    name = .json_strings(replace(names, is.na(names), "<NA>")), type = .json_strings(types),
    isNameRepaired = ifelse(repaired, "true", NA_character_)
  )
  .tervik_json_arrays(.json_objects(columns), lengths(frames))
}

.columns_json <- function(frame) .json_verbatim(.columns_of_frames(list(frame)))

# For the tables that are listed without `columns`: completion has to know their names.
.column_names_member <- function(values, classes) {
  is_table <- .have_class(values, classes)
  names <- lapply(values[is_table], function(table) .or_else(colnames(table)))
  replace(rep(NA_character_, length(values)), is_table, .tervik_json_arrays(.json_strings(unlist(names)), lengths(names)))
}

.data_frame_member <- function(values) ifelse(.have_class(values, "data.frame"), "true", NA_character_)

# Marks functions with another first class, as S4 generics have.
.function_member <- function(values) {
  ifelse(vapply(values, is.function, NA) & .first_classes(values) != "function", "true", NA_character_)
}

# Describes all `values` at once: each member is a vector of JSON texts. An object whose methods
# fail, such as a raster whose pointer died in a saved file, is described as far as it goes.
object_summary <- function(values) {
  each <- function(describe, fallback) unlist(.map_or_else(values, describe, fallback))
  only_where <- function(present, texts) replace(rep("null", length(values)), present, texts)

  is_environment <- vapply(values, is.environment, NA)
  is_frame <- .have_class(values, "data.frame") & !.have_class(values, "sf")
  dims <- .map_or_else(values, dim, function(x) NULL)
  ranks <- lengths(dims)

  list(
    class = .json_strings(replace(.first_classes(values), .have_class(values, "tbl_dbi"), "tbl_dbi")),
    size = .json_whole_numbers(.object_sizes(values)),
    length = .json_whole_numbers(replace(each(function(x) length(x)[[1L]], function(x) NA), is_environment, NA)),
    dim = only_where(ranks > 0L, .tervik_json_arrays(.json_whole_numbers(unlist(dims)), ranks[ranks > 0L])),
    preview = .json_strings(each(.object_preview, .first_class)),
    isEnvironment = .json_booleans(is_environment),
    isList = .json_booleans(.are_plain_lists(values)),
    isDataFrame = .data_frame_member(values),
    isFunction = .function_member(values),
    columns = only_where(is_frame, .columns_of_frames(values[is_frame]))
  )
}

# Packages hold thousands of objects, so theirs are described by class alone.
.package_members <- function(values) {
  list(
    class = .json_strings(.first_classes(values)),
    size = "0", length = "null", dim = "null", preview = '""',
    isEnvironment = .json_booleans(vapply(values, is.environment, NA)),
    isList = "false",
    isDataFrame = .data_frame_member(values),
    isFunction = .function_member(values)
  )
}

.proxy_member <- function(names) {
  .tvik_prune_proxies()
  described <- vapply(.tvik_bound_proxies(), function(record) .to_json(.tvik_describe_proxy(record)), "")
  unname(described[match(names, names(described))])
}

# The `children` of each value as JSON, NA where it has none. `nested` says that the values are list
# elements themselves: lists show two levels of elements and no more.
.children_member <- function(values, depth, visited, with_lists = TRUE, nested = FALSE) {
  children <- rep(NA_character_, length(values))
  if (depth >= .LISTING_DEPTH) return(children)
  for (i in which(vapply(values, is.environment, NA))) {
    env <- values[[i]]
    if (any(vapply(visited, identical, NA, env))) next
    children[[i]] <- list_env_objects(env, "", depth = depth + 1L, visited_envs = c(visited, list(env)))
  }
  if (!with_lists) return(children)
  lists <- which(.are_plain_lists(values))
  if (length(lists) == 0L) return(children)
  if (nested) {
    # Thousands of records are data, too: only the first have rows of their own. One long list takes none from the others.
    counts <- pmin(lengths(lapply(values[lists], unclass)), 1000L)
    shown <- lists[cumsum(counts) - counts < .MAX_LIST_CHILDREN]
    return(replace(children, shown, .elements_of_lists(values[shown], .LISTING_DEPTH, visited)))
  }
  for (i in lists) children[[i]] <- .elements_of_lists(values[i], depth + 1L, visited)
  children
}

# For each list a JSON array. All elements are described together: one list at a time takes four times as long.
.elements_of_lists <- function(lists, depth, visited) {
  lists <- lapply(lists, function(x) {
    values <- as.list(unclass(x))
    values[seq_len(min(length(values), .MAX_LIST_CHILDREN))]
  })
  names <- unlist(lapply(lists, function(values) {
    names <- names(values) %||% character(length(values))
    unnamed <- is.na(names) | !nzchar(names)
    replace(names, unnamed, sprintf("[[%d]]", which(unnamed)))
  }))
  values <- .blank_as_null(unlist(unname(lists), recursive = FALSE, use.names = FALSE))

  members <- c(list(name = .json_strings(names)), object_summary(values))
  members$columns <- NULL
  members$children <- .children_member(values, depth, visited, nested = TRUE)
  .tervik_json_arrays(.json_objects(members), lengths(lists))
}

# The objects of an environment as a JSON array. `visited_envs` guards against cycles.
list_env_objects <- function(env, env_name, is_package = FALSE, depth = 0L, visited_envs = list()) {
  values <- .env_values(env)
  names <- names(values)
  values <- unname(values)
  summary <- if (is_package) .package_members(values) else object_summary(values)
  members <- c(list(name = .json_strings(names)), summary)
  members$columnNames <- .column_names_member(values, if (is_package) "data.frame" else c("sf", "tbl_lazy"))
  if (env_name == ".GlobalEnv") {
    members$tvikProxy <- .proxy_member(names)
    members$preview <- .with_stored_previews(members$preview, names)
  }
  members$children <- .children_member(values, depth, visited_envs, with_lists = !is_package)
  .json_array(.json_objects(members))
}
