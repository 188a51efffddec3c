import { currentPackagesEnv } from './setup/r-packages.mjs'
import { run } from './setup/system.mjs'
import { setUp } from './setup.mjs'

await setUp({ tests: true })

/** @type {[title: string, command: [program: string, ...args: string[]], env?: Record<string, string>][]} */
const STEPS = [
  ['Types, lint and format', ['npm', 'run', '--silent', 'check']],
  ['Build', ['npm', 'run', '--silent', 'build']],
  ['R session server', ['Rscript', 'r/tests/run.R']],
  [
    'Databases and rasters with current packages',
    ['Rscript', 'r/tests/run.R', 'database|raster'],
    currentPackagesEnv(),
  ],
  ['Modules and the whole application', ['npm', 'exec', '--', 'vitest', 'run', '--project=unit', '--project=app']],
]

// Every step runs, so that one run tells of all that is wrong.
const failed = STEPS.filter(([title, [program, ...args], env]) => {
  console.log(`\n== ${title}`)
  return !run(program, args, { env })
})
for (const [title] of failed) console.error(`Failed: ${title}`)
process.exitCode = failed.length > 0 ? 1 : 0
