/**
 * Holds the release notes as plain data and derives the app's displayed version from them. The
 * history dialog draws one timeline item per release, in array order, and the settings window
 * shows the version of the first. Adding a release therefore means putting a new entry at the top;
 * put anywhere else, it would be listed but not become the current version. Dates are free text
 * that nothing here parses or sorts by, so several releases can share a month. Versions serve as
 * React keys and must not repeat, and neither may highlights within one release.
 */
export type Release = { version: string; date: string; title: string; summary: string; highlights: readonly string[] }

/** Newest first. A new first entry becomes the version that the window shows. */
export const VERSION_HISTORY: readonly [Release, ...Release[]] = [
  {
    version: '1.8',
    date: 'July 2026',
    title: 'Projects',
    summary: 'A whole session fits into one file, and Tervik looks after what you have not saved.',
    highlights: [
      'A .tervikproj bundle holds your objects, scripts, map, plots and console.',
      'The project menu saves, opens and remembers the five most recent projects.',
      'Opening a project reconnects its Tvik databases and the variables bound to them.',
      'Tervik asks before unsaved changes are left behind.',
      'Text typed into a script survives a quit, saved or not.',
      'The window reconnects by itself after an R crash or a sleep.',
    ],
  },
  {
    version: '1.7',
    date: 'July 2026',
    title: 'Rasters and styling',
    summary: 'Rasters join the map, and every layer gets a style of its own.',
    highlights: [
      'Rasters of the session are drawn as tiles at every zoom level.',
      'Stretch, bands, colour maps and categories are set beside a histogram.',
      'Vector layers take their colours from a column.',
      'Labels, a legend and a north arrow complete the map.',
      'Basemaps follow the theme, or your own choice.',
    ],
  },
  {
    version: '1.6',
    date: 'July 2026',
    title: 'Project databases',
    summary: 'Large tables, layers and rasters live in one Tvik file instead of in memory.',
    highlights: [
      'A Tvik database stores data frames, layers, rasters and any other R object.',
      'The database panel browses workspace folders and open databases.',
      'A stored object is connected to a variable without being loaded.',
      'Stored tables are edited in place in the data viewer.',
      'The map fetches only the part of a stored layer that is in view.',
      'Stored rasters carry their own tile pyramids.',
    ],
  },
  {
    version: '1.5',
    date: 'July 2026',
    title: 'Geometry editing',
    summary: 'Points, lines and polygons are drawn and edited on the map.',
    highlights: [
      'Tools draw points, lines, polygons, rectangles, circles and freehand shapes.',
      'Vertices, holes and parts can be edited, with undo and redo.',
      'Snapping finds vertices, edges, midpoints and intersections.',
      'Borders are traced along existing features, with or without an offset.',
      'Distances and angles can be typed while drawing.',
      'Edits are staged until you save or discard them.',
    ],
  },
  {
    version: '1.4',
    date: 'April 2026',
    title: 'The map',
    summary: 'Spatial objects of the session appear on an interactive map.',
    highlights: [
      'One click sends a layer to the spatial editor.',
      'A click on a feature shows its attributes.',
      'The map and the data viewer share one selection.',
      'The contents list orders, hides and removes layers.',
      'The map can start at an extent of your own.',
    ],
  },
  {
    version: '1.3',
    date: 'March 2026',
    title: 'Data viewer',
    summary: 'Data frames, matrices and vectors open in tabs and can be edited there.',
    highlights: [
      'The grid scrolls through large tables and loads only what is in view.',
      'Columns can be sorted, resized and reordered.',
      'Every edit of a cell, row or column leaves its R code in the console.',
      'New columns are computed from formulas.',
      'A dialog creates data frames from scratch.',
    ],
  },
  {
    version: '1.2',
    date: 'March 2026',
    title: 'The workspace',
    summary: 'Panels show what the R session holds and what it can do.',
    highlights: [
      'The environment panel lists, renames, copies, moves and removes objects.',
      'The packages panel loads, installs and updates packages.',
      'R documentation and vignettes are searched and read beside the code.',
      'Ten colour themes dress the whole window.',
    ],
  },
  {
    version: '1.1',
    date: 'March 2026',
    title: 'First light',
    summary: 'An editor and a console on top of your own R installation.',
    highlights: [
      'Scripts open in tabs, with completion that knows the session.',
      'A key runs the current statement, a selection or the whole script.',
      'Plots appear in a pane with their history.',
    ],
  },
]

/**
 * Taken from the first entry, so the number in the settings window and the entry marked as current
 * in the history cannot drift apart: with 1.8 on top, both follow it. The history's type demands
 * at least one release, which is why this index needs no check for undefined, and an emptied list
 * fails to compile instead of showing a blank version. The comparison in the history dialog is
 * between strings, so 1.8 and 1.8.0 would count as different versions.
 */
export const APP_VERSION = VERSION_HISTORY[0].version
