/**
 * What Tervik needs of a machine: to open its window, for single features, and for its tests.
 * @typedef {'window' | 'feature' | 'test'} Need
 *
 * @typedef {object} RPackage
 * @property {string} name
 * @property {Need} need
 * @property {string} [atLeast] An older version is replaced.
 * @property {boolean} [cranOnly] Debian has no package for it, or one that is too old.
 * @property {string} [remedy] What a build from source needs of the system.
 */

const GDAL = 'the headers of GDAL, GEOS and PROJ (libgdal-dev, libudunits2-dev)'

/** @type {RPackage[]} */
export const R_PACKAGES = [
  { name: 'jsonlite', need: 'window' },
  { name: 'later', need: 'window' },
  { name: 'httpuv', need: 'window', remedy: "zlib's headers (zlib1g-dev)" },

  { name: 'DBI', need: 'feature', atLeast: '1.2.0', cranOnly: true },
  { name: 'dplyr', need: 'feature', atLeast: '1.1.2', cranOnly: true },
  { name: 'dbplyr', need: 'feature', atLeast: '2.5.0', cranOnly: true },
  { name: 'duckdb', need: 'feature', atLeast: '2.0.0', cranOnly: true },
  { name: 'sf', need: 'feature', remedy: GDAL },
  { name: 'terra', need: 'feature', remedy: GDAL },
  { name: 'png', need: 'feature', remedy: "libpng's headers (libpng-dev)" },
  { name: 'readxl', need: 'feature' },
  { name: 'haven', need: 'feature' },
  { name: 'httr2', need: 'feature', remedy: 'the headers of curl and OpenSSL (libcurl4-openssl-dev, libssl-dev)' },
  { name: 'ggplot2', need: 'feature' },
  { name: 'xml2', need: 'feature', remedy: "libxml2's headers (libxml2-dev)" },
  { name: 'tidyr', need: 'feature' },
  { name: 'stringr', need: 'feature' },
  { name: 'writexl', need: 'feature', cranOnly: true, remedy: "zlib's headers (zlib1g-dev)" },

  { name: 'testthat', need: 'test' },
  { name: 'curl', need: 'test' },
  { name: 'plotly', need: 'test' },
  { name: 'data.table', need: 'test' },
  { name: 'bit64', need: 'test' },
  { name: 'geos', need: 'test', cranOnly: true },
  // readODS doesn't build against Debian's tzdb.
  { name: 'tzdb', need: 'test', atLeast: '0.4.0', cranOnly: true },
  { name: 'readODS', need: 'test', cranOnly: true },
  { name: 'ggthemes', need: 'test' },
  { name: 'cowplot', need: 'test' },
]

/**
 * The tests' second library. Most users have CRAN's current packages, which may be years ahead of a distribution's.
 * @type {RPackage[]}
 */
export const CURRENT_PACKAGES = [
  { name: 'terra', need: 'test', atLeast: '1.8', remedy: GDAL },
  { name: 'sf', need: 'test', atLeast: '1.1', remedy: GDAL },
  { name: 'ggplot2', need: 'test', atLeast: '4.0' },
  { name: 'tmap', need: 'test', atLeast: '4.2' },
  { name: 'maptiles', need: 'test', atLeast: '0.13' },
  { name: 'tidyterra', need: 'test', atLeast: '1.0' },
  { name: 'ggspatial', need: 'test', atLeast: '1.1.10' },
  { name: 'ggnewscale', need: 'test', atLeast: '0.5.2' },
  // Older ones fail with ggplot2 4.
  { name: 'plotly', need: 'test', atLeast: '4.11' },
]

/** What that library is built against, and those of its dependencies that needn't be current. */
export const CURRENT_FROM_DEBIAN = [
  ...['gdal', 'geos', 'proj', 'sqlite3', 'udunits2'].map((name) => `lib${name}-dev`),
  ...['stars', 'raster', 'lwgeom', 'abind', 'stringdist', 'xml', 'jpeg', 'logger'].map((name) => `r-cran-${name}`),
]

/** Programs that are only looked for on Linux, with their Debian packages. @type {{ program: string, debian: string, need: Need }[]} */
export const LINUX_PROGRAMS = [
  { program: 'secret-tool', debian: 'libsecret-tools', need: 'feature' },
  { program: 'pdfinfo', debian: 'poppler-utils', need: 'test' },
  { program: 'mapserv', debian: 'mapserver-bin', need: 'test' },
  { program: 'ps', debian: 'procps', need: 'test' },
  { program: 'dbus-daemon', debian: 'dbus', need: 'test' },
  { program: 'dbus-send', debian: 'dbus', need: 'test' },
  { program: 'gnome-keyring-daemon', debian: 'gnome-keyring', need: 'test' },
]
