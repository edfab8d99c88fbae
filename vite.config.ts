import { resolve } from 'node:path'
import { defineConfig } from 'vite'
import { compress } from './tools/build/compress.ts'
import { limitHover } from './tools/build/hover.ts'
import { icons } from './tools/build/icons.ts'
import { offline } from './tools/build/offline.ts'
import { removeSchemas } from './tools/build/remove-schemas.ts'
import { words } from './tools/build/words.ts'

/** Switches off a warning about slow plugins. On a busy machine, it would be the first thing that a start prints. */
const checks = { bundlerTimings: false }

/** The oldest browsers that the page runs in. The README names them too. */
const BROWSERS = ['chrome131', 'edge131', 'firefox133', 'safari18.2', 'ios18.2']

/** The page's build. The two programs' builds stand in tools/build/program.ts. */
export default defineConfig({
  root: resolve(import.meta.dirname, 'page'),
  plugins: [removeSchemas(), icons(), words(), offline(), compress()],
  css: { postcss: { plugins: [limitHover()] } },
  build: {
    rolldownOptions: {
      checks,
      input: ['index.html', 'coop-guest.html', 'mcp-oauth.html', 'side/thread.html'].map(name =>
        resolve(import.meta.dirname, 'page', name),
      ),
    },
    outDir: resolve(import.meta.dirname, 'dist/page'),
    emptyOutDir: true,
    // The browsers of the last two years. page/kernel/old-browsers.ts has substitutes for what some of them lack.
    target: BROWSERS,
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 1000,
  },
  worker: { format: 'es', rolldownOptions: { checks } },
})
