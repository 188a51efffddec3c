# Reading ArcGIS feature and image services, for the code that the data import generates.

tervik_read_arcgis <- function(base_url, where = "1=1", max_records = 5000L, page_size = 1000L, out_fields = "*",
                               token = NULL, min_page = 50L) {
  stop("Reading ArcGIS feature and image services is not available yet", call. = FALSE)
}

tervik_read_esri_image <- function(service_url, bbox = NULL, bbox_sr = 4326, size = 2048L, token = NULL,
                                   max_tiles = 64L) {
  stop("Reading ArcGIS feature and image services is not available yet", call. = FALSE)
}
