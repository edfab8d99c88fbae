import { inBrowser } from './browser'

const MANY = 5000

type Measured = { grid(many: number): Promise<Record<string, number>> }

/** The grid of a person with thousands of threads, beside plain markup of the same cards in the same page. */
export default () =>
  inBrowser('grid-page.ts', async page => {
    const times = await page.evaluate(many => (window as unknown as Measured).grid(many), MANY)
    const plain = times['innerHTML of the same cards']
    console.log(`The grid with ${MANY} threads`)
    console.table(
      Object.entries(times).map(([what, time]) => ({
        what,
        work: `${time.toFixed(1)} ms`,
        'against innerHTML': (time / plain).toFixed(2),
      })),
    )
  })
