import { resolve } from 'node:path'
import { defineConfig } from 'vite'

const root = resolve(import.meta.dirname, '../..')

/** The programs for Node, with the files that they begin with. What reads documents runs in threads of its own, and what
 * outlives the desktop as a process. */
const PROGRAMS: Record<string, string[]> = {
  service: ['main.ts', 'knowledge/reader.ts'],
  desktop: ['main.ts', 'guard.ts'],
}

/**
 * A program as one file, with its packages: hundreds of small files would take most of the start's time. Vite's mode says
 * which one.
 */
export default defineConfig(({ mode }) => ({
  root,
  // The code that packages have for each kind of machine can't be part of it.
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
