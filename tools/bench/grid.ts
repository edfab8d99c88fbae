import { chromium } from 'playwright-core'
import { inBrowser } from './browser'
import { addThreads, signIn, THREAD_COUNT } from './person'
import { startService } from './service'

type GridPage = { grid(many: number): Promise<Record<string, number>> }

/** The work of the real page for the first letter of a search, including the browser's part, in ms: the median of seven. */
const measureFirstLetter = async () => {
  const service = await startService()
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, locale: 'pt-BR' })
    await signIn(page, service)
    await addThreads(page)
    await page.locator('#searchInput').focus()
    await page.waitForTimeout(3000)
    const client = await page.context().newCDPSession(page)
    await client.send('Performance.enable')
    const worked = async () => {
      await page.waitForTimeout(1000)
      const { metrics } = await client.send('Performance.getMetrics')
      return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value
    }
    const times: number[] = []
    for (const letter of 'pzvbuar') {
      const before = await worked()
      await page.keyboard.type(letter)
      times.push((await worked()) - before)
      await page.keyboard.press('Backspace')
    }
    return times.sort((a, b) => a - b)[3]
  } finally {
    await browser.close()
    await service.stop()
  }
}

/** Measures the grid with thousands of threads, against plain markup of the same cards. */
export default () =>
  inBrowser('grid-page.ts', async page => {
    const times = await page.evaluate(many => (window as unknown as GridPage).grid(many), THREAD_COUNT)
    times['the first letter in the real page, with all that follows'] = await measureFirstLetter()
    const plain = times['innerHTML of the same cards']
    console.log(`The grid with ${THREAD_COUNT} threads`)
    console.table(
      Object.entries(times).map(([what, time]) => ({
        what,
        work: `${time.toFixed(1)} ms`,
        'against innerHTML': (time / plain).toFixed(2),
      })),
    )
  })
