import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { findOpencode } from '../desktop/engine/opencode'
import type { Person } from './kit'
import { type Asked, type ScriptedApi, says, startScriptedApi } from './scripted-api'
import { type Computer, type Desktop, newComputer } from './window'

/** Opens the coding screen with our own engine. */
export const OURS = findOpencode() ? 'Laboratório/Agente' : 'Código/Terminal'

/** The outside engine, on a machine that lacks it: one of ours that speaks as it does. */
export const OUTSIDE: Record<string, string> = findOpencode()
  ? {}
  : { opencode: `exec '${process.execPath}' '${resolve('journeys/opencode.mjs')}' "$@"` }

export type Step = (asked: Asked) => unknown

/** A model that does what is planned for a prompt, call by call. Each step but the last calls tools. */
export const startPlannedModel = async () => {
  const plans: Record<string, Step[]> = {}
  const api = await startScriptedApi()
  api.answer = asked => {
    const { messages } = asked.body
    const since = messages.slice(messages.findLastIndex(({ role }) => role === 'user'))
    const [, plan = [says('Pronto.')]] = Object.entries(plans).find(([prompt]) => asked.question.includes(prompt)) ?? []
    return plan[Math.min(since.filter(({ role }) => role === 'assistant').length, plan.length - 1)](asked)
  }
  return { api, plans }
}

/** Somebody at the coding screen of their own computer. */
export interface Coder {
  readonly page: Page
  computer: Computer
  /** The program as it runs now: whoever starts it again puts the new one here. */
  desktop: Desktop
  /** Makes a folder and opens it as a project. */
  open(name: string, files?: Record<string, string>): Promise<string>
  ask(text: string): Promise<void>
  /** The agent's turn is over. */
  idle(): Promise<void>
}

/** The settings of a service whose models these are. */
export const modelsOf = (api: ScriptedApi) => ({
  PORT: '0',
  MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a', 'modelo-b'] }),
})

/** Signs up on a computer of their own, by an invitation that its own service printed if none is given. */
export const startCoder = async (
  person: Person,
  environment: Record<string, string>,
  { invite, programs }: { invite?: string; programs?: Record<string, string> } = {},
): Promise<Coder> => {
  const computer = await newComputer(environment, programs)
  const desktop = await computer.start()
  await desktop.signUp(person, invite)
  const coder: Coder = {
    get page() {
      return coder.desktop.page
    },
    computer,
    desktop,
    async open(name, files = {}) {
      const { page } = coder
      const folder = join(computer.home, name)
      mkdirSync(folder, { recursive: true })
      for (const [path, text] of Object.entries(files)) writeFileSync(join(folder, path), text)
      computer.picks(folder)
      await page.getByTitle('Escolher pasta').click()
      await page.getByText('Tudo pronto em').waitFor()
      return folder
    },
    async ask(text) {
      const { page } = coder
      await page.locator('#codePrompt').fill(text)
      await page.keyboard.press('Enter')
      // Whoever waits for the end of the turn sees it begin.
      await page.locator('.asked', { hasText: text }).last().waitFor()
    },
    idle: () => coder.page.locator('#codeTrabalhando').waitFor({ state: 'detached' }),
  }
  return coder
}
