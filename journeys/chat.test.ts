import type { Page } from 'playwright-core'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import {
  conversation,
  isStored,
  newThread,
  openThread,
  promptBox,
  send,
  useOwnServer,
  waitForReply,
} from './conversation'
import {
  ana,
  bruno,
  newDevice,
  newGate,
  newTestSequence,
  type RunningService,
  signIn,
  signInNewAccount,
  signOut,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

let api: ScriptedApi
let service: RunningService
let page: Page
const VELMORA_DATA = temporaryFolder()

const start = (id: string, PORT = '0', more: Record<string, string> = {}) =>
  startVelmora({
    VELMORA_DATA,
    PORT,
    ...more,
    [`MODEL_API_${id}`]: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })

beforeAll(async () => {
  api = await startScriptedApi()
  service = await start('PRIMEIRA')
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
  await page.getByTitle('Ana Prado').waitFor()
})

beforeEach(() => {
  api.answer = says('Pronto.')
})

/** Answers with `beginning`, and resolves to the request, so that the test can send the rest. */
const answersHalf = (beginning: string) => {
  let onHalf!: (asked: ScriptedRequest) => void
  const half = new Promise<ScriptedRequest>(done => {
    onHalf = done
  })
  api.answer = asked => {
    if (!asked.body.stream) return says('Resumo.')(asked)
    asked.say(beginning)
    onHalf(asked)
  }
  return half
}

const reads = (text: string | RegExp) => conversation(page).getByText(text).first().waitFor()
const allText = () => conversation(page).innerText()

test('the first prompt is sent once the kind of thread is chosen, and its answer is formatted', async () => {
  await page.getByRole('button', { name: 'Criar minha primeira thread' }).click()
  await send(page, 'Compare os **dois** planos')
  await page.getByText('Escolha primeiro: Sincronizada (nuvem) ou Modo Cofre (só neste aparelho).').waitFor()
  await expect.poll(() => promptBox(page).inputValue()).toBe('Compare os **dois** planos')
  api.answer = says(
    'O segundo é **mais barato**:\n\n| Plano | Preço |\n|---|--:|\n| Um | 30 |\n| Dois | 20 |\n\n```ts\nconst preço = 20\n```\n[[RESUMO]]Fique com o segundo.[[/RESUMO]]',
  )
  // Shift+Enter and the Enter of an input method don't send.
  await promptBox(page).press('Shift+Enter')
  await promptBox(page).dispatchEvent('keydown', { key: 'Enter', isComposing: true })
  await expect.poll(() => promptBox(page).inputValue()).toBe('Compare os **dois** planos\n')
  expect(api.requests).toEqual([])
  // The prompt is sent without a second Enter.
  await page.getByRole('button', { name: /^Sincronizada/ }).click()
  await expect.poll(() => promptBox(page).evaluate(box => box === document.activeElement)).toBe(true)
  await waitForReply(page)
  const messages = conversation(page)
  await messages.locator('b', { hasText: 'mais barato' }).waitFor()
  await expect.poll(() => messages.locator('td').allInnerTexts()).toEqual(['Um', '30', 'Dois', '20'])
  await expect.poll(() => messages.locator('.code-block').innerText()).toContain('const preço = 20')
  await expect.poll(allText).toContain('Compare os **dois** planos')
  await expect.poll(allText).not.toContain('[[')
  await expect.poll(() => promptBox(page).inputValue()).toBe('')

  const { body, headers } = api.requests.find(one => one.body.stream)!
  expect(headers.authorization).toBe('Bearer chave')
  expect(body).toMatchObject({ stream: true, model: 'modelo-a', temperature: 0.7 })
  expect(body.messages.filter(one => one.role !== 'system').at(-1)).toMatchObject({
    role: 'user',
    content: expect.stringContaining('Compare os **dois** planos'),
  })
})

test('Stop keeps the text that has arrived and closes the request to the model', async () => {
  await newThread(page, 'Parada')
  const half = answersHalf('Só a primeira parte')
  await send(page, 'Conte tudo')
  const asked = await half
  await reads('Só a primeira parte')
  await send(page, 'Próxima pergunta')
  await page.getByTitle('Parar a resposta da IA').click()
  await asked.hungUp
  await waitForReply(page)
  await expect.poll(() => promptBox(page).inputValue()).toBe('Próxima pergunta')
  await expect.poll(allText).not.toContain('interrompida')

  api.answer = () => {}
  const replies = () => api.requests.filter(one => one.body.stream).length
  const before = replies()
  await promptBox(page).press('Enter')
  await expect.poll(replies).toBe(before + 1)
  await page.getByTitle('Parar a resposta da IA').click()
  await reads('Resposta interrompida antes de começar. Envie de novo quando quiser.')
})

/** Stops the page from drawing until the returned function is called. */
const holdFrames = async () => {
  const frames = await page.evaluateHandle(() => {
    const requestFrame = window.requestAnimationFrame
    const callbacks: FrameRequestCallback[] = []
    window.requestAnimationFrame = draw => callbacks.push(draw)
    return () => {
      window.requestAnimationFrame = requestFrame
      for (const draw of callbacks) requestFrame(draw)
    }
  })
  return () => frames.evaluate(resume => resume())
}

test('a double click on the button sends once or stops once', async () => {
  await newThread(page, 'Duplo clique')
  const half = answersHalf('O começo')
  const button = page.locator('#sendBtn')
  await promptBox(page).fill('Pergunta')
  await button.hover()
  const draw = await holdFrames()
  await page.mouse.down()
  await page.mouse.up()
  await page.mouse.down({ clickCount: 2 })
  // The Stop button appears under the pointer.
  await draw()
  await page.getByTitle('Parar a resposta da IA').waitFor()
  await page.mouse.up({ clickCount: 2 })
  const asked = await half
  asked.say(' e mais.')
  await reads('O começo e mais.')
  // The click leaves the focus in the prompt box.
  await page.keyboard.type('Ainda escrev')
  await button.dblclick({ delay: 100 })
  await asked.hungUp
  await waitForReply(page)
  await expect.poll(() => promptBox(page).inputValue()).toBe('Ainda escrev')
})

test('fast typing loses and repeats no letter, even if the page draws late', async () => {
  await newThread(page, 'Depressa')
  await promptBox(page).focus()
  const draw = await holdFrames()
  await page.keyboard.type('Primeira')
  await page.keyboard.press('Enter')
  await expect.poll(() => api.requests.some(({ question }) => question === 'Primeira')).toBe(true)
  await page.keyboard.type('Segunda')
  expect(await promptBox(page).inputValue()).toBe('Segunda')
  await page.getByRole('banner').getByRole('button', { name: 'Nova thread' }).focus()
  await page.keyboard.press('Enter')
  await page.keyboard.type('Terceira')
  expect(await promptBox(page).inputValue()).toBe('Terceira')
  await draw()
})

test('a prompt waits until the account’s APIs have loaded, and can be repeated if the page closes before', async () => {
  await newThread(page, 'Apressada')
  const features = newGate()
  await page.route('**/me/features', route => features.opened.then(() => route.continue()).catch(() => {}))
  await page.reload()
  await send(page, 'Já estou aqui')
  await conversation(page).getByText('gerando...').waitFor()
  await expect.poll(() => isStored(page, 'Já estou aqui')).toBe(true)
  await page.reload()
  await page.getByRole('button', { name: 'Tentar novamente' }).click()
  await page.getByLabel('gerando...').waitFor()
  features.open()
  await reads('Pronto.')
  await waitForReply(page)
  expect(await conversation(page).getByText('Pronto.').count()).toBe(1)
  await page.unroute('**/me/features')
})

test('deleting a thread stops its reply, and the next thread is answered', async () => {
  await newThread(page, 'Engano')
  const half = answersHalf('Uma longa')
  await send(page, 'Pergunta errada')
  const asked = await half
  await page.getByRole('button', { name: 'Voltar', exact: true }).first().click()
  const card = page.getByLabel('Engano', { exact: true })
  await card.hover()
  await card.getByTitle('Arquivar ou excluir').click()
  await card.getByRole('button', { name: /Excluir/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Excluir' }).click()
  await asked.hungUp
  api.answer = says('Pronto.')
  await newThread(page, 'Certa')
  await send(page, 'Pergunta certa')
  await reads('Pronto.')
  await waitForReply(page)
})

test('a reply continues in its thread while another is open, and a prompt in that one tells which thread is being answered', async () => {
  await newThread(page, 'Receitas')
  const half = answersHalf('O começo')
  await send(page, 'Pergunta da primeira')
  const asked = await half
  await reads('O começo')
  await newThread(page, 'Viagem')
  await send(page, 'Pergunta da segunda')
  await page.getByText('A thread "Receitas" ainda está sendo respondida. Clique aqui para abrir.').click()
  await reads('O começo')
  await openThread(page, 'Viagem')
  asked.say(' e o fim.')
  asked.end()
  await expect.poll(() => isStored(page, 'O começo e o fim.')).toBe(true)
  await openThread(page, 'Receitas')
  await reads('O começo e o fim.')
  await waitForReply(page)
  await expect.poll(allText).not.toContain('segunda')

  api.answer = says('Resposta da segunda.')
  await openThread(page, 'Viagem')
  await expect.poll(() => promptBox(page).inputValue()).toBe('Pergunta da segunda')
  await promptBox(page).press('Enter')
  await reads('Resposta da segunda.')
  await waitForReply(page)
  await expect.poll(allText).not.toContain('O começo')
})

test('a reload during a reply keeps the partial text and offers to ask again', async () => {
  // A Vault thread, since the sync would also store the partial text of any other.
  await useOwnServer(page, api)
  await newThread(page, 'Recarregada', 'Modo Cofre')
  const half = answersHalf('Metade da resposta')
  await send(page, 'Pergunta longa')
  await half
  await expect.poll(() => isStored(page, 'Metade da resposta')).toBe(true)
  await page.reload()
  await reads('Metade da resposta')
  await reads('Resposta interrompida.')
  api.answer = says('Agora inteira.')
  await send(page, 'De novo')
  await reads('Agora inteira.')
  await waitForReply(page)
})

test('a new answer replaces the old one only if it is complete, and the old one can be restored', async () => {
  await newThread(page, 'Outra resposta')
  api.answer = says('Primeira versão.')
  await send(page, 'Escreva')
  await reads('Primeira versão.')
  await waitForReply(page)
  api.answer = asked => asked.refuse(500, {})
  await page.getByTitle('Nova resposta').last().click()
  await page.getByText(/^Erro ao conectar: A API está com problemas agora/).waitFor()
  await reads('Primeira versão.')
  api.answer = asked => {
    asked.say('Segun')
    asked.breakOff()
  }
  await page.getByTitle('Nova resposta').last().click()
  await page.getByText(/^Erro ao conectar: A resposta da API parou no meio/).waitFor()
  await reads('Primeira versão.')
  const half = answersHalf('Terceira versão, deste tamanho')
  await page.getByTitle('Nova resposta').last().click()
  await half
  await reads('Terceira versão')
  await page.getByTitle('Parar a resposta da IA').click()
  await reads('Primeira versão.')
  api.answer = says('Segunda versão.')
  await page.getByTitle('Nova resposta').last().click()
  await reads('Segunda versão.')
  await waitForReply(page)
  await expect.poll(allText).not.toContain('Primeira versão.')
  await page.reload()
  await page.getByRole('button', { name: 'Desfazer' }).click()
  await reads('Primeira versão.')
})

/** Tests that an API's failure shows in the thread, and that the button there asks again. */
const failure = async (name: string, answer: (asked: ScriptedRequest) => void, errorText: RegExp) => {
  await newThread(page, `A API ${name}`)
  api.answer = answer
  await send(page, 'Oi')
  await reads(errorText)
  await waitForReply(page)
  await expect
    .poll(() =>
      conversation(page)
        .locator('.bubble.ai')
        .last()
        .getByTitle(/^(Favoritar esta|Nova) resposta$/)
        .count(),
    )
    .toBe(0)
  api.answer = says('Tudo certo.')
  await conversation(page).getByRole('button', { name: 'Tentar novamente' }).click()
  await reads('Tudo certo.')
  await waitForReply(page)
}

test.each<[string, (asked: ScriptedRequest) => void, RegExp]>([
  ['refuses the key', asked => asked.refuse(401, {}), /^Erro ao conectar: A API recusou a chave/],
  [
    'answers with nonsense',
    asked => asked.refuse(200, '<html>Bem-vindo</html>'),
    /^Erro ao conectar: A API respondeu algo que não é uma conversa/,
  ],
])('the thread shows the error of an API that %s, and its button asks again', failure)

test('a reply that was cut off is marked as incomplete', async () => {
  await newThread(page, 'Cortada')
  const half = answersHalf('Até aqui veio.\n\n```js\nconst metade = 1')
  await send(page, 'Conte tudo')
  const asked = await half
  await reads('Até aqui veio.')
  asked.breakOff()
  await reads('Erro ao conectar: A resposta da API parou no meio. Tente novamente.')
  await reads('Até aqui veio.')
  await expect.poll(() => conversation(page).locator('.code-block').innerText()).toBe('const metade = 1')
  await waitForReply(page)

  // An answer that a filter blocks completely isn't a connection error.
  api.answer = asked => {
    if (asked.body.stream) asked.raw('data: {"choices":[{"delta":{},"finish_reason":"content_filter"}]}\n\n')
    asked.end()
  }
  await send(page, 'E agora?')
  await conversation(page)
    .getByText(/^Um filtro da API cortou esta resposta\./)
    .waitFor()
})

test('a conversation that is too long for its model continues without its oldest part', async () => {
  await newThread(page, 'Romance')
  const maxChars = 30_000
  api.answer = asked =>
    JSON.stringify(asked.body.messages).length > maxChars
      ? asked.refuse(400, { error: { message: "This model's maximum context length is 8192 tokens." } })
      : says(`Fim do capítulo: ${asked.question.slice(0, 8)}.`)(asked)
  for (const part of ['Parte 01', 'Parte 02', 'Parte 03', 'Parte 04']) {
    await send(page, `${part} ${'do texto '.repeat(1000)}`)
    await reads(`Fim do capítulo: ${part}.`)
    await waitForReply(page)
  }
  // The part that doesn't fit isn't sent again with the next prompt.
  const before = api.requests.length
  await send(page, 'E o fim?')
  await reads('Fim do capítulo: E o fim?.')
  await waitForReply(page)
  expect(api.requests.slice(before).filter(one => one.body.stream)).toHaveLength(1)
  const sent = api.requests
    .findLast(one => one.body.stream)!
    .body.messages.map(({ content }) => String(content).slice(0, 28))
  expect(sent).toContain('[Resumo automático da conver')
  expect(sent).not.toContain('Parte 01 do texto do texto d')
})

test('a sign-out during a reply keeps it in its account, and the next account sees nothing of it', async () => {
  await newThread(page, 'Diário')
  const half = answersHalf('Segredo da Ana')
  await send(page, 'Pergunta da Ana')
  const asked = await half
  await reads('Segredo da Ana')
  await signOut(page)
  await asked.hungUp
  api.answer = says('Olá, Bruno.')
  await signInNewAccount(page, service.url, bruno, service.invite)
  await newThread(page, 'Do Bruno')
  await send(page, 'Oi')
  await reads('Olá, Bruno.')
  await waitForReply(page)
  await expect.poll(() => page.locator('body').innerText()).not.toMatch(/Ana|Diário/)

  await signOut(page)
  await signIn(page, service.url, ana)
  await openThread(page, 'Diário')
  await reads('Segredo da Ana')
  await reads('Resposta interrompida.')
})

/** The first of these tests restarts the service, and the second uses that one. */
const afterRestart = newTestSequence()

afterRestart('a prompt to a model that was removed gets an error, and the next one goes to another model', async () => {
  await newThread(page, 'Catálogo')
  await service.stop()
  service = await start('SEGUNDA', new URL(service.url).port, { MODEL_SILENCE_SECONDS: '3' })
  await send(page, 'Ainda aí?')
  await reads(/Este modelo não está mais disponível\. Confira a seleção de IA antes de enviar novamente\./)
  await send(page, 'E agora?')
  await reads('Pronto.')
  await waitForReply(page)
})

// Only this service has a short timeout for silent models: it would end the answers that other tests hold back.
afterRestart('the thread shows the error of an API that never answers, and its button asks again', () =>
  failure('never answers', () => {}, /^Erro ao conectar: A API demorou demais para responder/),
)
