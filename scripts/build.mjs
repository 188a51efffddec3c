import { mkdirSync, readdirSync, realpathSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join, relative, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

const ROOT = fileURLToPath(new URL('..', import.meta.url))

const DIST = resolve(process.env.TERVIK_DIST ?? join(ROOT, 'dist'))
/** The built shell: `node` runs it. */
export const SHELL_MAIN = join(DIST, 'shell', 'main.js')

const BUILD_SETTINGS = ['package-lock.json', 'vite.config.ts', 'scripts/build.mjs']

/**
 * Each target is built into the folder of its name, and again when one of its sources is newer.
 * @typedef {{ name: string, sources: string[], config: () => import('vite').InlineConfig }} Target
 * @type {Target[]}
 */
const TARGETS = [
  { name: 'ui', sources: ['ui'], config: () => ({}) },
  {
    name: 'chooser',
    sources: ['shell/platform', 'ui/core'],
    config: () => ({ root: join(ROOT, 'shell/platform/chooser/page') }),
  },
  {
    name: 'preload',
    sources: ['shell'],
    config: () => ({
      root: join(ROOT, 'shell'),
      build: {
        lib: {
          entry: 'platform/chromium/page/preload.ts',
          formats: ['iife'],
          name: 'preload',
          fileName: () => 'preload.js',
        },
      },
    }),
  },
  {
    name: 'shell',
    sources: ['shell', 'scripts/browser.mjs', 'scripts/user-data.mjs'],
    config: () => ({
      root: join(ROOT, 'shell'),
      // The R server is used where it lies, so the shell must find its way back from any output folder.
      define: { PATH_TO_RESOURCES: JSON.stringify(relative(realpathSync(join(DIST, 'shell')), ROOT)) },
      ssr: { noExternal: true },
      build: { ssr: 'main.ts', rolldownOptions: { output: { entryFileNames: 'main.js' } } },
    }),
  },
]

/** @param {Target} target */
const stampOf = (target) => join(DIST, `.${target.name}-built`)

/**
 * A folder's own time counts too: it tells of deleted files.
 * @param {string} path
 * @returns {number}
 */
function lastChange(path) {
  const status = statSync(path, { throwIfNoEntry: false })
  if (!status?.isDirectory()) return status?.mtimeMs ?? 0
  const sources = readdirSync(path).filter((name) => !name.endsWith('.test.ts'))
  return Math.max(status.mtimeMs, ...sources.map((name) => lastChange(join(path, name))))
}

/** @param {Target} target */
function isStale(target) {
  const builtAt = lastChange(stampOf(target))
  return [...target.sources, ...BUILD_SETTINGS].some((source) => lastChange(join(ROOT, source)) >= builtAt)
}

/** @param {Target[]} targets */
async function buildTargets(targets) {
  if (targets.length === 0) return
  const vite = await import('vite')
  // Under a test runner NODE_ENV is "test", which would bring React's slow development build.
  const { NODE_ENV } = process.env
  process.env.NODE_ENV = 'production'
  try {
    for (const target of targets) await buildTarget(vite, target)
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV
    else process.env.NODE_ENV = NODE_ENV
  }
  writeFileSync(join(DIST, 'package.json'), '{ "type": "module" }\n')
}

/**
 * @param {typeof import('vite')} vite
 * @param {Target} target
 */
async function buildTarget(vite, target) {
  const startedAt = new Date()
  const outDir = join(DIST, target.name)
  const stamp = stampOf(target)
  mkdirSync(outDir, { recursive: true })
  rmSync(stamp, { force: true })
  const common = { configFile: join(ROOT, 'vite.config.ts'), logLevel: 'warn', build: { outDir, emptyOutDir: true } }
  await vite.build(vite.mergeConfig(common, target.config()))
  writeFileSync(stamp, '')
  // A source saved while the build ran must count as newer.
  utimesSync(stamp, startedAt, startedAt)
}

export const build = () => buildTargets(TARGETS)

export const isBuildStale = () => TARGETS.some(isStale)

export const buildIfStale = () => buildTargets(TARGETS.filter(isStale))

if (process.argv[1] && realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) await build()
