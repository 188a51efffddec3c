# Finding environments and objects by the names that the window sends, and telling it of changes.

# The steps of an access path such as a$`b c`[[2]][["d"]]: names as texts, positions as numbers.
# The path is parsed, never evaluated. Any other text is one name, as in `my data` without backticks.
# A path may begin with as.environment("name"); its first step is then that entry of the search path.
.parse_access_path <- function(path) {
  if (!.is_text(path)) stop("A name is required")
  .path_steps(.or_else(str2lang(path))) %||% list(path)
}

.path_steps <- function(expr) {
  if (is.name(expr)) return(list(as.character(expr)))
  if (!is.call(expr)) return(NULL)
  if (length(expr) == 2L && identical(expr[[1L]], quote(as.environment)) && is.character(expr[[2L]])) {
    return(list(as.environment(expr[[2L]])))
  }
  if (length(expr) != 3L) return(NULL)
  step <- expr[[3L]]
  if (identical(expr[[1L]], quote(`$`))) {
    step <- as.character(step)
  } else if (!identical(expr[[1L]], quote(`[[`)) || !(is.character(step) || is.numeric(step))) {
    return(NULL)
  }
  before <- .path_steps(expr[[2L]])
  if (!is.null(before)) c(before, step)
}

.follow_steps <- function(value, steps) {
  for (step in steps) {
    found <- if (is.character(step)) step %in% names(value) else step >= 1 && step <= length(value)
    if (!isTRUE(found)) stop("element '", step, "' not found")
    value <- value[[step]]
  }
  value
}

# The object that an access path reaches in the named environment. Without `inherits` a namesake
# further up can't stand in for an object that is gone.
.resolve_access_path <- function(path, env_name = NULL, inherits = FALSE) {
  steps <- .parse_access_path(path)
  root <- steps[[1L]]
  if (!is.environment(root)) root <- get(root, envir = resolve_env(env_name %||% ".GlobalEnv"), inherits = inherits)
  .follow_steps(root, steps[-1L])
}

# `name` is ".GlobalEnv", an entry of the search path, or an access path from .GlobalEnv.
resolve_env <- function(name) {
  if (identical(name, ".GlobalEnv")) return(globalenv())
  if (startsWith(name, "package:")) return(as.environment(name))
  found <- .or_else(.resolve_access_path(name, inherits = TRUE))
  if (is.environment(found)) return(found)
  if (name %in% search()) return(as.environment(name))
  if (is.null(found)) stop("Environment '", name, "' not found")
  stop("'", name, "' is not an environment")
}

# lapply, with `fallback` for the elements on which `f` fails. The usual case pays for one tryCatch.
.map_or_else <- function(items, f, fallback) {
  .or_else(lapply(items, f), lapply(items, function(item) .or_else(f(item), fallback(item))))
}

# R's own, from before util-base-hooks: the hooked one hides the system names.
.ls <- ls

# The non-hidden objects of an environment, sorted by name. One that can't be read counts as NULL.
.env_values <- function(env) {
  names <- .or_else(.ls(env), character())
  read_one <- function(name) .or_else(get(name, envir = env, inherits = FALSE))
  .blank_as_null(.or_else(mget(names, envir = env), sapply(names, read_one, simplify = FALSE)))
}

# An argument that wasn't given reads as the empty symbol, which no variable can hold.
.blank_as_null <- function(values) {
  symbols <- which(vapply(values, is.symbol, NA))
  replace(values, symbols[!nzchar(as.character(values[symbols]))], list(NULL))
}

globalenv_fingerprint <- function() {
  values <- .env_values(globalenv())
  shapes <- .map_or_else(values, function(x) if (is.null(dim(x))) length(x) else dim(x), function(x) "?")
  has_dim <- lengths(shapes) != 1L
  shapes[has_dim] <- lapply(shapes[has_dim], paste, collapse = "x")
  signatures <- paste0(.first_classes(values), ":", unlist(shapes), recycle0 = TRUE)
  list(
    paste(names(values), replace(signatures, vapply(values, is.null, NA), "?"), sep = "=", collapse = ";"),
    # As much of a vector as its preview shows, with the levels, units or time zone that this depends on. Kept as
    # values: writing them out would be slow, and round them.
    lapply(values[vapply(values, is.atomic, NA)], function(x) list(.subset(x, 1:6), attributes(x))),
    lapply(values[vapply(values, is.function, NA)], function(f) names(formals(f))),
    # As a copy: data.table renames in place.
    unlist(lapply(values[.have_class(values, "data.frame")], names))
  )
}

globalenv_entry <- function() {
  objects <- list_env_objects(globalenv(), ".GlobalEnv", visited_envs = list(globalenv()))
  list(name = ".GlobalEnv", isSearchPath = FALSE, objects = objects)
}

broadcast_env_if_changed <- function() {
  # Filtering a lazy table or computing with a raster changes neither class nor shape, so database
  # links and raster layers are checked whatever the fingerprint says.
  lost_link <- .or_else(.tvik_prune_proxies(only_reassigned = TRUE), FALSE)
  fingerprint <- .or_else(globalenv_fingerprint())
  if (!is.null(fingerprint) && (lost_link || !identical(fingerprint, .tervik_env$env_fingerprint))) {
    .tervik_env$env_fingerprint <- fingerprint
    .or_else(broadcast_system(list(type = "env", data = globalenv_entry())))
  }
  .or_else(.tervik_raster_check_stale())
  invisible()
}
