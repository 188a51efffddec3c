# Read access to single objects: a function's source and arguments, chunks of tables and vectors.
# Callers read failures from the body, so they are answered with status 200.

# `name` is the name of the row that was opened, which for a list element isn't the path's root.
.requested_object <- function(body) {
  path <- if (.is_text(body[["accessPath"]])) body[["accessPath"]] else .required(body, "name")
  .resolve_access_path(path, body[["envName"]])
}

.expect_kind <- function(is_right, value, kind) {
  if (!is_right) stop("Not ", kind, ": the object is of class ", .first_class(value))
}

# The positions, counted from 1, of the requested chunk among `total`.
.chunk_positions <- function(body, total) {
  offset <- max(0, body[["offset"]] %||% 0)
  offset + seq_len(max(0, min(body[["limit"]] %||% 500, total - offset)))
}

.slice <- function(x, positions) {
  # Slicing an sfc the usual way measures every geometry, and needs sf to be loaded.
  if (inherits(x, "sfc")) return(structure(.subset(x, positions), class = "sfc"))
  if (inherits(x, "geos_geometry")) loadNamespace("geos")
  if (is.data.frame(x)) return(list2DF(lapply(x, function(column) .format_cells(.slice(column, positions)))))
  if (length(dim(x)) == 2L) x[positions, , drop = FALSE] else x[positions]
}

# By these methods R shows an object and takes parts of it.
.SHOWING_GENERICS <- c("print", "format", "[", "Ops")

# Loads the packages with the methods of such `classes`, as oldClass() gives them. A restored workspace brings objects
# without their methods, and R then shows an integer64 as a tiny fraction, drops a layer's shapes when columns are
# picked, and takes a data.table's row numbers for columns.
.load_methods <- function(classes) {
  has_method <- function(class) {
    methods <- lapply(.SHOWING_GENERICS, utils::getS3method, class, optional = TRUE, envir = globalenv())
    !all(vapply(methods, is.null, NA))
  }
  packages <- unlist(lapply(classes, attr, "package"))
  unknown <- Filter(Negate(has_method), setdiff(unlist(classes), .tervik_env$plain_classes))
  for (file in if (length(unknown) > 0L) Sys.glob(file.path(.libPaths(), "*", "Meta", "nsInfo.rds"))) {
    methods <- readRDS(file)$S3methods
    is_needed <- methods[, 1L] %in% .SHOWING_GENERICS & methods[, 2L] %in% unknown
    if (any(is_needed)) packages <- c(packages, basename(dirname(dirname(file))))
  }
  for (package in packages) requireNamespace(package, quietly = TRUE)
  # No package has methods for a layer's "sfc_POINT", say, and its grid would have all of them searched for each page.
  .tervik_env$plain_classes <- c(.tervik_env$plain_classes, Filter(Negate(has_method), unknown))
}

# What a column holds, which a class such as "AsIs" or "haven_labelled" doesn't tell.
.column_storage <- function(x) {
  if (is.data.frame(x) || NCOL(x) > 1L) return("nested")
  if (inherits(x, "sfc") && !is.null(names(x))) return("named")
  if (is.factor(x)) "factor" else typeof(x)
}

.DEPARSE_DEFAULTS <- c("keepNA", "keepInteger", "niceNames", "showAttributes")

# The options with which deparse() writes all of `f`. The kept text has the comments, but R 4.2 cuts it wrongly after a
# letter outside ASCII on its line; the defaults shorten long numbers.
.function_control <- function(f) {
  every_digit <- c(.DEPARSE_DEFAULTS, "digits17")
  read_back <- function(control) {
    deparse(str2lang(paste(deparse(f, control = control), collapse = "\n")), control = every_digit)
  }
  whole <- read_back(every_digit)
  loses_nothing <- function(control) identical(.or_else(read_back(control)), whole)
  Find(loses_nothing, c(if (!is.null(attr(f, "srcref"))) "useSource", list(.DEPARSE_DEFAULTS))) %||% every_digit
}

handle_object_function <- function(body) {
  .reply_or_error(status = 200L, {
    f <- .requested_object(body)
    .expect_kind(is.function(f), f, "a function")
    control <- .function_control(f)
    source <- paste(deparse(f, width.cutoff = 100L, control = control), collapse = "\n")
    .success_response(
      source = source, control = as.list(if (!identical(control, .DEPARSE_DEFAULTS)) control),
      hasOwnScope = !is.primitive(f) && !identical(environment(f), globalenv())
    )
  })
}

handle_object_formals <- function(body) {
  .reply_or_error(status = 200L, {
    name <- .required(body, "name")
    env <- if (.is_text(body[["package"]])) asNamespace(body[["package"]]) else globalenv()
    defaults <- vapply(as.list(.function_formals(get(name, envir = env, mode = "function"))), deparse1, "")
    args <- .mapply(list, list(name = names(defaults), default = unname(defaults)), NULL)
    .success_response(args = args)
  })
}

handle_object_dataframe <- function(body) {
  .reply_or_error(status = 200L, {
    frame <- .requested_object(body)
    classes <- class(frame)
    if (inherits(frame, c("sfg", "sfc", "geos_geometry"))) frame <- .geometry_frame(frame)
    .expect_kind(is.data.frame(frame), frame, "a data frame")
    positions <- .chunk_positions(body, nrow(frame))
    # Whoever asks for the columns alone must not wait for a package.
    if (!isTRUE(body[["limit"]] == 0)) .load_methods(lapply(c(list(frame), frame), oldClass))
    .success_response(
      columns = .columns_json(frame),
      rows = .rows_json(.slice(frame, positions), length(positions)),
      totalRows = nrow(frame),
      classes = as.list(classes),
      storages = unname(lapply(frame, .column_storage)),
      sfColumn = if (inherits(frame, "sf")) attr(frame, "sf_column")
    )
  })
}

# Bare geometries are shown as a table of one column.
.geometry_frame <- function(x) list2DF(list(geometry = if (inherits(x, "sfg")) sf::st_sfc(x) else x))

handle_object_matrix <- function(body) {
  .reply_or_error(status = 200L, {
    x <- .requested_object(body)
    .expect_kind(is.matrix(x), x, "a matrix")
    positions <- .chunk_positions(body, nrow(x))
    chunk <- unclass(.slice(x, positions))
    columns <- lapply(seq_len(ncol(x)), function(j) .format_cells(chunk[, j]))
    type <- if (is.double(x)) "numeric" else typeof(x)
    .success_response(nrow = nrow(x), ncol = ncol(x), type = type, rows = .rows_json(columns, length(positions)))
  })
}

handle_object_vector <- function(body) {
  .reply_or_error(status = 200L, {
    x <- .requested_object(body)
    .expect_kind(!is.null(x) && (is.atomic(x) || is.list(x)) && !is.data.frame(x), x, "a vector")
    if (length(dim(x)) > 1L) x <- as.vector(x)
    cells <- .format_cells(.slice(x, .chunk_positions(body, length(x))))
    .success_response(values = .json_array(.json_strings(cells)), type = .first_class(x), totalLength = length(x))
  })
}
