import type { Page } from 'playwright-core'
import type { ScriptedRequest } from './scripted-api'

/** The messages of the open thread, without those of the concierge. */
export const conversation = (page: Page) => page.getByRole('main').locator('.messages')

/** Waits until the thread's reply has ended, whatever the concierge is doing. */
export const waitForReply = (page: Page) => page.locator('#sendBtn:not(.stop-mode)').waitFor()

export const conciergeBox = (page: Page) => page.locator('#concInput')
export const conciergePanel = (page: Page) => page.locator('.conc')
export const card = (page: Page, text: string) => conciergePanel(page).locator('.act', { hasText: text })

export const askConcierge = async (page: Page, text: string) => {
  if (!(await conciergeBox(page).isVisible())) await page.keyboard.press('Control+k')
  await conciergeBox(page).fill(text)
  await conciergeBox(page).press('Enter')
}

/** Finds the id of a thread in what the model was told. */
export const threadIdIn = ({ body }: ScriptedRequest, title: string) => {
  const lines = String(body.messages[0].content).split('\n')
  return JSON.parse(lines.find(line => line.startsWith('{') && line.includes(`"titulo":"${title}"`))!).id
}
