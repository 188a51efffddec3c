# Reading STAC catalogues, for the code that the data import generates.

# A search's `limit` is a page size, and servers fail on large ones: so the items come page by page.
tervik_read_stac <- function(search_url, body, max_items = 5000L, page_size = 500L, min_page = 25L) {
  .reader_require("httr2", "sf", "jsonlite")
  search <- list(href = search_url, body = .reader_json(body))
  fetch <- function(search, wanted) {
    want <- function(size) min(size, wanted)
    fetched <- .reader_shrinking(
      function(size) .stac_fetch(search$href, search$body, want(size)), page_size, min_page,
      function(size) paste0("STAC search failed (page size ", .reader_number(want(size)), ")")
    )
    page_size <<- fetched$size
    fetched$reply
  }
  filters <- unlist(lapply(search$body[["query"]], `[[`, "eq"))
  .ogcapi_read_items(search, fetch, .stac_next, max_items, filters)
}

tervik_read_stac_rasters <- function(search_url, body, asset, max_items = 1L) {
  .reader_require("httr2", "terra", "jsonlite")
  items <- utils::head(.stac_fetch(search_url, .reader_json(body), max_items)$parsed[["features"]], max_items)
  if (length(items) == 0L) .reader_stop("STAC search matched no items")
  rasters <- list()
  for (item in items) {
    raster <- .stac_open_asset(item, asset)
    if (!is.null(raster)) rasters[[as.character(item[["id"]] %||% (length(rasters) + 1L))]] <- raster
  }
  if (length(rasters) == 0L) .reader_stop("No readable raster assets among the matched items")
  if (length(rasters) == 1L) {
    message("[STAC] Loaded raster asset '", asset, "' (lazy /vsicurl/).")
    return(rasters[[1L]])
  }
  message("[STAC] Loaded ", length(rasters), " raster assets as a named list (access items with $ or [[ ]]).")
  rasters
}

# A POST of the body, or without one a GET, whose address carries its own limit.
.stac_fetch <- function(url, body, limit) {
  request <- .ogcapi_request(url)
  if (!is.null(body)) {
    body$limit <- as.integer(limit)
    json <- jsonlite::toJSON(body, auto_unbox = TRUE, null = "null", digits = NA)
    request <- httr2::req_body_raw(request, charToRaw(enc2utf8(json)), "application/json")
  }
  .ogcapi_page(request)
}

.stac_next <- function(search, reply) {
  link <- .reader_next_link(reply, search$href)
  if (is.null(link)) return(NULL)
  body <- link[["body"]]
  list(href = link$href, body = if (isTRUE(link[["merge"]]) && !is.null(body)) .stac_merge(search$body, body) else body)
}

# Not modifyList(), which would keep an old array in place of the new one.
.stac_merge <- function(old, new) {
  if (is.null(names(old)) || is.null(names(new))) return(new)
  for (name in names(new)) old[name] <- list(.stac_merge(old[[name]], new[[name]]))
  old
}

.stac_open_asset <- function(item, asset) {
  id <- item[["id"]] %||% "?"
  href <- item[["assets"]][[asset]][["href"]]
  if (is.null(href)) return(message("[STAC] Item '", id, "' has no asset '", asset, "' \u2014 skipped"))
  tryCatch(tervik_open_raster(href), error = function(e) {
    message("[STAC] Could not open asset of item '", id, "': ", conditionMessage(e))
  })
}
