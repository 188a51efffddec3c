/*
 * Splits the tests into three Vitest projects that run one after another by rising group order:
 * unit tests, then application tests, then benchmarks, whose files run one at a time. The last two
 * share a global setup and wide time limits. Imports resolve through the same alias list as the
 * Vite build.
 */
import { availableParallelism } from 'node:os'
import { defineConfig } from 'vitest/config'
import { alias } from './vite.config.js'

// Time limits only catch what hangs, so they are wide enough for a busy machine with two cores.
const withApplication = {
  globalSetup: ['tests/support/global-setup.ts'],
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000, interval: 50 } },
}

/**
 * `extends: true` hands the alias list to each project. `withApplication` has to be spread first
 * because later keys win: bench raises both timeouts to 600 seconds yet keeps the 30-second poll.
 * For app, 6 available cores give 3 workers, 2 still give 2, and 16 stop at 4.
 */
export default defineConfig({
  resolve: { alias },
  test: {
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{ui,shell,scripts}/**/*.test.ts'],
          testTimeout: 30_000,
          hookTimeout: 30_000,
          expect: { poll: { timeout: 10_000, interval: 20 } },
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        test: {
          ...withApplication,
          name: 'app',
          include: ['tests/*.test.ts'],
          // Each worker runs a browser and an R.
          maxWorkers: Math.max(2, Math.min(4, Math.floor(availableParallelism() / 2))),
          sequence: { groupOrder: 1 },
        },
      },
      {
        extends: true,
        test: {
          ...withApplication,
          name: 'bench',
          include: ['bench/*.bench.ts'],
          testTimeout: 600_000,
          hookTimeout: 600_000,
          fileParallelism: false,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
