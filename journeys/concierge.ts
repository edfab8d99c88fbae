import type { Page } from 'playwright-core'
import type { Asked } from './scripted-api'

/** The open thread's conversation: the concierge has one too. */
export const conversation = (page: Page) => page.getByRole('main').locator('.messages')

/** The button that stops shows for as long as a thread's reply runs; the concierge has one too. */
export const replyEnds = (page: Page) => page.locator('#sendBtn:not(.stop-mode)').waitFor()

export const box = (page: Page) => page.locator('#concInput')
export const panel = (page: Page) => page.locator('.conc')
export const card = (page: Page, text: string) => panel(page).locator('.act', { hasText: text })

export const request = async (page: Page, text: string) => {
  if (!(await box(page).isVisible())) await page.keyboard.press('Control+k')
  await box(page).fill(text)
  await box(page).press('Enter')
}

/** The id by which the model knows a thread, as it was told of it. */
export const idOf = ({ body }: Asked, title: string) => {
  const lines = String(body.messages[0].content).split('\n')
  return JSON.parse(lines.find(line => line.startsWith('{') && line.includes(`"titulo":"${title}"`))!).id
}
