import { currentPackagesEnv } from './setup/r-packages.mjs'
import { run, runAside } from './setup/system.mjs'
import { setUp } from './setup.mjs'

await setUp({ tests: true })

/** @type {string[]} */
const failed = []

/**
 * Every step runs, so that one run tells of all that is wrong.
 * @param {string} title
 * @param {() => boolean | Promise<boolean>} passes
 */
async function step(title, passes) {
  console.log(`\n== ${title}`)
  if (!(await passes())) failed.push(title)
}

await step('Types, lint and format', () => run('npm', ['run', '--silent', 'check']))
await step('Build', () => run('npm', ['run', '--silent', 'build']))
// Each of the two keeps only one core busy.
const withCurrent = runAside('Rscript', ['r/tests/run.R', 'database|raster'], { env: currentPackagesEnv() })
await step('R session server', () => run('Rscript', ['r/tests/run.R']))
await step('Databases and rasters with current packages', withCurrent)
await step('Modules and the whole application', () =>
  run('npm', ['exec', '--', 'vitest', 'run', '--project=unit', '--project=app']),
)

for (const title of failed) console.error(`Failed: ${title}`)
process.exitCode = failed.length > 0 ? 1 : 0
