import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { ana, fillSignUp } from './kit'
import { type Asked, calls, type ScriptedApi, says, startScriptedApi } from './scripted-api'
import { type Computer, type Desktop, newComputer } from './window'

let api: ScriptedApi
let computer: Computer
let desktop: Desktop
let page: Page

/** A project's folder on the computer, with its files. */
const newProject = (name: string, files: Record<string, string>) => {
  const folder = join(computer.home, name)
  mkdirSync(folder, { recursive: true })
  for (const [path, text] of Object.entries(files)) writeFileSync(join(folder, path), text)
  return folder
}

/** Answers each call to the model of a turn with the next of these. */
const steps =
  (...answers: ((asked: Asked) => unknown)[]) =>
  (asked: Asked) => {
    const { messages } = asked.body
    const done = messages
      .slice(messages.findLastIndex(({ role }) => role === 'user'))
      .filter(one => one.role === 'tool')
    return answers[Math.min(done.length, answers.length - 1)](asked)
  }

beforeAll(async () => {
  api = await startScriptedApi()
  computer = await newComputer({
    PORT: '0',
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a', 'modelo-b'] }),
  })
  desktop = await computer.start()
  page = desktop.page
  await fillSignUp(page, ana, await desktop.invite())
  await page.getByTitle('Ana Prado').waitFor()
})

const open = async (folder: string) => {
  computer.picks(folder)
  await page.getByTitle('Escolher pasta').click()
}
const ask = async (text: string) => {
  await page.locator('#codePrompt').fill(text)
  await page.keyboard.press('Enter')
}

test('an agent reads, asks before it writes, and stops when told', async () => {
  const shop = newProject('loja', { 'preço.txt': 'R$ 10' })
  await page.getByRole('button', { name: 'Código/Terminal' }).click()
  await open(shop)
  await page.getByText('Tudo pronto em').waitFor()

  api.answer = steps(
    calls(['read_file', { filePath: 'preço.txt' }]),
    calls(['write_file', { filePath: 'preço.txt', content: 'R$ 12' }]),
    says('O preço **subiu**.'),
  )
  await ask('Aumente o preço')
  await page.getByText('Escrever o arquivo').waitFor()
  expect(readFileSync(join(shop, 'preço.txt'), 'utf8')).toBe('R$ 10')
  await page.getByRole('button', { name: 'Permitir uma vez' }).click()
  await page.locator('.said b', { hasText: 'subiu' }).waitFor()
  expect(readFileSync(join(shop, 'preço.txt'), 'utf8')).toBe('R$ 12')

  api.answer = ({ say }) => say('Vou pensar nisso')
  await ask('E agora?')
  await page.getByText('Vou pensar nisso').waitFor()
  await page.locator('#codeInterruptBtn').click()
  await page.locator('#codeInterruptBtn').waitFor({ state: 'detached' })
})
