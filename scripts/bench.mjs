import { run } from './setup/system.mjs'
import { setUp } from './setup.mjs'

await setUp({ tests: true })
// Further arguments choose benches by their file names: npm run bench -- map
process.exitCode = run('npm', ['exec', '--', 'vitest', 'run', '--project=bench', ...process.argv.slice(2)]) ? 0 : 1
