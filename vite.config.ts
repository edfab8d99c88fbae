import { availableParallelism } from 'node:os'
import { resolve } from 'node:path'
import { defineConfig } from 'vitest/config'
import { contract } from './tools/build/contract.ts'
import { icons } from './tools/build/icons.ts'
import { offline } from './tools/build/offline.ts'
import { packed } from './tools/build/packed.ts'
import { words } from './tools/build/words.ts'
import { LongestFirst } from './tools/longest-first.ts'

const journeys = {
  // After the others: browsers want the machine for themselves.
  sequence: { groupOrder: 1 },
  testTimeout: 300_000,
  // The page draws in its next frame, so what it shows is waited for.
  expect: { poll: { timeout: 30_000 } },
  hookTimeout: 120_000,
  // A browser mostly waits.
  maxWorkers: Math.max(4, Math.floor(availableParallelism() * 0.75)),
}

/** On a busy machine the build's own times would be the first thing that a start prints. */
const checks = { bundlerTimings: false }

/** The page's build and the tests. The two programs' builds stand in tools/build/program.ts. */
export default defineConfig({
  root: resolve(import.meta.dirname, 'page'),
  plugins: [contract(), icons(), words(), offline(), packed()],
  build: {
    rolldownOptions: {
      checks,
      input: ['index.html', 'coop-guest.html', 'mcp-oauth.html', 'side/thread.html'].map(name =>
        resolve(import.meta.dirname, 'page', name),
      ),
    },
    outDir: resolve(import.meta.dirname, 'dist/page'),
    emptyOutDir: true,
    target: 'es2022',
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 1000,
  },
  worker: { format: 'es', rolldownOptions: { checks } },
  test: {
    root: import.meta.dirname,
    sequence: { sequencer: LongestFirst },
    onConsoleLog: log => !log.includes('Lit is in dev mode'),
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['{common,page,service,desktop,tools}/**/*.test.ts'], testTimeout: 90_000 },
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
          // What the copies of the service have to agree on, and what shows it to people.
          include: ['journeys/copies/*.test.ts', 'journeys/{rooms,guests,sync,console,limits}.test.ts'],
          env: { VELMORA_COPIES: '2' },
        },
      },
    ],
  },
})
