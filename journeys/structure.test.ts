import { readFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { conversation, isStored, newThread, openThread, send, waitForReply } from './conversation'
import {
  ana,
  newDevice,
  newTestSequence,
  type RunningService,
  signIn,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { later, type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

const card = (page: Page) => page.locator('.estrutura-card')
const branchNames = (page: Page) =>
  card(page)
    .getByTitle('Nome do ramo')
    .evaluateAll(fields => fields.map(field => (field as HTMLInputElement).value))

let api: ScriptedApi
let service: RunningService
beforeAll(async () => {
  api = await startScriptedApi()
  service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_A: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
})

const isPlan = ({ body }: ScriptedRequest) => JSON.stringify(body.messages).includes('MODO ESTRUTURA')

const download = async (page: Page, button: string) => {
  const [file] = await Promise.all([page.waitForEvent('download'), page.getByRole('button', { name: button }).click()])
  return { name: file.suggestedFilename(), text: await readFile(await file.path(), 'utf8') }
}

test('a plan can be created, edited, run by branch or as a whole, and exported', async () => {
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
  const plan = {
    resumo: 'Comparar os canais',
    ramos: [{ nome: 'Público', detalhe: 'Quem lê' }, { nome: 'Canais' }],
    passos: ['Listar'],
  }
  api.answer = asked =>
    says(
      isPlan(asked)
        ? JSON.stringify(plan)
        : `**Feito** assim.\n\n|Dia|O quê|Chave|\n|-|-|-|\n|03/01/2027|${'Ler. '.repeat(60)}|${'x1'.repeat(99)}|`,
    )(asked)
  await newThread(page, 'Lançar: o app?')
  await page.keyboard.press('Control+Shift+M')
  await page.getByRole('button', { name: /· Estrutura$/ }).waitFor()
  await send(page, 'Lançar o app de leitura')
  await expect.poll(() => branchNames(page)).toEqual(['Público', 'Canais'])

  await card(page).getByTitle('Nome do ramo').nth(1).fill('Parcerias')
  await card(page).getByLabel('Próximo passo sugerido').fill('Escolher o canal')
  // Moving the focus saves the field.
  await card(page).getByTitle('Nome do ramo').first().focus()
  for (const text of ['Parcerias', 'Escolher o canal']) await expect.poll(() => isStored(page, text)).toBe(true)
  await page.reload()
  await expect.poll(() => branchNames(page)).toEqual(['Público', 'Parcerias'])

  // A long name doesn't run into its button, even in languages with longer texts.
  await page.getByRole('button', { name: ana.name }).click()
  await page.getByRole('button', { name: 'Meu perfil' }).click()
  await page.getByLabel('Idioma').selectOption('Русский')
  const action = card(page).getByText('Ответить только по этой ветви').first()
  await action.waitFor()
  const name = (await card(page).locator('.nome input').first().boundingBox())!
  expect(name.x + name.width).toBeLessThan((await action.boundingBox())!.x)
  await page.keyboard.press('Escape')

  await card(page).getByRole('button', { name: 'Responder só este ramo: Parcerias' }).click()
  await card(page).getByText('executado: ramo: Parcerias').waitFor()
  await conversation(page).locator('summary', { hasText: '▶️ Responda SOMENTE o ramo "Parcerias"' }).click()
  await conversation(page).getByText('→ Escolher o canal').waitFor()
  await card(page).getByRole('button', { name: 'Executar análise completa' }).click()
  await card(page).getByText('executado: completa').waitFor()

  // The model is told about this plan, and the next one continues a branch of it.
  Object.assign(plan, { tema: 'parcerias', ramos: ['Contrato'] })
  await send(page, '/estruturar <b>as parcerias</b>')
  await card(page).getByText('continuação').waitFor()
  expect(JSON.stringify(api.requests.findLast(isPlan)!.body)).toContain('Temas/ramos já mapeados: Público, Parcerias.')

  await card(page).last().getByRole('button', { name: 'Trilha' }).click()
  const chart = page.getByRole('dialog').locator('.mermaid svg')
  await chart.getByText('aprofunda').waitFor()
  const markdown = await download(page, 'Baixar .md')
  expect(markdown.name).toBe('Trilha-Estrutura-Lançar- o app-.md')
  expect(markdown.text).toContain('E1R2 -->|"aprofunda"| E2')

  // The exported page works offline and without scripts.
  const exported = await download(page, 'Baixar .html')
  const reader = await (await newDevice({ offline: true, javaScriptEnabled: false })).newPage()
  await reader.setContent(exported.text)
  await reader.locator('svg').getByText('aprofunda').waitFor()
  expect(await reader.locator('body').innerText()).toContain('<b>as parcerias</b>')
  expect(await reader.locator('.result b').innerText()).toBe('Feito')
  const countLines = (cell: HTMLElement | SVGElement) => {
    const text = document.createRange()
    text.selectNodeContents(cell)
    return text.getClientRects().length
  }
  for (const width of [1280, 390]) {
    await reader.setViewportSize({ width, height: 800 })
    expect(await reader.locator('td', { hasText: '03/01/2027' }).evaluate(countLines)).toBe(1)
    expect(await reader.locator('td', { hasText: 'Ler.' }).evaluate(countLines)).toBeLessThan(30)
  }
  // On paper, nothing can be scrolled, and if anything is wider than the page, browsers make all of it smaller.
  await reader.emulateMedia({ media: 'print' })
  await reader.setViewportSize({ width: 700, height: 800 })
  expect(await reader.locator('html').evaluate(page => page.scrollWidth)).toBe(700)
  await reader.setViewportSize({ width: 320, height: 800 })
  expect(await reader.locator('div.mermaid').evaluate(chart => chart.scrollWidth - chart.clientWidth)).toBe(0)
})

test('a plan appears in the thread that asked, can be stopped, and counts as done only after a complete answer', async () => {
  const page = await (await newDevice()).newPage()
  await signIn(page, service.url, ana)
  const plans: ((text: string) => void)[] = []
  const ended: Promise<void>[] = []
  api.answer = asked => {
    if (!isPlan(asked)) return says('Pronto.')(asked)
    ended.push(asked.hungUp)
    plans.push(text => says(text)(asked))
  }
  const nextPlan = async () => {
    await expect.poll(() => plans.length).toBe(1)
    return plans.pop()!
  }

  await newThread(page, 'Mudança')
  await send(page, '/estruturar mudar de casa')
  const stopped = await nextPlan()
  await page.getByRole('button', { name: 'Parar a resposta da IA' }).click()
  await ended[0]
  stopped('')
  await conversation(page).getByText('Resposta interrompida antes de começar.').waitFor()

  const retry = page.getByRole('button', { name: 'Tentar novamente' })
  await retry.click()
  for (const text of ['Não sei.', 'Ainda não.']) (await nextPlan())(text)
  await conversation(page).getByText('não conseguiu montar o plano').waitFor()
  await retry.click()
  ;(await nextPlan())('Claro! Aqui vai o plano.')
  // The model is asked to correct its answer, while the person opens another thread.
  const correctPlan = await nextPlan()
  expect(api.requests.at(-1)!.question).toMatch(/^A resposta acima não veio em JSON válido/)
  await newThread(page, 'Outro assunto')
  correctPlan('{"resumo": "Por partes", "ramos": ["Caixas", "Contratos"]}')
  await waitForReply(page)
  expect(await card(page).count()).toBe(0)
  await openThread(page, 'Mudança')
  await expect.poll(() => branchNames(page)).toEqual(['Caixas', 'Contratos'])

  // The old plan, with the person's text, can be restored after a new one has replaced it.
  await card(page).getByLabel('O que este ângulo vai analisar...').first().fill('Vinte, da garagem')
  await card(page).getByRole('button', { name: 'Refazer estrutura' }).click()
  ;(await nextPlan())('{"resumo": "De uma vez", "ramos": ["Caminhão"]}')
  await expect.poll(() => branchNames(page)).toEqual(['Caminhão'])
  await conversation(page).getByRole('button', { name: 'Desfazer' }).click()
  await expect.poll(() => branchNames(page)).toEqual(['Caixas', 'Contratos'])
  expect(await card(page).getByLabel('O que este ângulo vai analisar...').first().inputValue()).toBe(
    'Vinte, da garagem',
  )

  api.answer = asked => asked.refuse(500, { error: { message: 'Sem fôlego' } })
  await card(page).getByRole('button', { name: 'Executar análise completa' }).click()
  await retry.waitFor()
  expect(await card(page).getByText('executado').count()).toBe(0)
  api.answer = says('Feito.')
  await retry.click()
  await card(page).getByText('executado: completa').waitFor()

  // The answer to a plan isn't the result of the one that has taken its place.
  api.answer = says('{"resumo": "De novo", "ramos": ["Mudanceira"]}')
  await card(page).getByRole('button', { name: 'Refazer estrutura' }).click()
  await expect.poll(() => branchNames(page)).toEqual(['Mudanceira'])
  await waitForReply(page)
  api.answer = says('Contratada.')
  await card(page).getByRole('button', { name: 'Executar análise completa' }).click()
  await card(page).getByText('executado: completa').waitFor()
  await card(page).getByRole('button', { name: 'Trilha' }).click()
  const trail = page.getByRole('dialog')
  await trail.getByText('Contratada.').waitFor({ state: 'attached' })
  expect(await trail.textContent()).not.toContain('Feito.')
  await page.keyboard.press('Escape')

  // What is being typed in another thread's plan when a run ends is saved, too.
  const run = later(says('De novo.'))
  api.answer = asked => (asked.body.stream ? run : says('Resumo.'))(asked)
  await card(page).getByRole('button', { name: 'Executar análise completa' }).click()
  await openThread(page, 'Lançar: o app?')
  await card(page).getByTitle('Nome do ramo').first().fill('Leitoras de contos')
  run.now()
  await expect.poll(() => isStored(page, 'Leitoras de contos')).toBe(true)
})

test('after a reload, asking again still asks for a template or a plan', async () => {
  const page = await (await newDevice()).newPage()
  await signIn(page, service.url, ana)
  const retry = page.getByRole('button', { name: 'Tentar novamente' })
  const failures: [button: string, answer: typeof api.answer][] = [
    ['Tentar novamente', asked => asked.refuse(500, { error: { message: 'Sem fôlego' } })],
    [
      'Nova resposta',
      asked => {
        asked.say('Metade')
        asked.breakOff()
      },
    ],
  ]
  for (const [button, answer] of failures) {
    await newThread(page, 'Modelo')
    api.answer = answer
    await send(page, '/template convite')
    await conversation(page).locator('.reply-failure').waitFor()
    await page.reload()
    api.answer = says('Pronto.')
    await conversation(page).getByRole('button', { name: button }).click()
    await conversation(page).getByText('Pronto.').waitFor()
    expect(JSON.stringify(api.requests.findLast(({ body }) => body.stream)!.body)).toContain('PROMPT-TEMPLATE')
  }

  // The page closes before the account's models have loaded, so that nothing was asked yet.
  await newThread(page, 'Festa')
  let isClosing = false
  await page.route('**/me/features', route => isClosing && route.continue())
  await page.reload()
  await send(page, '/estruturar a festa')
  await expect.poll(() => isStored(page, '/estruturar a festa')).toBe(true)
  // `unroute` would let the held request through before the page closes.
  isClosing = true
  await page.reload()
  api.answer = says('{"resumo": "Por partes", "ramos": ["Convites"]}')
  await retry.click()
  await expect.poll(() => branchNames(page)).toEqual(['Convites'])
})

test('what a person changes in a plan on two devices is all kept, also while it runs or is made anew', async () => {
  const [page, phone] = await Promise.all([newDevice(), newDevice()].map(async device => (await device).newPage()))
  await Promise.all([page, phone].map(one => signIn(one, service.url, ana)))
  await newThread(page, 'Viagem')
  api.answer = says('{"resumo": "Por partes", "ramos": ["Trem"]}')
  await send(page, '/estruturar a viagem')
  await expect.poll(() => branchNames(page)).toEqual(['Trem'])
  await waitForReply(page)
  await openThread(phone, 'Viagem')
  await expect.poll(() => branchNames(phone)).toEqual(['Trem'])

  const run = new Promise<ScriptedRequest>(done => {
    api.answer = asked => (asked.body.stream ? done(asked) : says('Resumo.')(asked))
  })
  await card(page).getByRole('button', { name: 'Executar análise completa' }).click()
  const { say, end } = await run
  await phone.context().setOffline(true)
  await card(phone).getByTitle('Nome do ramo').fill('Navio')
  await expect.poll(() => isStored(phone, 'Navio')).toBe(true)
  const detail = (on: Page) => card(on).getByLabel('O que este ângulo vai analisar...')
  await detail(page).fill('Só à noite')
  say('Feito.')
  end()
  await card(page).getByText('executado: completa').waitFor()
  await phone.context().setOffline(false)
  for (const one of [page, phone]) {
    await expect.poll(() => branchNames(one), { timeout: 30_000 }).toEqual(['Navio'])
    await expect.poll(() => detail(one).inputValue()).toBe('Só à noite')
    await card(one).getByText('executado: completa').waitFor()
  }
  await waitForReply(page)

  const remake = later(says('{"resumo": "De novo", "ramos": ["Carro"]}'))
  const oldRun = later(says('Passagens compradas.'))
  api.answer = asked => (isPlan(asked) ? remake : asked.body.stream ? oldRun : says('Resumo.'))(asked)
  await card(page).getByRole('button', { name: 'Refazer estrutura' }).click()
  await detail(phone).fill('Com cabine')
  await expect.poll(() => detail(page).inputValue(), { timeout: 30_000 }).toBe('Com cabine')
  await card(phone).getByRole('button', { name: 'Executar análise completa' }).click()
  await conversation(phone).getByText('▶️ Executar análise completa').last().waitFor()
  remake.now()
  for (const one of [page, phone]) await expect.poll(() => branchNames(one), { timeout: 30_000 }).toEqual(['Carro'])
  // The new plan doesn't count as done because the old one was.
  oldRun.now()
  await conversation(page).getByText('Passagens compradas.').waitFor()
  expect(await card(phone).getByText('executado').count()).toBe(0)
  await conversation(phone).getByRole('button', { name: 'Desfazer' }).click()
  for (const one of [page, phone]) {
    await expect.poll(() => detail(one).inputValue(), { timeout: 30_000 }).toBe('Com cabine')
  }
})
