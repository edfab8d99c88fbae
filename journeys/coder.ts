import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { findOpencode } from '../desktop/engine/opencode'
import { type Computer, type Desktop, newComputer } from './computer'
import type { Person } from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

/** The button that opens the coding screen with our own engine. */
export const OWN_ENGINE_BUTTON = findOpencode() ? 'Laboratório/Agente' : 'Código/Terminal'

/** Replaces `opencode` by a stand-in on machines where it isn't installed. */
export const OPENCODE_STAND_IN: Record<string, string> = findOpencode()
  ? {}
  : { opencode: `exec '${process.execPath}' '${resolve('journeys/opencode.mjs')}' "$@"` }

export type Step = (asked: ScriptedRequest) => unknown

/** A model with a plan for each prompt: one step for each request. All steps but the last call tools. */
export const startPlannedModel = async () => {
  const plans: Record<string, Step[]> = {}
  const api = await startScriptedApi()
  api.answer = request => {
    const { messages } = request.body
    const sincePrompt = messages.slice(messages.findLastIndex(({ role }) => role === 'user'))
    const [, plan = [says('Pronto.')]] =
      Object.entries(plans).find(([prompt]) => request.question.includes(prompt)) ?? []
    return plan[Math.min(sincePrompt.filter(({ role }) => role === 'assistant').length, plan.length - 1)](request)
  }
  return { api, plans }
}

/** A person at the coding screen of the desktop program. */
export interface Coder {
  readonly page: Page
  computer: Computer
  /** The running program. Tests that restart it put the new one here. */
  desktop: Desktop
  /** Creates a folder and opens it as a project. */
  open(name: string, files?: Record<string, string>): Promise<string>
  ask(text: string): Promise<void>
  /** Waits until the agent's turn is over. */
  idle(): Promise<void>
}

/** Environment variables for a service that uses this API. */
export const environmentFor = (api: ScriptedApi) => ({
  PORT: '0',
  MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a', 'modelo-b'] }),
})

/** Starts the desktop program on a new computer and signs up, by default with the invitation code that its service printed. */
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
      // Without this, `idle` could resolve before the turn has begun.
      await page.locator('.asked', { hasText: text }).last().waitFor()
    },
    idle: () => coder.page.locator('#codeTrabalhando').waitFor({ state: 'detached' }),
  }
  return coder
}
