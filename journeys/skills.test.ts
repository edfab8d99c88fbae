import { readFileSync } from 'node:fs'
import type { BrowserContext, Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { conversation, newThread, openThread, rate, send, waitForReply } from './conversation'
import {
  ana,
  bruno,
  newDevice,
  newTestSequence,
  type RunningService,
  signIn,
  signInNewAccount,
  signOut,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let velmora: RunningService
let home: BrowserContext
let desk: Page
let phone: Page

const isLearning = (asked: ScriptedRequest) => asked.question.includes('"diretriz"')

beforeAll(async () => {
  api = await startScriptedApi()
  api.answer = asked => says(isLearning(asked) ? '{"diretriz": "Termine com um exemplo."}' : 'Uma resposta.')(asked)
  velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  home = await newDevice()
  desk = await home.newPage()
  await signInNewAccount(desk, velmora.url, ana, velmora.invite)
  await newThread(desk, 'Plano')
})

/** The system messages of the latest request. */
const systemMessages = () =>
  (api.requests.findLast(({ body }) => body.stream)?.body.messages ?? [])
    .filter(({ role }) => role === 'system')
    .map(({ content }) => content)
    .join('\n')

const ask = async (page: Page, text: string) => {
  await send(page, text)
  await conversation(page).getByText(text).waitFor()
  await waitForReply(page)
}

const openSkills = (page: Page) => page.locator('#skillsBtn').click()
const close = (page: Page) => page.getByRole('button', { name: 'Fechar' }).click()
const toggle = (page: Page, name: string) => page.getByRole('switch', { name, exact: true })
const isOn = (page: Page, name: string) => toggle(page, name).getAttribute('aria-checked')
const writeSkill = async (page: Page, name: string, text: string) => {
  await page.getByRole('button', { name: 'Nova skill' }).click()
  await page.getByLabel('Nome', { exact: true }).fill(name)
  await page.getByLabel('Instruções para a IA').fill(text)
  await page.getByRole('button', { name: 'Salvar', exact: true }).click()
  await toggle(page, name).waitFor()
}
const chooseTone = async (page: Page, tone: string) => {
  await page.getByRole('button', { name: 'Configurações' }).click()
  await page.getByRole('tab', { name: 'Perfil de respostas' }).click()
  await page.getByRole('button', { name: tone }).click()
  await close(page)
}

test('skills and tone are sent with the next request, and switching them off is announced to the model', async () => {
  await openSkills(desk)
  await toggle(desk, 'Resumo executivo').click()
  await writeSkill(desk, 'Rimas', 'Responda em rimas.')
  await close(desk)
  await chooseTone(desk, 'Pirata')
  await ask(desk, 'O que fazer primeiro?')
  for (const text of ['## Skill: Resumo executivo\n', '## Skill: Rimas\nResponda em rimas.', 'pela pessoa: Pirata']) {
    expect(systemMessages()).toContain(text)
  }
  await openSkills(desk)
  await toggle(desk, 'Resumo executivo').click()
  await toggle(desk, 'Rimas').click()
  await close(desk)
  await ask(desk, 'E depois?')
  expect(systemMessages()).toContain('SKILLS DESATIVADAS: esta conversa usou skills antes (Resumo executivo, Rimas)')
})

test('after three ratings the model is told how the person likes answers', async () => {
  await ask(desk, 'E por fim?')
  const stars = conversation(desk).getByRole('group', { name: 'Avaliar resposta' })
  // A reset also discards what is still being learnt at that moment.
  const { answer } = api
  const delayed: ScriptedRequest[] = []
  api.answer = asked => (isLearning(asked) ? delayed.push(asked) : answer(asked))
  for (const at of [0, 1, 2]) await rate(stars.nth(at), at + 2)
  await expect.poll(() => delayed.length).toBe(1)
  await desk.getByRole('button', { name: 'Configurações' }).click()
  await desk.getByRole('tab', { name: 'Perfil de respostas' }).click()
  await desk.getByRole('button', { name: 'Resetar perfil de respostas' }).click()
  await desk.getByRole('button', { name: 'Resetar', exact: true }).click()
  await close(desk)
  api.answer = answer
  answer(delayed[0])
  await ask(desk, 'E agora?')
  expect(systemMessages()).not.toContain('Termine com um exemplo.')

  for (const at of [0, 1, 2]) await rate(stars.nth(at), at + 3)
  await expect.poll(() => api.requests.filter(isLearning).length).toBe(2)
  expect(api.requests.findLast(isLearning)!.question).toContain('[5/5] "Uma resposta."')
  await expect
    .poll(async () => {
      await ask(desk, `Agora ${api.requests.length}`)
      return systemMessages()
    })
    .toContain('Termine com um exemplo.')
})

test('changes to skills on two devices are merged, also after one was offline', async () => {
  phone = await (await newDevice()).newPage()
  await signIn(phone, velmora.url, ana)
  await newThread(phone, 'Do telefone')
  await openSkills(phone)
  await expect.poll(() => isOn(phone, 'Rimas')).toBe('false')

  await home.setOffline(true)
  await openSkills(desk)
  await writeSkill(desk, 'Da mesa', 'Cite a mesa.')
  await toggle(desk, 'Revisão jurídica').click()
  await phone.getByRole('button', { name: 'Excluir: Rimas' }).click()
  await phone.getByRole('button', { name: 'Excluir', exact: true }).click()
  await writeSkill(phone, 'Do telefone', 'Cite o telefone.')
  await toggle(phone, 'Foco em decisão').click()
  await close(phone)
  // Unsent changes survive a reload.
  await home.setOffline(false)
  await desk.reload()
  await desk.locator('#skillsBtn').waitFor()
  await openSkills(desk)
  await toggle(desk, 'Do telefone').waitFor()
  await expect.poll(() => toggle(desk, 'Rimas').count()).toBe(0)

  await phone.reload()
  await phone.locator('#skillsBtn').waitFor()
  for (const page of [desk, phone]) {
    if (page === phone) await openSkills(page)
    await toggle(page, 'Da mesa').waitFor()
    for (const name of ['Da mesa', 'Do telefone', 'Revisão jurídica', 'Foco em decisão']) {
      await expect.poll(() => isOn(page, name)).toBe('true')
    }
    await close(page)
  }
  await ask(phone, 'Quem é você?')
  expect(systemMessages()).toContain('pela pessoa: Pirata')
  expect(systemMessages()).toContain('Termine com um exemplo.')
})

test('edits of one skill on two devices are merged, and conflicting ones are both kept', async () => {
  const edit = async (page: Page, button: string, field: string, text: string) => {
    await openSkills(page)
    await page.getByRole('button', { name: `${button}`, exact: true }).click()
    await page.getByLabel(field).fill(text)
    await page.getByRole('button', { name: 'Salvar', exact: true }).click()
    await toggle(page, 'Da mesa').first().waitFor()
    const unsent = () =>
      page.evaluate(() => Object.entries(localStorage).filter(([key, value]) => /unsent/.test(key) && value !== '[]'))
    await expect.poll(unsent).toEqual([])
  }
  // The phone still has the skills as they were when its page was loaded.
  await edit(desk, 'Editar: Da mesa', 'Descrição curta', 'Sobre mesas')
  await edit(phone, 'Editar: Da mesa', 'Instruções para a IA', 'Cite a mesa do telefone.')
  await phone.getByText('Sobre mesas').waitFor()
  await close(phone)
  await desk.reload()
  await desk.locator('#skillsBtn').waitFor()
  await expect.poll(() => desk.evaluate(() => JSON.stringify(localStorage))).toContain('Cite a mesa do telefone.')

  await edit(desk, 'Editar: Da mesa', 'Instruções para a IA', 'Cite a mesa da mesa.')
  const other = phone.getByRole('listitem').filter({ hasText: 'outra versão' })
  await edit(phone, 'Editar: Da mesa', 'Instruções para a IA', 'Cite outra mesa.')
  await other.waitFor()
  expect(await other.getByRole('switch').getAttribute('aria-checked')).toBe('false')
  await other.getByRole('button', { name: 'Editar: Da mesa' }).click()
  expect(await phone.getByLabel('Instruções para a IA').inputValue()).toBe('Cite a mesa da mesa.')
  await phone.getByRole('button', { name: 'Voltar' }).last().click()
  await other.getByRole('button', { name: 'Excluir: Da mesa' }).click()
  await phone.getByRole('button', { name: 'Excluir', exact: true }).click()
  await expect.poll(() => other.count()).toBe(0)
  await close(desk)
  await close(phone)

  const add = 'Incrementar com infos suas: Foco em decisão'
  const label = 'Texto seu que complementa esta skill nativa'
  await edit(desk, add, label, 'Com prazos.')
  await edit(phone, add, label, 'Com custos.')
  await phone.getByRole('button', { name: add }).click()
  await expect.poll(() => phone.getByLabel(label).inputValue()).toBe('Com prazos.\n\nCom custos.')
  await phone.getByRole('button', { name: 'Voltar' }).last().click()
  await close(desk)
  await close(phone)
  await desk.reload()
  await desk.locator('#skillsBtn').waitFor()
})

test('instructions and profile texts from two devices are merged too', async () => {
  const texts = {
    instruction: {
      async open(page: Page) {
        await openSkills(page)
        await page.getByRole('button', { name: 'Instrução desta thread' }).click()
        return page.getByLabel('Instrução para esta thread')
      },
      save: 'Salvar instrução',
    },
    about: {
      async open(page: Page) {
        await page.locator('.person .face').click()
        await page.getByRole('button', { name: 'Meu perfil' }).click()
        return page.getByLabel('Sobre você')
      },
      save: 'Salvar',
    },
  }
  await openThread(phone, 'Plano')
  for (const { open, save } of Object.values(texts)) {
    const saveText = (page: Page) => page.getByRole('button', { name: save, exact: true }).click()
    const shows = (page: Page, expected: string[]) =>
      expect
        .poll(async () => {
          const text = await (await open(page)).inputValue()
          await page.keyboard.press('Escape')
          return text.split('\n\n').sort()
        })
        .toEqual(expected)
    await home.setOffline(true)
    await (await open(desk)).fill('A mesa.')
    await saveText(desk)
    await (await open(phone)).fill('B telefone.')
    await saveText(phone)
    await shows(phone, ['B telefone.'])
    await home.setOffline(false)
    for (const page of [phone, desk]) await shows(page, ['A mesa.', 'B telefone.'])

    const openField = await open(phone)
    await openField.fill('C telefone.')
    await (await open(desk)).fill('D mesa.')
    await saveText(desk)
    await shows(desk, ['D mesa.'])
    await saveText(phone)
    for (const page of [phone, desk]) await shows(page, ['C telefone.', 'D mesa.'])
  }

  const openSummary = async (page: Page) => {
    await texts.instruction.open(page)
    await page.getByRole('button', { name: 'Expandir' }).click()
    return page.getByRole('textbox', { name: 'Resumo automático da conversa' })
  }
  const closeSummary = async (page: Page, button: string) => {
    for (const name of [button, 'Cancelar']) await page.getByRole('button', { name, exact: true }).last().click()
  }
  const onPhone = await openSummary(phone)
  await onPhone.fill('E telefone.')
  await (await openSummary(desk)).fill('F mesa.')
  await closeSummary(desk, 'Salvar resumo')
  await phone.getByText('F mesa.').waitFor()
  await closeSummary(phone, 'Salvar resumo')
  expect(await (await openSummary(phone)).inputValue()).toBe('F mesa.\n\nE telefone.')
  await closeSummary(phone, 'Cancelar')
})

test('skills can be exported and imported by another account, without any other data', async () => {
  await openSkills(desk)
  const [file] = await Promise.all([
    desk.waitForEvent('download'),
    desk.getByRole('button', { name: 'Exportar' }).click(),
  ])
  const exported = JSON.parse(readFileSync(await file.path(), 'utf8'))
  expect(exported.skills.map(({ nome }: { nome: string }) => nome)).toEqual([
    'Revisão jurídica',
    'Foco em decisão',
    'Do telefone',
    'Da mesa',
  ])
  expect(Object.keys(exported.skills[0])).toEqual(['nome', 'descricao', 'contexto', 'instrucoes'])
  await close(desk)
  await signOut(desk)

  await desk.reload()
  await signInNewAccount(desk, velmora.url, bruno, velmora.invite)
  await newThread(desk, 'De Bruno')
  await openSkills(desk)
  await desk.getByText('Nenhuma ainda. Crie a primeira').waitFor()
  expect(await isOn(desk, 'Revisão jurídica')).toBe('false')
  const importFile = (text: string) =>
    desk
      .locator('.modal-buttons input[type=file]')
      .setInputFiles({ name: 'skills.json', mimeType: 'application/json', buffer: Buffer.from(text) })
  await importFile('{"skills": [')
  await desk.getByRole('dialog', { name: /^Arquivo inválido: / }).waitFor()
  await desk.getByRole('button', { name: 'OK' }).click()
  const hostile = { id: 'builtin_riscos', builtin: true, nome: '<img src=x onerror=alert(1)>', instrucoes: 'Oi' }
  await importFile(JSON.stringify({ ...exported, skills: [exported.skills[3], hostile, null, 7, { nome: 'Vazia' }] }))
  await desk.getByText('2 skill(s) importada(s).').waitFor()
  await toggle(desk, 'Da mesa').waitFor()
  await toggle(desk, hostile.nome).waitFor()
  expect(await desk.getByRole('switch').count()).toBe(11)
})

test('a retry tells the model about a skill that was switched on meanwhile', async () => {
  await close(desk)
  await ask(desk, 'O que fazer primeiro?')
  const { answer } = api
  api.answer = asked => asked.refuse(400, { error: 'Não agora.' })
  await ask(desk, 'E depois?')
  api.answer = answer
  await openSkills(desk)
  await toggle(desk, 'Foco em decisão').click()
  await close(desk)
  await desk.getByRole('button', { name: 'Tentar novamente' }).click()
  await waitForReply(desk)
  expect(systemMessages()).toContain('ENTRARAM AGORA: Foco em decisão.')
})
