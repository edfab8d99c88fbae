import { resolve } from 'node:path'
import { defineConfig } from 'vite'

const root = resolve(import.meta.dirname, '../..')

/**
 * The programs for Node with their entry files: the reader of documents runs in worker threads, and `guard.ts` as a process of
 * its own.
 */
const PROGRAMS: Record<string, string[]> = {
  service: ['main.ts', 'knowledge/reader.ts'],
  desktop: ['main.ts', 'guard.ts'],
}

/** Bundles a program, named by Vite's mode, with its packages: loading hundreds of small files would slow down the start. */
export default defineConfig(({ mode }) => ({
  root,
  // Native code can't be bundled.
  ssr: { noExternal: true, external: ['libsql', '@napi-rs/keyring'] },
  build: {
    ssr: true,
    rolldownOptions: {
      checks: { bundlerTimings: false },
      input: PROGRAMS[mode].map(name => resolve(root, mode, name)),
    },
    outDir: resolve(root, 'dist', mode),
    emptyOutDir: true,
    target: 'node20',
  },
}))
