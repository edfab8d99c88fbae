import { resolve } from 'node:path'
import { defineConfig } from 'vite'

const root = resolve(import.meta.dirname, '../..')

/**
 * The service as one file for Node, with its packages: hundreds of small files would take most of the start's time. What
 * reads documents runs in threads of its own, and so is a second one.
 */
export default defineConfig({
  root,
  // The database's own code for this machine can't be part of it.
  ssr: { noExternal: true, external: ['libsql'] },
  build: {
    ssr: true,
    rolldownOptions: { input: ['main.ts', 'knowledge/reader.ts'].map(name => resolve(root, 'service', name)) },
    outDir: resolve(root, 'dist/service'),
    emptyOutDir: true,
    target: 'node20',
  },
})
