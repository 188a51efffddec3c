# Gives a plain R the tervik_* functions that generated code calls: source("functions.R", chdir = TRUE).
# They are attached, so that the workspace holds only what the script itself makes.

local({
  modules <- new.env(parent = globalenv())
  for (file in list.files("lib", pattern = "\\.R$", full.names = TRUE)) {
    eval(parse(file, keep.source = FALSE, encoding = "UTF-8"), modules)
  }
  attach(mget(ls(modules, pattern = "^tervik_"), modules), name = "tervik")
})
