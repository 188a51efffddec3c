# The names that start-up bound in .GlobalEnv. The user may remove them or give them other values.

.record_system_names <- function() {
  bound <- ls(globalenv(), all.names = TRUE)
  .tervik_env$system_names <- c(".tervik_env", bound)
  # Binding the seed of start-up again would repeat the user's random numbers.
  .tervik_env$system_values <- mget(setdiff(bound, ".Random.seed"), envir = globalenv())
}

# Generated code needs the server's functions, and many scripts begin with rm(list = ls()).
.rebind_missing_system_names <- function() {
  values <- .tervik_env$system_values
  list2env(values[!names(values) %in% names(globalenv())], globalenv())
}

# The system names that still hold the server's own value; any other is the user's by now.
.intact_system_names <- function() {
  values <- .tervik_env$system_values
  Filter(function(name) identical(.or_else(globalenv()[[name]]), values[[name]]), names(values))
}
