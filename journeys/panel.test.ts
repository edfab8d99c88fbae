import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { newThread } from './conversation'
import { ana, newDevice, signInNewAccount, startVelmora, temporaryFolder } from './kit'

const edges = (page: Page) =>
  page.evaluate(() => {
    const box = (selector: string) => document.querySelector(selector)!.getBoundingClientRect()
    return { panel: box('.right').width, gap: box('.right').left - box('#chatHeader').right }
  })

test('the right panel can be resized, and the thread’s buttons stay next to it', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  await newThread(page, 'Larga')
  const divider = page.getByRole('separator', { name: 'Arraste para redimensionar' })
  const initialWidth = (await edges(page)).panel
  const drag = async (by: number) => {
    const { x, y, width } = (await divider.boundingBox())!
    await page.mouse.move(x + width / 2, y + 200)
    await page.mouse.down()
    await page.mouse.move(x + width / 2 + by, y + 200, { steps: 4 })
    await page.mouse.up()
  }
  await drag(-100)
  await expect.poll(() => edges(page)).toEqual({ panel: initialWidth + 100, gap: 12 })
  await page.reload()
  await expect.poll(() => edges(page)).toEqual({ panel: initialWidth + 100, gap: 12 })
  // Next to a very wide panel, the thread's buttons show only their icons.
  await drag(-200)
  await expect.poll(() => edges(page)).toEqual({ panel: initialWidth + 300, gap: 12 })
  const offCentre = () =>
    page.locator('#chatHeader :is(.thread-kind-badge, .thread-folder > .btn)').evaluateAll(all =>
      all.map(button => {
        const middle = (element: Element) => {
          const { left, right } = element.getBoundingClientRect()
          return (left + right) / 2
        }
        return Math.round(middle(button.querySelector('svg')!) - middle(button))
      }),
    )
  await expect.poll(offCentre).toEqual([0, 0])
  await drag(2000)
  await expect.poll(() => edges(page)).toEqual({ panel: 240, gap: 12 })
  await divider.press('ArrowLeft')
  await expect.poll(() => edges(page)).toEqual({ panel: 256, gap: 12 })
  await divider.dblclick()
  await expect.poll(() => edges(page)).toEqual({ panel: initialWidth, gap: 12 })
})

test('with large text in a small window, search, prompt box and panel stay usable', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  await page.getByRole('button', { name: 'Configurações' }).click()
  await page.getByRole('tab', { name: 'Aparência' }).click()
  await page.getByRole('button', { name: 'Extra' }).click()
  await page.keyboard.press('Escape')
  await page.setViewportSize({ width: 1100, height: 720 })
  const width = () => page.locator('#searchInput').evaluate(field => field.clientWidth)
  await expect.poll(width).toBeGreaterThanOrEqual(140)

  await newThread(page, 'Estreita')
  const middle = async (place: string) => {
    const { x, width } = (await page.locator(`.conversation ${place}`).first().boundingBox())!
    return Math.round(x + width / 2)
  }
  expect(await middle('.prompt')).toBe(await middle('.messages'))
  await page.setViewportSize({ width: 1025, height: 720 })
  await expect.poll(async () => (await edges(page)).panel).toBeGreaterThanOrEqual(320)
})
