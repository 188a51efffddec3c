import type { GuidePanelId } from './panels'

/** The guide's pages, in the markup that `parseGuide` reads. */
export const GUIDE_TEXT: Record<GuidePanelId, string> = {
  editor: `
The code editor is the large area in the middle of the window. Here you write scripts: R commands kept in a file, so
that you can run them again tomorrow or hand them to a colleague.

Your code is coloured as you type. Texts, numbers, comments and function names each have their own colour, which makes
a missing quote easy to spot.

# Running code

- **Ctrl+Enter** runs the statement that starts on the cursor's line, however many lines it takes, and moves on.
- With code selected, **Ctrl+Enter** runs that. So does **Shift+Enter**, which otherwise runs just the cursor's line.
- **Run All** runs the whole script from top to bottom.

# Working with files

- Every script has its own **tab**. The **+** button beside the tabs starts a new one. When there are more tabs than fit,
  the mouse wheel moves them.
- **Ctrl+S** saves. For a new script you are asked where the file should go.
- **Open File** in the toolbar opens a script from your computer.
- A star after a tab's name means that it has changes you haven't saved.
- R starts in your **home folder**. A script with relative paths begins with {setwd("~/my-project")}.
- For a tree of your files, press **Toggle Database Connections** in the toolbar and choose a folder under
  **Workspace**.

# Tips

- Drag the **divider** between the editor and the console to give either more room.
- Click a tab to switch to it. Each one keeps its place and its own undo history.
- Names are suggested while you type, and **Ctrl+Space** asks for them. **Tab** or **Enter** takes the marked one.
- **Enter** ends the line instead after an opening bracket, a new name as in {-> result}, or a word that already means
  something, unless you have asked for the list or moved in it. The console does the same.`,

  console: `
The console, under the editor, shows what happens when code runs: the command itself, then whatever R prints.

Think of it as a *conversation* with R. You say something, R answers, and everything said so far stays there to be read.

# Typing commands

The line at the bottom begins with the prompt {>}. Type a command such as {1 + 1} and press **Enter** to run it. For a
command of several lines, break the line with **Shift+Enter**.

# Earlier commands

Press **Up** to bring back what you ran before and **Down** to go forward again. Code from the editor and from the
panels comes back too, ready to be changed and run again.

# Reading the output

- **Commands** stand after the prompt, in the accent colour.
- **Results** are in the ordinary text colour.
- **Errors**, warnings and R's messages are red. They usually name the thing to fix.
- **Notes** from Tervik itself are grey.

# Tips

- The console follows the newest line by itself. Scroll up to read back; any text can be selected and copied.
- {options(width = 160)} lets tables use a wide console.
- {?mean} prints its page here. **Help**, in the toolbar, finds the same page formatted.
- If a command takes too long, right-click the dot at the console's top right and choose **Kill process**. Code that
  waits behind it isn't run either.
- If R still goes on, click the marked R in **Settings** under **R Backend**. That starts R anew, without its objects.`,

  environment: `
The environment is everything R holds at this moment. Run {x <- 42} or {city <- "Tartu"} and the new object appears in
the list, with its kind and size.

Open it with the **Toggle Environment** button in the toolbar.

# What you will find

- **Values**: numbers, texts and vectors of them.
- **Data frames**: tables of rows and columns.
- **Lists**: containers that can hold anything, even other lists.
- **Spatial objects**: data with a place on the map.
- **Functions**: pieces of code with a name.

# Looking at an object

Right-click a table or a vector and choose **View/Edit** to open it in a viewer tab, where you can read and change
its cells. A function opens as code.

# Global and package environments

Your own objects live in the **global environment**. Every loaded package has an environment too; the eye at the top
of the panel shows or hides them.

# Tips

- Objects live in memory and are gone when R restarts. Save a **project** to keep them: its menu is at the right end
of the toolbar.
- Any other object that is missing was removed, renamed, or is hidden by the eye or the search. Running its line in your
script makes it anew.
- Large data frames open quickly: the viewer fetches only the rows you are looking at.`,

  packages: `
Packages teach R new things: {sf} reads and analyses map data, {ggplot2} draws charts, {dplyr} reshapes tables. There
are thousands more, and they are free.

Open the list with the **Toggle Packages** button in the toolbar.

# Installing

Packages come from **CRAN**, R's public archive. You install a package *once* per computer.

- Choose **Install package** in the packages panel.
- Type the package's name and press **Enter**, then **Install**.
- Follow the progress in the console. The packages it depends on come with it.

# Loading

An installed package must be **loaded** in every session that uses it: tick it in the list, or write
{library(sf)} at the top of your script. The ticks show which packages are loaded now.

# Looking after packages

- **Unload** a package by clearing its tick. It stays installed.
- Right-click it and choose **Update package** to fetch a newer version.
- **Remove package**, in the same menu, deletes it from your computer.

# Library paths

A **library** is a folder of installed packages, and the list is grouped by library. Add a library path to use the
packages in another folder, or to install where you are allowed to write.`,

  spatial: `
Geographic data is data with a place: bus stops, hiking trails, the outlines of countries, the height of the ground.
The spatial editor puts it on a map.

Open it with the **Toggle Spatial Editor** button in the toolbar.

# Kinds of data

The map shows **sf** objects, which are tables with a shape in every row, and **terra** rasters, which are grids of
values. Shapes come in three kinds:

- **Points** for single places, such as shops or trees.
- **Lines** for roads, rivers and routes.
- **Polygons** for areas, such as lakes or districts.

# Exploring the map

Right-click a spatial object in the environment and choose **Send to spatial editor**. It becomes a layer of the map.

- Drag to move the map.
- Turn the mouse wheel to zoom.
- Click a shape to read its attributes.
- Hide, reorder, style and label layers under **Contents**, the button with the stack of layers. The last one lies on
  top.
- Switch on the legend and the north arrow under **Map Settings**.

# Editing shapes

1. Press **Edit** above the map and click a shape.
2. Drag its vertices, and press **Enter** when you are done. **Add another** draws a new shape.
3. Press **Save Edits**. Until then R keeps the old shapes, and the same dialog can discard your edits.

To draw new shapes into a layer of your session, open it with **View/Edit** and press **Add Feature**. A layer in a
database takes no new ones. {sf::st_write(parks, "parks.gpkg")} saves what you have drawn to a file.

# Exporting the map

**Export** above the map saves what you see as a picture. It can also write a {tmap} or {ggplot2} script that draws the
same view, with a title, legend, compass and scale bar of your choice.

# Quick operations

- **Buffer** draws a zone of a given width around each shape.
- **Clip** keeps only what lies inside an area.
- **Dissolve** merges neighbouring shapes into one. All three are in the **Toolbox**.

# Tips

- A **coordinate reference system** says what the coordinates mean. Data without one can't be placed reliably.
- To change it, reproject in the console: {sf::st_transform(x, 4326)} gives longitude and latitude.`,

  plotting: `
Every plot that your R code draws is captured and shown in the plotting panel.

It opens by itself with the first plot, or with the **Toggle Plotting Preview** button in the toolbar.

# How plots get here

There is nothing to set up and no extra code to write. Run {plot(cars)} or {hist(rnorm(100))} in the editor or the
console and the picture appears.

# Earlier plots

The newest plot is shown first. The **arrows** in the panel's header step back through the earlier ones, and forward
again.

# Building a chart

1. Press **Create chart** in the panel's header and choose a dataset.
2. Drag variables onto **X Axis**, **Y Axis**, **Colour** and the other slots. A click puts one into the next free slot.
3. Choose the kind of each layer; a star marks those that suit your variables. **Add Layer** stacks up to four.
4. Set titles under **Labels** and the look under **Theme**. A theme of another package needs that package installed.
5. **Run & Add to Plots** draws the chart and leaves its {ggplot2} code in the console; **Copy** takes it to a script.

# Exporting

- Press **Export plot** in the panel's header.
- Choose **PNG** or **JPG** for slides and web pages.
- Choose **PDF** for print: it stays sharp at any size.
- Set the **width**, **height** and **resolution** before you save.

# Tips

- For polished charts, try the {ggplot2} package.
- For a map you can move around in, use the **Spatial Editor**.`,

  ai: `
The assistant is a chat panel for help with R. It can explain code, suggest code and help you make sense of an error.

Open it with the **AI Assistant** button in the toolbar.

# Choosing a model

1. In **Settings**, under **AI Assistant**, choose a provider: a cloud service, which needs your key, or a model server
that you run yourself.
2. Pick the model with the button at the top of the panel. The gauge beside it shows how much of the model's context
window the conversation takes.

To use another model of a cloud service, pick any of its models, close Tervik and replace that model's id in
{ai-preferences.json}. The file lies in the settings folder: {~/.config/tervik} on Linux.

# What to ask

Ask in your own words, as you would ask a colleague:

- "How do I keep only the rows from 2020?"
- "What does this error mean?"
- "Explain this code line by line."
- "Draw a bar chart of sales by region."

# Help with spatial analysis

- "Which schools lie within 500 metres of a park?"
- "How do I join this table to my district polygons?"
- "Which coordinate system should I measure areas in?"

# What is sent to the provider

With every message the provider gets:

- The **conversation** so far.
- The name, class and size of **each of your objects**, with a table's columns and a vector's first values.
- The last 25 entries of the **console**.
- The **first five rows** of every table in memory that your message names.
- In autopilot, what the model's code **prints**.

Keys stored in Settings are masked in what comes from your session. Other secrets are not, nor is anything you type into
a message. With a model server on your own machine, Tervik sends none of this anywhere else.

# Autopilot

With **Autopilot** on, the model runs R code in your session without asking, and reads the result. Every run stands in
the console.

- Its code can do **whatever yours can**: change or delete objects and files, read your data and reach the network.
There is no undo, so save your project first.
- **Stop**, or switching Autopilot off, ends the reply, and no further code runs. Code that is already running goes on
until you interrupt it in the console.
- Starting or opening a project stops the reply too. Autopilot is off whenever Tervik starts.

# Tips

- Type {[} to pick one of your objects by name, as in {[roads]}.
- Read suggested code before you run it, and copy what works into your **script**.
- The chat lasts until you press **New** or close Tervik.`,

  toolbox: `
The toolbox holds ready-made tools for tables, vector layers and rasters. Each is a short form: choose your data, fill in
a few fields and run it.

Open it with the **Toolbox** button in the toolbar.

# Kinds of tools

- **Tables**: filter, sort, join, summarize and reshape; clean up types and text.
- **Buffer**: everything within 200 metres of a road.
- **Clip**: only the rivers inside one county.
- **Dissolve**: districts merged into one region.
- **Overlay**: where two layers meet, differ or add up.
- **Rasters**: reproject, mask, calculate, derive slopes, summarize by zone.

# Chaining tools

Press **Pipe →** and choose the next tool: in a **pipeline** each works on the result of the one before. Filter the
roads, buffer them and dissolve the buffers, all in one run. Tools with two inputs, such as Clip, and the raster tools
run on their own.

# Tips

- **Search tools** finds a tool by its name. In the list, **Up** and **Down** move and **Enter** chooses.
- Choose the dataset and the columns before you press **Run**. Until then the code has stand-ins such as {sf1} and {col}.
- The tools write **real R code**. You see it in the console and can copy it into a script.
- With rows selected on the map or in the data viewer, a tool uses **only those**, unless you untick that. **Select by
query** in the data viewer selects them by their values or their place.
- Results become objects in the environment. Where the output name is the input's own, they replace it.
- A tool can only use data that is already loaded in R.`,

  loaddata: `
This dialog brings a file into R: choose the file, check its columns, name the result. The R code that reads it appears
in the console, ready for a script.

Open it with the **Load Data** button in the toolbar, or with **Load file…** on a file in the databases panel.

# Files it reads

- **Delimited text**: CSV, TSV and other separators.
- **Spreadsheets** from Excel and OpenDocument. The latter need the package {readODS}.
- **JSON**, **SAS**, **SPSS** and **Stata** files; **Parquet** and **Feather** with the package {arrow}.
- **Map data**: Shapefile, GeoJSON, KML, GeoPackage and others, and rasters such as GeoTIFF.

# The columns

**Preview Columns** lists the columns and their types, judged by the first 10,000 rows. If they look wrong, change the
delimiter, the encoding, the rows to skip, the sheet or the layer, and press **Refresh Columns**. Then you can:

- Leave a column out, with the eye before its name.
- Give it another type. Choose **character** or **factor** for codes such as 02134: as numbers they lose their zero.
- Replace its values by a formula, or add a column: {log(height)}.

# Tips

- Only dates that begin with their year can be cast. For others write a formula: {as.Date(day, "%d/%m/%Y")}.
- Rows that R would misread stop the load, which names their line. A lone double quote is a common cause.
- If letters arrive as codes, as in {Z<fc>rich}, load the file again with the encoding **Latin-1**.
- Ids with too many digits for R's numbers arrive as text.
- A raster has no preview and opens no tab. Add it to the map in the Spatial Editor.
- A very large file takes a while and has to fit into your computer's memory.`,

  connector: `
The data connector pulls data from the web straight into R. It shows the R code it will run, and opens the result.

Open it with the **Data Connector** button in the toolbar.

# Sources

Under **Browse Sources**, choose a source and a dataset, fill in the form and press **Load**. Sources marked **LIVE** are
searched as you type: Kaggle, FRED and the open data portals of New York, Chicago and Canada.

Each source needs the R package named in its code's first line. Some need a key, which you enter under **Settings**.

# A Kaggle dataset

It takes an account at Kaggle and an API key, which you make on your account's page there.

1. Enter your Kaggle user name and the key in **Settings** under **Data API Keys**.
2. Open **Kaggle** under **Browse Sources**, search, and choose a dataset. Its reference, as in {owner/dataset}, stands
in the code.
3. The dataset's archive is downloaded once, and its files are listed.
4. Tick the files you want and press **Load**. Each becomes an object of its own.

# Web services

**Web APIs** browses open-data portals, map servers, image services and statistical services.

1. Choose the kind of service, then a server. **Add server** keeps one of your own in the list.
2. Work down the pickers to the dataset or layer you want.
3. For a table or a layer, add filters and press **Run preview** to see its first rows. For a raster, choose an extent
and a resolution.
4. Name the variable and press **Load**. A table opens in a tab, a raster on the map.

A row must match all filters, except that SDMX adds up the codes of one dimension, and a date stands for its whole day.
Some servers ignore a filter; the import from an **OGC API** or **STAC** server then stops and names it.
The **Row limit** is the most rows that are imported; for SDMX it counts the latest observations of each series, and
Macrostrat always sends all it finds. When a server stops short of the limit although more rows may match, the console
warns you.

# A request of your own

Under **Manual**, describe one request: its address, a header and query parameters. The answer may be JSON, CSV or
GeoJSON. A GeoTIFF is read where it lies, piece by piece.

# Tips

- Keys and header values show as asterisks in the code and in the console. Never put them into a script.
- OpenStreetMap and daily weather data arrive as a list of tables. The tab shows one; the environment has them all.`,
}
