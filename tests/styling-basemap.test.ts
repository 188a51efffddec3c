/*
 * Walks one MapTiler key through its life in a running application: typed into the basemap dialog,
 * sent with the style request, read back over the desktop bridge, and used again by a relaunched
 * application. In between, the user-data files and the shell's log are searched for it.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { hasKeyring, startKeyring } from './support/keyring'
import { cutOffProviders, MapDriver, STAND_IN_COLOR, standInProviders } from './support/map'
import { StyleDialogs } from './support/styling'

const KEY = 'a-key-for-the-stand-in'

/**
 * Searches the raw bytes, so it finds a text only where it is stored as plain UTF-8. Gives bare
 * file names without their folders.
 */
const filesHolding = ({ userData }: App, text: string) =>
  readdirSync(userData, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).includes(text))
    .map(({ name }) => name)

test.skipIf(!hasKeyring)('a keyed basemap asks for its key, which survives a restart and is in no file', async () => {
  const app = await launchApp({ env: await startKeyring() })
  onTestFinished(() => app.close())
  const [map, styles] = [new MapDriver(app), new StyleDialogs(app)]
  await cutOffProviders(app)
  await map.open()
  const drawsWithKey = async (asked: string[]) => {
    await expect.poll(() => asked).toContain(`https://api.maptiler.com/maps/topo-v2/style.json?key=${KEY}`)
    await expect.poll(() => map.pixel([0, 20])).toEqual(STAND_IN_COLOR)
  }
  const asked = await standInProviders(app, KEY)
  await map.button('Change basemap').click()
  const provider = styles.section('MapTiler')
  const field = provider.getByPlaceholder('Enter MapTiler API key')
  // Blanks alone must not count as a key, so both the card and Connect stay disabled.
  await field.fill('  ')
  for (const name of ['Topo MapTiler', 'Connect']) {
    expect(await provider.getByRole('button', { name }).isDisabled()).toBe(true)
  }
  // The blanks around the key have to be trimmed: the request address and the stored secret are
  // compared with the bare key below.
  await field.fill(` ${KEY} `)
  expect(await field.getAttribute('type')).toBe('password')
  await styles.press('Connect', provider)
  await provider.getByText('Connected').waitFor()
  expect(await styles.dialog.getByRole('button', { name: 'Dark Mapbox' }).isDisabled()).toBe(true)
  await styles.press('Topo MapTiler')
  await drawsWithKey(asked)

  await expect.poll(() => app.page.evaluate(() => desktopBridge.secrets.readAll())).toEqual({ maptiler: KEY })
  await app.page.getByRole('button', { name: 'Toggle Spatial Editor' }).click()
  await app.quit()
  // Finding the basemap's id shows that the search works and the choice is on disk, which gives
  // the empty result for the key its meaning.
  expect(filesHolding(app, 'maptiler-topo')).toContain('basemap.json')
  expect(filesHolding(app, KEY)).toEqual([])
  expect(app.log).not.toContain(KEY)

  await app.relaunch()
  // The relaunch brings another page and browser connection, so the providers' answers are set up
  // anew before the map opens.
  const askedAgain = await standInProviders(app, KEY)
  await map.open()
  await drawsWithKey(askedAgain)
  expect(app.errors).toEqual([])
})
