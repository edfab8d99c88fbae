import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { build, loadConfigFromFile } from 'vite'

/** Builds a page of this folder with the settings of the real one, and runs `measure` in a fresh browser. */
export const inBrowser = async (name: string, measure: (page: Page) => Promise<void>) => {
  const root = resolve(import.meta.dirname, '../..')
  const folder = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const file = join(root, 'vite.config.ts')
  const { config } = (await loadConfigFromFile({ command: 'build', mode: 'production' }, file))!
  await build({
    ...config,
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      ...config.build,
      // Replaces the entries of the real page.
      rolldownOptions: {},
      outDir: folder,
      lib: {
        entry: join(root, 'tools/bench', name),
        formats: ['iife'],
        name: 'page',
        fileName: 'page',
        cssFileName: 'page',
      },
    },
  })
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
    await page.setContent('<!doctype html><html lang="pt-BR"><body>')
    await page.addStyleTag({ path: join(folder, 'page.css') })
    await page.addScriptTag({ path: join(folder, 'page.iife.js') })
    await measure(page)
  } finally {
    await browser.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
