import { run } from './setup/system.mjs'
import { setUp } from './setup.mjs'

/** @type {[title: string, program: string, ...args: string[]][]} */
const STEPS = [
  ['Types, lint and format', 'npm', 'run', '--silent', 'check'],
  ['Build', 'npm', 'run', '--silent', 'build'],
  ['R session server', 'Rscript', 'r/tests/run.R'],
  ['Modules and the whole application', 'npm', 'exec', '--', 'vitest', 'run', '--project=unit', '--project=app'],
]

setUp({ tests: true })

// Every step runs, so that one run tells of all that is wrong.
const failed = STEPS.filter(([title, program, ...args]) => {
  console.log(`\n== ${title}`)
  return !run(program, args)
})
for (const [title] of failed) console.error(`Failed: ${title}`)
process.exitCode = failed.length > 0 ? 1 : 0
