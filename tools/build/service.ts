import { resolve } from 'node:path'
import { defineConfig } from 'vite'

const root = resolve(import.meta.dirname, '../..')

/** The service as one file for Node, with its packages: hundreds of small files would take most of the start's time. */
export default defineConfig({
  root,
  // The database's own code for this machine can't be part of it.
  ssr: { noExternal: true, external: ['libsql'] },
  build: {
    ssr: resolve(root, 'service/main.ts'),
    outDir: resolve(root, 'dist/service'),
    emptyOutDir: true,
    target: 'node20',
  },
})
