import { chromium, type Page } from 'playwright-core'
import { addThreads, signIn, THREAD_COUNT } from './person'
import { startService } from './service'

/** The median time from a reload until an element is visible, in ms. */
const medianPaintTime = async (page: Page, selector: string) => {
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    await page.reload({ waitUntil: 'commit' })
    const time = await page.waitForFunction(
      wanted => document.querySelector(wanted)?.getBoundingClientRect().height && performance.now(),
      selector,
    )
    times.push(Number(await time.jsonValue()))
    // By then the page has finished loading, and the list is cached.
    await page.waitForTimeout(5000)
  }
  return times.sort((a, b) => a - b)[2]
}

/** Measures how long it takes to see the first of thousands of threads, against the empty sign-in page. */
export default async () => {
  const service = await startService()
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, locale: 'pt-BR' })
    await page.goto(service.url)
    const empty = await medianPaintTime(page, '#gate-email')
    await signIn(page, service)
    await addThreads(page)
    const cards = await medianPaintTime(page, '.app:not([inert]) .card[data-id]')
    console.log(`From a reload to the first cards of ${THREAD_COUNT} threads`)
    console.table([
      { what: 'the sign-in', time: `${empty.toFixed(0)} ms`, 'against the sign-in': '1.00' },
      { what: 'the first cards', time: `${cards.toFixed(0)} ms`, 'against the sign-in': (cards / empty).toFixed(2) },
    ])
  } finally {
    await browser.close()
    await service.stop()
  }
}
