# Listing, changing, saving and loading environments, and the session reset.

handle_env_list <- function() {
  visited <- list()
  environments <- lapply(seq_along(search()), function(position) {
    name <- search()[[position]]
    env <- as.environment(position)
    visited <<- c(visited, list(env))
    is_package <- startsWith(name, "package:")
    list(name = name, isSearchPath = is_package, objects = list_env_objects(env, name, is_package, 0L, visited))
  })
  .success_response(environments = environments)
}

.env_of <- function(body, field) resolve_env(body[[field]] %||% ".GlobalEnv")

.is_global <- function(env) identical(env, globalenv())

# A database link belongs to the binding that made it, and goes with it.
.bind_objects <- function(values, env) {
  list2env(values, env)
  if (.is_global(env)) .tvik_drop_proxies(names(values))
}

.unbind_object <- function(name, env) {
  suppressWarnings(rm(list = name, envir = env))
  if (.is_global(env)) .tvik_drop_proxies(name)
}

.copy_object <- function(name, from, to, new_name = name, copy = identity) {
  .bind_objects(structure(list(copy(get(name, envir = from, inherits = FALSE))), names = new_name), to)
}

# A data.table is changed in place, so under two names it would still be one table.
.independent_copy <- function(x) if (inherits(x, "data.table")) data.table::copy(x) else x

# Asked first, so that a rename or move that can't be finished isn't begun.
.check_removable <- function(name, env) {
  if (environmentIsLocked(env)) stop("cannot remove '", name, "' from a locked environment")
}

.ok_or_error <- function(expr) {
  .reply_or_error({
    expr
    ok_response()
  })
}

handle_env_remove <- function(body) {
  name <- .required(body, "name")
  .ok_or_error(.unbind_object(name, .env_of(body, "envName")))
}

handle_env_rename <- function(body) {
  old_name <- .required(body, "oldName")
  new_name <- .required(body, "newName")
  .ok_or_error(if (new_name != old_name) {
    env <- .env_of(body, "envName")
    .check_removable(old_name, env)
    assign(new_name, get(old_name, envir = env, inherits = FALSE), envir = env)
    rm(list = old_name, envir = env)
    if (.is_global(env)) .tvik_move_proxy(old_name, new_name)
  })
}

handle_env_copy <- function(body) {
  name <- .required(body, "name")
  new_name <- body[["newName"]] %||% paste0(name, "_copy")
  .ok_or_error(.copy_object(name, .env_of(body, "fromEnv"), .env_of(body, "toEnv"), new_name, .independent_copy))
}

handle_env_move <- function(body) {
  name <- .required(body, "name")
  target <- .required(body, "toEnv")
  .ok_or_error({
    from <- .env_of(body, "fromEnv")
    to <- resolve_env(target)
    if (!identical(from, to)) {
      .check_removable(name, from)
      .check_not_inside(name, from, target)
      .copy_object(name, from, to)
      .unbind_object(name, from)
    }
  })
}

# An environment moved into itself, or into one that it holds, could never be reached again.
.check_not_inside <- function(name, from, target) {
  value <- get(name, envir = from, inherits = FALSE)
  steps <- .parse_access_path(target)
  root <- if (is.environment(steps[[1L]])) steps[[1L]] else get0(steps[[1L]], envir = globalenv())
  for (n in seq_along(steps)) {
    on_the_way <- .follow_steps(root, steps[seq_len(n)][-1L])
    if (is.environment(value) && identical(on_the_way, value)) stop("cannot move '", name, "' into itself")
  }
}

handle_env_create <- function(body) {
  name <- .required(body, "name")
  .ok_or_error({
    env <- new.env(parent = .env_of(body, "parentEnv"))
    .bind_objects(structure(list(env), names = name), globalenv())
  })
}

handle_env_save <- function(body) {
  path <- .required(body, "filePath")
  .ok_or_error({
    env_names <- unique(unlist(body[["envNames"]]) %||% body[["envName"]] %||% ".GlobalEnv")
    is_package <- startsWith(env_names, "package:")
    packages <- sub("^package:", "", env_names[is_package])
    objects <- .objects_to_save(env_names[!is_package], isTRUE(body[["excludeSystem"]]))

    packer <- .new_packer()
    on.exit(packer$restore())
    packed <- packer$pack_all(objects, quiet = names(.tervik_env$tvik_proxies))
    contents <- list2env(packed$objects, parent = emptyenv())
    for (package in packages) {
      copy <- list2env(.env_values(resolve_env(paste0("package:", package))), parent = emptyenv())
      contents[[paste0(".tervik_pkg_", package)]] <- copy
    }
    links <- vapply(.tervik_env$tvik_proxies, `[[`, "", "name")
    meta <- Filter(length, list(
      packages = packages,
      rdata_loaded_names = unlist(body[["rdataLoadedNames"]]),
      packed = packed$names,
      links = links[names(links) %in% names(objects)],
      user_names = setdiff(intersect(names(objects), .tervik_env$system_names), .intact_system_names())
    ))
    if (length(meta) > 0L) contents$.tervik_save_meta <- meta
    .write_rdata(contents, path)
    for (problem in packed$problems) .warn_in_console(problem)
  })
}

# The file has one level of names, so of two namesakes the later one wins.
.objects_to_save <- function(env_names, exclude_system) {
  objects <- list()
  origins <- character()
  for (env_name in env_names) {
    env <- resolve_env(env_name)
    names <- setdiff(.ls(env), if (exclude_system && .is_global(env)) .intact_system_names())
    for (name in intersect(names, names(objects))) {
      .warn_in_console("'", name, "' of ", origins[[name]], " was left out: ", env_name, " has an object of that name.")
    }
    objects[names] <- mget(names, envir = env)
    origins[names] <- env_name
  }
  objects
}

.write_rdata <- function(contents, path) {
  # A project's objects pass through the temporary folder, which all users share.
  if (startsWith(basename(path), "tervik-env-")) {
    umask <- Sys.umask("077")
    on.exit(Sys.umask(umask))
  }
  # save() warns of every environment that has a package for its parent. That is no failure to write.
  pass_over <- function(w) if (grepl("package:", conditionMessage(w), fixed = TRUE)) tryInvokeRestart("muffleWarning")
  write <- function(stream) save(list = ls(contents, all.names = TRUE), envir = contents, file = stream)
  .replace_file(path, function(file) withCallingHandlers(.write_gzip(file, write), warning = pass_over))
}

handle_env_load <- function(body) {
  path <- .required(body, "filePath")
  # The shell has unpacked a project for this one loading, into a folder that holds nothing else.
  if (isTRUE(body[["isUnpacked"]])) on.exit(unlink(dirname(path), recursive = TRUE, expand = FALSE))
  .reply_or_error({
    target <- .env_of(body, "envName")
    contents <- new.env(parent = emptyenv())
    if (!file.exists(path)) stop("cannot open file '", path, "': No such file or directory")
    load(path, envir = contents)
    meta <- contents$.tervik_save_meta

    for (package in meta[["packages"]]) .restore_package(package, contents, target, body[["envName"]] %||% ".GlobalEnv")
    if (!is.null(meta)) .tervik_env$packages_cache <- NULL

    objects <- .unpack_all(.env_values(contents), meta[["packed"]])
    if (.is_global(target)) {
      # A saved .GlobalEnv holds the functions of the server that saved it, perhaps an older one.
      reserved <- setdiff(.servers_own(.tervik_env$system_names), meta[["user_names"]])
      objects <- objects[!(names(objects) %in% reserved & vapply(objects, is.function, NA))]
    }
    .bind_objects(objects, target)
    .or_else(.load_methods(.classes_within(objects)))
    loaded <- as.character(names(objects))
    .success_response(rdataLoadedNames = as.list(intersect(meta[["rdata_loaded_names"]] %||% loaded, loaded)))
  })
}

.restore_package <- function(package, contents, target, target_name) {
  attached <- .or_else(suppressMessages(library(package, character.only = TRUE)))
  copy <- contents[[paste0(".tervik_pkg_", package)]]
  if (!is.null(attached) || is.null(copy)) return(invisible())
  .warn_in_console(
    "package '", package, "' is not installed. Its contents have been loaded into ", target_name, " as a fallback."
  )
  .bind_objects(.env_values(copy), target)
}

handle_session_reset <- function() {
  .tvik_close_all()
  .tervik_env$tvik_proxies <- list()
  .or_else(.tervik_raster_reset())
  .ok_or_error({
    # What the user put under a system name goes too, and the server's own value comes back.
    rm(list = setdiff(names(globalenv()), c(.intact_system_names(), ".Random.seed")), envir = globalenv())
    .rebind_missing_system_names(with_profile = TRUE)
    .tervik_env$packages_cache <- NULL
  })
}
