/** Holds the folders of the window to their floors: each imports only from those that stand before it here. */
import { readdirSync, readFileSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import { ROOT } from './setup/system.mjs'

const FLOORS = [
  ...['core', 'layers', 'styling', 'editing', 'export', 'map', 'import', 'toolbox', 'dataviewer', 'editor'],
  ...['plots', 'ai', 'panels', 'app'],
]
const UI = join(ROOT, 'ui')
const IMPORT = /(?:from|import|import\() ?'((?:@|\.\.?)\/[^']+)'/g

/** What has no floor, such as the page's entry, stands above all. @param {string} path */
function floorOf(path) {
  const floor = FLOORS.indexOf(relative(UI, path).split(sep)[0] ?? '')
  return floor < 0 ? FLOORS.length : floor
}

const upward = readdirSync(UI, { recursive: true, encoding: 'utf8' }).flatMap((name) => {
  // Tests may look at the whole house.
  if (!/\.tsx?$/.test(name) || /\.test\.|(^|[/\\])test-/.test(name)) return []
  const file = join(UI, name)
  const imported = [...readFileSync(file, 'utf8').matchAll(IMPORT)].map(([, path = '']) => path)
  const placeOf = (/** @type {string} */ path) =>
    resolve(path.startsWith('@') ? UI : join(file, '..'), path.replace('@/', ''))
  return imported.filter((path) => floorOf(placeOf(path)) > floorOf(file)).map((path) => `ui/${name} imports ${path}`)
})

if (upward.length > 0) {
  console.error(`These imports point upward, see ARCHITECTURE.md:\n${upward.join('\n')}`)
  process.exitCode = 1
}
