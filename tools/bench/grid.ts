import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { chromium } from 'playwright-core'
import { build } from 'vite'

const MANY = 5000

/** The grid of a person with thousands of threads, beside plain markup of the same cards in the same page. */
export default async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const root = resolve(import.meta.dirname, '../..')
  await build({
    configFile: join(root, 'vite.config.ts'),
    root,
    logLevel: 'error',
    build: {
      outDir: folder,
      emptyOutDir: true,
      lib: {
        entry: join(root, 'tools/bench/grid-page.ts'),
        formats: ['iife'],
        name: 'bench',
        fileName: 'bench',
        cssFileName: 'bench',
      },
    },
  })
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    await page.setContent('<!doctype html><html lang="pt-BR"><body>')
    await page.addStyleTag({ path: join(folder, 'bench.css') })
    await page.addScriptTag({ path: join(folder, 'bench.iife.js') })
    const times: Record<string, number> = await page.evaluate(
      many => (window as unknown as { grid(many: number): Promise<Record<string, number>> }).grid(many),
      MANY,
    )
    const plain = times['innerHTML of the same cards']
    console.log(`The grid with ${MANY} threads`)
    console.table(
      Object.entries(times).map(([what, time]) => ({
        what,
        work: `${time.toFixed(1)} ms`,
        'against innerHTML': (time / plain).toFixed(2),
      })),
    )
  } finally {
    await browser.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
