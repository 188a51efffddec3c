# Runs in place of the site's profile, which it runs first: R then goes on to the user's.
#
# An error in either ends an R that isn't interactive, unless there is a handler. With one it starts as in a terminal:
# what ran before the error holds.

options(showErrorCalls = FALSE, error = quote(options(tervik.profile.error = geterrmessage())))

local({
  site <- Sys.getenv("TERVIK_SITE_PROFILE", NA)
  Sys.unsetenv("TERVIK_SITE_PROFILE")
  # As it was, for the R processes that the user's code starts.
  if (is.na(site)) Sys.unsetenv("R_PROFILE") else Sys.setenv(R_PROFILE = site)
  if (is.na(site)) site <- file.path(R.home("etc"), "Rprofile.site")
  if (file.exists(site)) sys.source(site, baseenv())
})
