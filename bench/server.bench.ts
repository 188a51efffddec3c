/*
 * Compares the time of a listing from the R session server with a yardstick: for many objects the
 * bare R calls, for large data the same listing with ten rows. Both tests share one server and its
 * session, so each resets the session before it creates its own objects. The times become a ratio,
 * which depends less on the speed of the machine.
 */
import { afterAll, beforeAll, test } from 'vitest'
import { median, report, timeOf } from './figure'
import { type BareServer, startServer } from './server'

let server: BareServer

beforeAll(async () => {
  server = await startServer()
  // The first listing loads every object of the attached packages.
  await server.send('/env/list')
})

afterAll(() => server.stop())

/** What a listing has to ask R about each object of the search path, with nothing around it. */
const BARE_LISTING = `
  for (x in mget(ls(globalenv()), globalenv())) {
    list(class(x), object.size(x), length(x), dim(x), is.environment(x), is.list(x))
    if (is.atomic(x)) paste(format(x[seq_len(min(length(x), 5))]), collapse = " ")
    if (is.function(x)) paste(names(formals(x)), collapse = ", ")
    if (is.data.frame(x)) lapply(x, class)
  }
  for (name in search()[-1]) {
    for (x in mget(ls(name), as.environment(name))) list(class(x), is.environment(x))
  }`

const timeOfListing = () => timeOf(() => server.send('/env/list'), 5)

/**
 * 30 ms against 20 ms gives 1.5.
 */
const against = (ours: number, bare: number) => ({
  value: ours / bare,
  detail: `${ours.toFixed(0)} ms against ${bare.toFixed(0)} ms`,
})

test('listing many objects', async () => {
  await server.send('/session/reset', {})
  // Each turn adds five objects of different kinds, such as i1, n1, s1, f1 and d1, so 1,000 turns
  // give 5,000.
  await server.run(`for (i in 1:1000) {
    values <- list(i, runif(100), letters, function(a, b) a + b, data.frame(a = 1:10, b = "x"))
    list2env(setNames(values, paste0(c("i", "n", "s", "f", "d"), i)), globalenv())
  }`)
  // In turns, so that a busy moment of the machine meets both.
  const ours = []
  const bare = []
  for (let turn = 0; turn < 5; turn++) {
    ours.push(await timeOfListing())
    bare.push(await server.timeInR(BARE_LISTING, 3))
  }
  const figure = against(median(ours), median(bare))
  report({ name: 'listing 5,000 objects, against the bare R calls', limit: 2, unit: 'times', ...figure })
})

test('listing large data', async () => {
  // Both sizes create the same two objects, texts and table, so the ratio shows what the rows add
  // and not the number of objects.
  const timeWithRows = async (rows: number) => {
    await server.send('/session/reset', {})
    await server.run(
      `texts <- paste0("text ", 1:${rows}); table <- data.frame(id = 1:${rows}, texts, f = factor(texts))`,
    )
    return timeOfListing()
  }
  const small = await timeWithRows(10)
  const figure = against(await timeWithRows(1_000_000), small)
  report({ name: 'listing a million strings, against ten', limit: 2, unit: 'times', ...figure })
})
