import { availableParallelism } from 'node:os'
import { defineConfig, mergeConfig } from 'vitest/config'
import { LongestFirst } from './tools/longest-first.ts'
import build from './vite.config.ts'

const journeys = {
  globalSetup: 'tools/ready.mjs',
  // After the others: browsers want the machine for themselves.
  sequence: { groupOrder: 1 },
  // The page draws in its next frame, so what it shows is waited for.
  expect: { poll: { timeout: 30_000 } },
  // At least four, even on a small machine, since a browser mostly waits.
  maxWorkers: Math.max(4, Math.floor(availableParallelism() * 0.75)),
}

export default mergeConfig(
  build,
  defineConfig({
    test: {
      root: import.meta.dirname,
      sequence: { sequencer: LongestFirst },
      // Only to end a test that hangs: on a busy machine, any test may take many times as long as alone.
      testTimeout: 300_000,
      hookTimeout: 120_000,
      onConsoleLog: log => !log.includes('Lit is in dev mode'),
      projects: [
        {
          extends: true,
          test: {
            name: 'unit',
            include: ['{common,page,service,desktop,tools}/**/*.test.ts'],
            setupFiles: 'tools/patience.ts',
            expect: { poll: { timeout: 60_000 } },
          },
        },
        {
          extends: true,
          test: { ...journeys, name: 'journeys', include: ['journeys/**/*.test.ts'], exclude: ['journeys/copies/**'] },
        },
        {
          extends: true,
          test: {
            ...journeys,
            name: 'copies',
            // Tests of what several copies of the service have to agree on, and the journeys that depend on it.
            include: ['journeys/copies/*.test.ts', 'journeys/{rooms,guests,sync,console,limits}.test.ts'],
            env: { VELMORA_COPIES: '2' },
          },
        },
      ],
    },
  }),
)
