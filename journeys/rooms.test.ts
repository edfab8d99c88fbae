import type { Page } from 'playwright-core'
import { beforeAll, expect, test, vi } from 'vitest'
import { conversation, dropFiles, goToGrid, newThread, openThread, promptBox, send, waitForReply } from './conversation'
import {
  ana,
  bruno,
  goOffline,
  makeAccount,
  newDevice,
  type Person,
  type RunningService,
  signIn,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

vi.setConfig({ testTimeout: 240_000, hookTimeout: 180_000 })

const carla: Person = { name: 'Carla Nunes', email: 'carla@exemplo.com', password: 'mais uma senha boa 3' }

let api: ScriptedApi
let service: RunningService
let host: Page
let second: Page
let third: Page

beforeAll(async () => {
  api = await startScriptedApi()
  service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_UMA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  for (const person of [ana, bruno, carla]) await makeAccount(service.url, person, service.invite)
  const openPageOf = async (person: Person) => {
    const page = await (await newDevice()).newPage()
    await signIn(page, service.url, person)
    return page
  }
  ;[host, second, third] = await Promise.all([ana, bruno, carla].map(openPageOf))
})

const reads = (page: Page, text: string | RegExp) => conversation(page).getByText(text).first().waitFor()
const everybodyReads = (text: string) => Promise.all([host, second, third].map(page => reads(page, text)))

/** All messages, also hidden ones, without the greeting that each device adds itself. */
const allMessages = async (page: Page) =>
  (await conversation(page).locator('.bubble.user, .bubble-content').allTextContents())
    .map(text => text.trim())
    .filter(text => !/^Oi!/.test(text))

const branch = (page: Page, at: number) => page.getByTitle('Nome do ramo').nth(at)

const faces = (page: Page, look = '') => page.locator(`#coopPresenceBar .coop-face${look}`)

/** Opens a room for the host's open thread, and returns its code. */
const openRoom = async () => {
  await host.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await host.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
  const field = host.getByLabel('Código da sala (compartilhe):')
  await expect.poll(() => field.inputValue()).toMatch(/^[A-HJ-NP-Z2-9]{8}$/)
  const code = await field.inputValue()
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  return code
}

/** Leaves the room. The host has to confirm, since that ends it for everybody. */
const leave = async (page: Page, endsIt = page === host) => {
  await page.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await page.getByRole('button', { name: 'Sair da sessão' }).click()
  if (endsIt) await page.getByRole('button', { name: 'Encerrar', exact: true }).click()
}

const makeSecondHost = async () => {
  await host.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await host.getByRole('button', { name: 'Passar a liderança para Bruno Melo' }).click()
  await host.getByRole('button', { name: 'Passar a liderança', exact: true }).click()
  // The new host has to agree.
  await second.getByText('quer passar a liderança desta sessão para você.').waitFor()
  await host.getByText('(ainda não respondeu)').waitFor()
  await second.getByRole('button', { name: 'Aceitar' }).click()
  await second.getByText('Você agora é o anfitrião desta sessão.').waitFor()
  await host.getByRole('button', { name: 'Fechar' }).last().click()
}

/** Resolves to the next question to the model, which the test then answers. */
const nextRequest = () =>
  new Promise<ScriptedRequest>(done => {
    api.answer = asked => (asked.body.stream ? done(asked) : says('Resumo.')(asked))
  })

test('three people share one thread, and all have the whole conversation after each was offline once', async () => {
  await newThread(host, 'Lançamento')
  api.answer = says('Comecem pelo nome.')
  await send(host, 'Por onde começamos?')
  await waitForReply(host)
  const code = await openRoom()
  // Many people double-click, paste the link instead of the code, and press Enter twice.
  await second.getByRole('button', { name: 'Entrar em sala CO-OP' }).dblclick({ delay: 50 })
  await second.keyboard.insertText(`${service.url}/?coop=${code.toLowerCase()} `)
  await second.keyboard.press('Enter')
  await second.keyboard.press('Enter')
  await third.goto(`${service.url}/?coop=${code}`)
  await everybodyReads('Comecem pelo nome.')
  for (const page of [host, second, third]) await expect.poll(() => faces(page).count()).toBe(3)
  expect(await second.getByRole('dialog').count()).toBe(0)

  // One person can ask at a time, and the others see who it is.
  const asked = nextRequest()
  await send(second, 'Sugira um nome')
  const { end, say } = await asked
  for (const page of [host, third]) {
    await page.getByText('está enviando uma solicitação à IA. Aguarde a vez.').waitFor()
    expect(await promptBox(page).isDisabled()).toBe(true)
  }
  say('Aurora.')
  end()
  await everybodyReads('Aurora.')

  // If two people ask at the same time, one gets the turn, and the other keeps the text.
  await expect.poll(() => promptBox(host).isEnabled()).toBe(true)
  const contested = nextRequest()
  await promptBox(host).fill('Pergunta da Ana')
  await promptBox(third).fill('Pergunta da Carla')
  await Promise.all([host, third].map(page => promptBox(page).press('Enter')))
  const first = await contested
  const [asker, waiting] = first.question.includes('Ana') ? [host, third] : [third, host]
  await expect.poll(() => promptBox(waiting).isDisabled()).toBe(true)
  expect(await promptBox(waiting).inputValue()).toMatch(/^Pergunta da/)
  first.say('Primeira resposta.')
  first.end()
  await everybodyReads('Primeira resposta.')
  await waitForReply(asker)
  api.answer = says('Segunda resposta.')
  await expect.poll(() => promptBox(waiting).isEnabled()).toBe(true)
  // The prompt box gets the focus back.
  await expect.poll(() => promptBox(waiting).evaluate(box => box === document.activeElement)).toBe(true)
  await promptBox(waiting).press('Enter')
  await everybodyReads('Segunda resposta.')

  // A line of the room's chat can be used as a prompt.
  await third.getByRole('button', { name: 'Chat da Sessão' }).click()
  await third.getByLabel('Mensagem para a equipe...').fill('E um slogan?')
  // Closing the box, to read what it covers, keeps what was written.
  await third.locator('#coopChatBox').getByRole('button', { name: 'Fechar' }).click()
  await third.getByRole('button', { name: 'Chat da Sessão' }).click()
  await third.getByLabel('Mensagem para a equipe...').press('Enter')
  await expect.poll(() => second.locator('#coopChatBadge').innerText()).toBe('1')
  await second.getByRole('button', { name: 'Chat da Sessão' }).click()
  await second.locator('.coop-chat-line').hover()
  await second.getByRole('button', { name: 'Usar como prompt para a IA' }).click()
  expect(await promptBox(second).inputValue()).toBe('E um slogan?\n\n(sugestão de Carla Nunes)')
  await promptBox(second).fill('')
  await third.getByLabel('Mensagem para a equipe...').fill('Como em https://exemplo.com/a_(b).')
  await third.getByLabel('Mensagem para a equipe...').press('Enter')
  await second.getByRole('link', { name: 'https://exemplo.com/a_(b)', exact: true }).waitFor()
  // The chat covers the right panel, and not the conversation.
  const [talk, panel] = ['#coopChatBox', 'aside.right'].map(place => second.locator(place).boundingBox())
  expect((await talk)!.x).toBeGreaterThanOrEqual((await panel)!.x)
  await second.locator('#coopChatBox').getByRole('button', { name: 'Fechar' }).click()

  // All edit the same plan, and the person who asked for it runs it.
  api.answer = says('{"resumo": "Por partes", "ramos": ["Público", "Canais"]}')
  await send(second, '/estruturar o lançamento')
  for (const page of [host, second, third]) await branch(page, 1).waitFor()
  await waitForReply(second)
  await branch(host, 0).fill('Leitores')
  await branch(third, 1).fill('Parcerias')
  for (const page of [host, second, third]) {
    await expect.poll(() => branch(page, 0).inputValue()).toBe('Leitores')
    await expect.poll(() => branch(page, 1).inputValue()).toBe('Parcerias')
  }
  api.answer = says('Plano cumprido.')
  await second.getByRole('button', { name: 'Executar análise completa' }).click()
  await everybodyReads('Plano cumprido.')
  await waitForReply(second)

  for (const [at, away] of [third, second, host].entries()) {
    const others = [host, second, third].filter(page => page !== away)
    await goOffline(away, async () => {
      for (const page of others) await expect.poll(() => faces(page, '.offline').count()).toBe(1)
    })
    api.answer = says(`Resposta ${at} sem um de nós.`)
    await send(others[0], `Pergunta ${at} sem um de nós`)
    await reads(others[1], `Resposta ${at} sem um de nós.`)
    await away.context().setOffline(false)
    await reads(away, `Resposta ${at} sem um de nós.`)
    for (const page of [host, second, third]) await expect.poll(() => faces(page, '.offline').count()).toBe(0)
  }

  // A line of the room's chat that is written without a connection looks unsent, and isn't lost.
  await goOffline(third, () => expect.poll(() => faces(host, '.offline').count()).toBe(1))
  await third.getByLabel('Mensagem para a equipe...').fill('Já volto')
  await third.getByLabel('Mensagem para a equipe...').press('Enter')
  const unsent = third.locator('.coop-chat-line', { hasText: 'Ainda não enviada' })
  await unsent.getByText('Já volto').waitFor()
  // The phone discards the page before the connection is back.
  await third.goto('about:blank')
  await third.context().setOffline(false)
  await third.goto(service.url)
  await third.getByRole('button', { name: 'Reentrar na sala' }).click()
  await host.getByRole('button', { name: 'Chat da Sessão' }).click()
  await host.locator('.coop-chat-line', { hasText: 'Já volto' }).waitFor()
  await host.locator('#coopChatBox').getByRole('button', { name: 'Fechar' }).click()

  const shared = await allMessages(host)
  expect(shared).toHaveLength(17)
  for (const page of [second, third]) await expect.poll(() => allMessages(page)).toEqual(shared)

  // After a change of host, the new one ends the session.
  await makeSecondHost()
  await third.getByRole('button', { name: 'Chat da Sessão' }).click()
  await goOffline(third, () => expect.poll(() => faces(host, '.offline').count()).toBe(1))
  await third.getByLabel('Mensagem para a equipe...').fill('Até amanhã')
  await third.getByLabel('Mensagem para a equipe...').press('Enter')
  await leave(second, true)
  await host.getByText('O anfitrião encerrou a sessão CO-OP.').waitFor()
  await third.context().setOffline(false)
  await third.getByText('A mensagem não foi enviada.').waitFor()
  for (const page of [host, third]) {
    await expect.poll(() => faces(page).count()).toBe(0)
    await goToGrid(page)
    await page.reload()
  }
  const card = third.getByLabel('Lançamento', { exact: true })
  // The buttons that a card shows on hover don't move the faces.
  const toEdge = () =>
    card.evaluate(
      card => card.getBoundingClientRect().right - card.querySelector('.stack')!.getBoundingClientRect().right,
    )
  const before = await toEdge()
  await card.hover()
  expect(await toEdge()).toBe(before)
  await card.getByRole('button', { name: /^Abrir: / }).click()
  await expect.poll(() => allMessages(third)).toEqual(shared)
  for (const asker of ['Bruno Melo', 'Carla Nunes']) await reads(third, `→ ${asker}`)
})

test('a person who comes back to a room shares only what was said in it, and learns if it was reopened meanwhile', async () => {
  await newThread(host, 'Orçamento')
  const code = await openRoom()
  await second.goto(`${service.url}/?coop=${code}`)
  await second.getByText('Você entrou na sala').waitFor()

  await goOffline(second, () => expect.poll(() => faces(host, '.offline').count()).toBe(1))
  await leave(host)
  await host.getByRole('button', { name: 'Reabrir coop' }).click()
  await host.getByText('Sessão reaberta').waitFor()
  const sent: string[] = []
  second.on('websocket', socket => socket.on('framesent', ({ payload }) => sent.push(`${payload}`)))
  await second.context().setOffline(false)
  await second.getByText('O anfitrião encerrou a sessão CO-OP.').waitFor()
  await promptBox(second).fill('Um rascunho')
  await second.getByRole('button', { name: 'Reentrar na sala' }).click()
  await second.getByText('Você entrou na sala').waitFor()
  // The room sees a prompt being typed, but not a draft from before the return.
  await promptBox(second).press('End')
  await promptBox(second).press('Backspace')
  await second.evaluate(() => new Promise(done => setTimeout(done, 400)))
  await promptBox(second).fill('')
  await promptBox(second).fill('Bom dia')
  await expect.poll(() => sent.join()).toContain('Bom dia')
  expect(sent.join()).not.toContain('rascunh')
  await promptBox(second).fill('')

  // The host can also continue alone.
  await host.reload()
  api.answer = says('Só você lê.')
  await send(host, 'Só para a Ana')
  await reads(host, 'Só você lê.')
  await waitForReply(host)
  // A prompt that is sent while the room is opening is for everybody.
  await host.context().setOffline(true)
  await host.getByRole('button', { name: 'Reabrir coop' }).click()
  await host.getByRole('button', { name: 'Manter só comigo' }).click()
  api.answer = says('Todos leem.')
  await send(host, 'Já estão aí?')
  await host.context().setOffline(false)
  await reads(second, 'Todos leem.')
  await waitForReply(host)

  await makeSecondHost()
  await second.reload()
  api.answer = says('Fica entre nós.')
  await send(second, 'Só para mim')
  await reads(second, 'Fica entre nós.')
  await waitForReply(second)
  await second.context().setOffline(true)
  await second.getByRole('button', { name: 'Reentrar na sala' }).click()
  api.answer = says('Para todos.')
  await send(second, 'E agora?')
  await second.context().setOffline(false)
  await reads(host, 'Para todos.')
  const together = ['Já estão aí?', 'Todos leem.']
  expect(await allMessages(host)).toEqual(['Só para a Ana', 'Só você lê.', ...together, 'E agora?', 'Para todos.'])
  expect(await allMessages(second)).toEqual([...together, 'Só para mim', 'Fica entre nós.', 'E agora?', 'Para todos.'])

  // The model doesn't get the private messages either when the whole room reads its answer.
  await waitForReply(second)
  api.answer = says('{"titulo": "Nome para todos"}')
  await send(second, 'Renomeie esta conversa')
  await reads(host, 'Nome para todos')
  for (const question of ['E agora?', 'Renomeie esta conversa']) {
    const bodies = api.requests
      .filter(asked => asked.question.includes(question))
      .map(({ body }) => JSON.stringify(body))
    expect(bodies).not.toEqual([])
    expect(bodies.join()).not.toMatch(/Só para mim|entre nós/)
  }
  await leave(host, false)
})

test('a person who goes on writing in another thread while a room opens slowly stays there', async () => {
  await newThread(host, 'Mudança')
  const code = await openRoom()
  await newThread(second, 'Diário')
  await goToGrid(second)
  await second.context().setOffline(true)
  await second.getByRole('button', { name: 'Entrar em sala CO-OP' }).click()
  await second.keyboard.insertText(code)
  await second.keyboard.press('Enter')
  await openThread(second, 'Diário')
  await promptBox(second).fill('Só para mim')
  await second.context().setOffline(false)
  const notice = second.getByText('Você entrou na sala')
  await notice.waitFor()
  expect(await promptBox(second).inputValue()).toBe('Só para mim')
  await notice.click()
  await expect.poll(() => second.getByLabel('Título da thread').inputValue()).toBe('Mudança')
  expect(await promptBox(second).inputValue()).toBe('')
  await leave(second)
  await leave(host)
})

test('results of commands and documents reach everybody in the same order', async () => {
  await newThread(host, 'Contas')
  const code = await openRoom()
  await second.goto(`${service.url}/?coop=${code}`)
  await second.getByText('Você entrou na sala').waitFor()
  await send(second, '/task')
  await reads(host, 'Nenhum app de projetos conectado ainda.')
  await dropFiles(second.getByRole('button', { name: /^Arraste PDFs/ }), [
    { name: 'contas.txt', type: 'text/plain', bytes: Buffer.from('Contas: 1.200 euros em maio.') },
  ])
  const analysis = nextRequest()
  await second.getByRole('button', { name: 'Analisar com IA' }).click()
  const { say, end } = await analysis
  await reads(host, 'contas.txt')
  say('Maio custou 1.200.')
  end()
  await reads(host, 'Maio custou 1.200.')
  await waitForReply(second)
  api.answer = says('Combinado.')
  await send(host, 'Então seguimos')
  await reads(second, 'Combinado.')
  await waitForReply(host)
  const order = /\/task.*Nenhum app.*contas\.txt.*Maio custou.*Então seguimos.*Combinado/s
  for (const page of [host, second]) expect(await conversation(page).innerText()).toMatch(order)

  // An answer that was cut off by a reload arrives late, but in its place after its question.
  const cut = nextRequest()
  await send(second, 'Quanto em junho?')
  ;(await cut).say('Junho custou menos')
  await reads(second, 'Junho custou menos')
  await second.waitForTimeout(1500)
  await second.goto('about:blank')
  api.answer = says('Até sexta.')
  await expect.poll(() => promptBox(host).isEnabled()).toBe(true)
  await send(host, 'Até quando?')
  await reads(host, 'Até sexta.')
  await waitForReply(host)
  await second.goto(`${service.url}/?coop=${code}`)
  await reads(host, 'Junho custou menos')
  const inOrder = /Quanto em junho.*Junho custou menos.*Até quando.*Até sexta/s
  for (const page of [host, second]) await expect.poll(() => conversation(page).innerText()).toMatch(inOrder)

  // A room's link opens the room, whatever the window showed before.
  await host.getByRole('button', { name: 'Admin', exact: true }).click()
  await host.getByRole('button', { name: 'Voltar ao app' }).waitFor()
  await host.goto(`${service.url}/?coop=${code}`)
  await host.getByText('Você entrou na sala').waitFor()
  await leave(host)
})

test('whoever joins a long conversation can search all of it with the browser', async () => {
  await newThread(host, 'Atas')
  api.answer = says('Um ponto.\n\n'.repeat(60))
  const questions = Array.from({ length: 12 }, (_, at) => `Pergunta ${at + 1}.`)
  for (const question of questions) {
    await send(host, question)
    await waitForReply(host)
  }
  const code = await openRoom()
  await second.goto(`${service.url}/?coop=${code}`)
  for (const question of questions) await expect.poll(() => conversation(second).textContent()).toContain(question)
  await leave(host)
})

test('a repeated answer reaches everybody, and prompts written alone stay private', async () => {
  await newThread(host, 'Cores')
  api.answer = says('Azul.')
  await send(host, 'Que cor?')
  await waitForReply(host)
  const code = await openRoom()
  await second.goto(`${service.url}/?coop=${code}`)
  await reads(second, 'Azul.')

  // Only the person who asked can request a new answer.
  expect(await second.getByRole('button', { name: 'Nova resposta' }).count()).toBe(0)
  const newAnswer = nextRequest()
  await host.getByRole('button', { name: 'Nova resposta' }).click()
  const { say, end } = await newAnswer
  await second.getByText('está enviando uma solicitação à IA. Aguarde a vez.').waitFor()
  say('Verde.')
  end()
  await reads(second, 'Verde.')
  for (const page of [host, second]) await expect.poll(() => allMessages(page)).toEqual(['Que cor?', 'Verde.'])

  // Everybody sees an error, but only the person who asked can retry.
  api.answer = asked => asked.refuse(500, { error: { message: 'sobrecarga' } })
  await send(host, 'E qual fundo?')
  for (const page of [host, second]) await reads(page, /sobrecarga|Tente novamente/)
  expect(await second.getByRole('button', { name: 'Tentar novamente' }).count()).toBe(0)
  api.answer = says('Branco.')
  await host.getByRole('button', { name: 'Tentar novamente' }).click()
  await reads(second, 'Branco.')
  await waitForReply(host)
  const colours = ['Que cor?', 'Verde.', 'E qual fundo?', 'Branco.', 'E a letra?', 'Cinza.', 'E a borda?', 'Nenhuma.']

  // A change made offline waits for the turn that another person has by then.
  api.answer = says('Cinza.')
  await send(second, 'E a letra?')
  await reads(host, 'Cinza.')
  await waitForReply(second)
  api.answer = says('Preta.')
  await second.getByRole('button', { name: 'Nova resposta' }).click()
  await reads(host, 'Preta.')
  await waitForReply(second)
  await goOffline(second, () => expect.poll(() => faces(host, '.offline').count()).toBe(1))
  await second.getByRole('button', { name: 'Desfazer' }).click()
  await reads(second, 'Cinza.')
  const border = nextRequest()
  await send(host, 'E a borda?')
  const asked = await border
  await second.context().setOffline(false)
  await second.getByText('está enviando uma solicitação à IA. Aguarde a vez.').waitFor()
  asked.say('Nenhuma.')
  asked.end()
  for (const page of [host, second]) await expect.poll(() => allMessages(page)).toEqual(colours)
  await waitForReply(host)

  // The session continues while the person looks at another thread, and is one click away.
  await newThread(second, 'Outra')
  await second.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await second.getByRole('button', { name: 'Abrir thread' }).click()
  await leave(second)

  const privateAnswer = nextRequest()
  await send(second, 'Só para mim')
  const privateRequest = await privateAnswer
  privateRequest.say('Fica ')
  await second.getByRole('button', { name: 'Reentrar na sala' }).click()
  await second.getByText('Você entrou na sala').waitFor()
  privateRequest.say('comigo.')
  privateRequest.end()
  await reads(second, 'Fica comigo.')
  await waitForReply(second)
  api.answer = says('Para todos.')
  await send(second, 'E agora?')
  await reads(host, 'Para todos.')
  const sharedMessages = [...colours, 'E agora?', 'Para todos.']
  expect(await allMessages(host)).toEqual(sharedMessages)

  // Hidden messages aren't shared when a room opens again. Restored ones return to their place for everybody.
  await waitForReply(host)
  await host.locator('#promptsContent').getByRole('button', { name: 'Voltar' }).first().click()
  await leave(host)
  await host.getByRole('button', { name: 'Reabrir coop' }).click()
  await host.getByText('Sessão reaberta').waitFor()
  await third.goto(`${service.url}/?coop=${code}`)
  await reads(third, 'Que cor?')
  expect(await allMessages(third)).toEqual(['Que cor?'])
  await second.getByRole('button', { name: 'Reentrar na sala' }).click()
  await reads(third, 'Para todos.')
  await host.getByText('clique para restaurar tudo').click()
  api.answer = says('Agora sim.')
  await send(host, 'Tudo de volta?')
  for (const page of [host, third])
    await expect.poll(() => allMessages(page)).toEqual([...sharedMessages, 'Tudo de volta?', 'Agora sim.'])
  await leave(host)
})

test('the host can take back a turn, and remove a person from the room', async () => {
  await newThread(host, 'Prazos')
  const code = await openRoom()
  await second.goto(`${service.url}/?coop=${code}`)
  await second.getByText('Você entrou na sala').waitFor()
  const lateAnswer = nextRequest()
  await send(second, 'Quando?')
  const { say, end } = await lateAnswer
  await expect.poll(() => promptBox(host).isDisabled()).toBe(true)
  await host.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await host.getByRole('button', { name: 'Liberar a vez' }).click()
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  await expect.poll(() => promptBox(host).isEnabled()).toBe(true)
  api.answer = says('Na sexta.')
  await send(host, 'E até quando?')
  await reads(second, 'Na sexta.')
  say('Amanhã.')
  end()
  await reads(host, 'Amanhã.')
  await waitForReply(second)
  for (const page of [host, second]) {
    await expect.poll(() => allMessages(page)).toEqual(['Quando?', 'Amanhã.', 'E até quando?', 'Na sexta.'])
  }

  // A prompt that is deleted while it waits for the network isn't sent.
  await host.context().setOffline(true)
  await send(host, 'Esqueça isto')
  await promptBox(host).fill('')
  await host.context().setOffline(false)
  api.answer = says('Na terça.')
  await promptBox(host).fill('E quando começa?')
  await expect
    .poll(async () => {
      await promptBox(host).press('Enter')
      return promptBox(host).inputValue()
    })
    .toBe('')
  await reads(second, 'Na terça.')
  expect(await allMessages(second)).not.toContain('Esqueça isto')
  await waitForReply(host)

  // A person who was removed from the room continues alone in their copy of the thread.
  await makeSecondHost()
  await second.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await second.getByRole('button', { name: 'Remover Ana Prado da sala' }).click()
  await second.getByRole('button', { name: 'Remover', exact: true }).click()
  await host.getByText('O anfitrião tirou você desta sala.').waitFor()
  await host.getByText('O anfitrião tirou você desta sala.').waitFor({ state: 'hidden' })
  await host.getByRole('button', { name: 'Reabrir coop' }).click()
  await host.getByText('O anfitrião tirou você desta sala.').waitFor()
  api.answer = says('Sozinha.')
  await send(host, 'Quem vem?')
  await reads(host, 'Sozinha.')
  await waitForReply(host)
  await second.getByRole('button', { name: 'Fechar' }).last().click()
  await leave(second, false)
  await host.getByRole('button', { name: 'Reabrir coop' }).click()
  await host.getByRole('button', { name: 'Manter só comigo' }).click()
  await host.getByText('Sessão reaberta').waitFor()
  await second.getByRole('button', { name: 'Reentrar na sala' }).click()
  await second.getByText('Você entrou na sala').waitFor()

  await host.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await host.getByRole('button', { name: 'Remover Bruno Melo da sala' }).click()
  await host.getByRole('button', { name: 'Remover', exact: true }).click()
  await second.getByText('O anfitrião tirou você desta sala.').waitFor()
  await host.getByText('(1/6)').waitFor()
  await second.getByRole('button', { name: 'Reentrar na sala' }).click()
  await second.getByText('O anfitrião tirou você desta sala.').waitFor()
  expect(await host.getByText('(1/6)').count()).toBe(1)
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  await leave(host, false)

  // The list of removed people is kept for the next room under the same code.
  await host.getByRole('button', { name: 'Reabrir coop' }).click()
  await host.getByRole('button', { name: 'Manter só comigo' }).click()
  await host.getByText('Sessão reaberta').waitFor()
  await second.getByText('O anfitrião tirou você desta sala.').waitFor({ state: 'hidden' })
  await second.getByRole('button', { name: 'Reentrar na sala' }).click()
  await second.getByText('O anfitrião tirou você desta sala.').waitFor()
  await leave(host, false)
})

test('the conversation of a room is on a person’s other devices after a sign-out', async () => {
  await newThread(host, 'Viagem')
  const code = await openRoom()
  const [firstDevice, otherDevice] = [await (await newDevice()).newPage(), await (await newDevice()).newPage()]
  await signIn(firstDevice, service.url, carla)
  await firstDevice.goto(`${service.url}/?coop=${code}`)
  await firstDevice.getByText('Você entrou na sala').waitFor()
  api.answer = says('De trem.')
  await send(firstDevice, 'Como vamos?')
  await reads(host, 'De trem.')
  await waitForReply(firstDevice)
  await firstDevice.locator('.person .face').click()
  await firstDevice.getByRole('button', { name: 'Sair', exact: true }).click()
  await firstDevice.getByLabel('E-mail').waitFor()
  await signIn(otherDevice, service.url, carla)
  await otherDevice.getByRole('button', { name: 'Abrir: Viagem' }).click()
  await reads(otherDevice, 'De trem.')
  await leave(host)
})

test('archiving a thread leaves its room, which stays open for a return', async () => {
  await newThread(host, 'Reforma')
  const code = await openRoom()
  const enter = async (page: Page) => {
    await page.goto(`${service.url}/?coop=${code}`)
    await page.getByText('Você entrou na sala').waitFor()
  }
  await enter(second)
  const archive = async (page: Page) => {
    await page.getByRole('dialog').getByRole('button', { name: 'Arquivar' }).click()
    await host.getByText('você saiu da sessão CO-OP dela').waitFor()
    await expect.poll(() => faces(second, '.offline').count()).toBe(1)
  }
  await host.getByRole('button', { name: 'Mais ações' }).click()
  await host.getByRole('button', { name: 'Arquivar', exact: true }).click()
  await archive(host)

  // A person who joins again finds the thread among their threads again.
  await enter(host)
  const other = await (await newDevice()).newPage()
  await signIn(other, service.url, ana)
  const card = other.getByRole('article', { name: 'Reforma' })
  await card.getByRole('button', { name: 'Arquivar ou excluir' }).click()
  await card.getByRole('button', { name: 'Arquivar', exact: true }).click()
  await archive(other)
})

test('a room sees nothing of what is typed in another window, and ends when that moves the thread to the Vault', async () => {
  await newThread(host, 'Diagnóstico')
  const code = await openRoom()
  await second.goto(`${service.url}/?coop=${code}`)
  await second.getByText('Você entrou na sala').waitFor()
  const seen = (text: string) => second.locator('#coopLiveTyping', { hasText: text })
  const other = await host.context().newPage()
  await other.goto(service.url)
  await promptBox(other).click()
  // Another draft doesn't hide what is typed in the room.
  await Promise.all([
    promptBox(host).pressSequentially('Para todos aqui', { delay: 120 }),
    promptBox(other).pressSequentially('Nada', { delay: 400 }),
  ])
  await seen('Para todos aqui').waitFor()
  await promptBox(host).fill('')
  await openThread(other, 'Diagnóstico')
  await expect.poll(() => promptBox(other).inputValue()).toBe('')

  // What is typed outside of the room stays private, even if the person goes on in the window that is in it.
  await promptBox(other).pressSequentially('Só para mim')
  await expect.poll(() => promptBox(host).inputValue()).toBe('Só para mim')
  await promptBox(host).press('Backspace')
  await host.waitForTimeout(1000)
  expect(await seen('Só para').count()).toBe(0)
  await promptBox(host).fill('')
  await promptBox(host).pressSequentially('Para todos')
  await seen('Para todos').waitFor()

  await other.locator('.thread-kind-badge').click()
  await host.getByText('Sessão encerrada.').waitFor()
  await second.getByText('Você não está conectado.').waitFor()
  await other.close()
})

test('a host with two devices in different languages doesn’t keep changing the room’s language', async () => {
  const other = await (await newDevice()).newPage()
  await signIn(other, service.url, ana)
  await other.locator('.person .face').click()
  await other.getByRole('button', { name: 'Meu perfil' }).click()
  await other.getByLabel('Idioma').selectOption('English')
  await other
    .getByRole('dialog')
    .getByRole('button', { name: /^(Salvar|Save)$/ })
    .click()
  await other.getByRole('dialog').waitFor({ state: 'detached' })

  await newThread(host, 'Idiomas')
  const code = await openRoom()
  const frames: string[] = []
  other.on('websocket', socket => socket.on('framesent', ({ payload }) => frames.push(`${payload}`)))
  await other.goto(`${service.url}/?coop=${code}`)
  const languages = () => frames.filter(text => text.includes('hostLang')).length
  await expect.poll(languages).toBeGreaterThan(0)
  await other.waitForTimeout(1000)
  expect(languages()).toBe(1)
})
