import { resolve } from 'node:path'
import { defineConfig } from 'vite'

const root = resolve(import.meta.dirname, '../..')

/** The service as one file for Node; its packages stay in node_modules. */
export default defineConfig({
  root,
  build: {
    ssr: resolve(root, 'service/main.ts'),
    outDir: resolve(root, 'dist/service'),
    emptyOutDir: true,
    target: 'node20',
  },
})
