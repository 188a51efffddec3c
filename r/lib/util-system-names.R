# The names that start-up bound in .GlobalEnv. The user may remove them or give them other values.

.record_system_names <- function() {
  bound <- ls(globalenv(), all.names = TRUE)
  .tervik_env$system_names <- c(".tervik_env", bound)
  # Binding the seed of start-up again would repeat the user's random numbers.
  .tervik_env$system_values <- mget(setdiff(bound, ".Random.seed"), envir = globalenv())
}

# What the user's profile made counts as a system name, too, but is the user's to see and to remove.
.servers_own <- function(names) intersect(names, names(environment(.servers_own)))

# Generated code needs the server's functions, and many scripts begin with rm(list = ls()).
.rebind_missing_system_names <- function(with_profile = FALSE) {
  values <- .tervik_env$system_values
  missing <- setdiff(names(values), names(globalenv()))
  list2env(values[if (with_profile) missing else .servers_own(missing)], globalenv())
}

# The system names, all or `among` these, that still hold the server's own value; any other is the user's by now.
.intact_system_names <- function(among = names(.tervik_env$system_values)) {
  values <- .tervik_env$system_values
  is_intact <- function(name) identical(.or_else(globalenv()[[name]]), values[[name]])
  Filter(is_intact, intersect(among, names(values)))
}

# R's own lists of the workspace have what the user made.
.hide_system_names <- function() {
  hide_in <- function(names) setdiff(names, .intact_system_names(.servers_own(names)))
  # Unsorted, the list is that of names(), as R promises.
  for (name in c("ls", "objects")) .hook_behind("base", name, when = quote(isTRUE(sorted)), function(frame) {
    if (identical(frame$envir, globalenv())) frame$.value <- hide_in(frame$.value)
  })
  .hook_into("base", "save.image", function(frame) frame$save <- function(list, ...) save(list = hide_in(list), ...))
}
