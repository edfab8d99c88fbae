import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { readSettings } from '../service/settings'
import { startService } from '../service/start'
import { startFakeVendors } from '../service/tasks/fake-vendors'
import {
  conversation,
  dropFiles,
  goToGrid,
  newThread,
  openThread,
  promptBox,
  send,
  waitForFiles,
  waitForReply,
} from './conversation'
import {
  ana,
  atTheEnd,
  bruno,
  makeAccount,
  newDevice,
  type Person,
  signIn,
  signUp,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedRequest, says, startScriptedApi } from './scripted-api'

vi.setConfig({ testTimeout: 240_000, hookTimeout: 180_000 })

const carla: Person = { name: 'Carla Nunes', email: 'carla@exemplo.com', password: 'mais uma senha boa 3' }

/** The model's analysis of each part of a document. */
const analysis = {
  resumo: 'O salário de cada um.',
  nodes: [{ id: 'teto', label: 'Teto salarial', type: 'conceito', summary: 'Nove mil.' }],
  edges: [],
  perguntas: {},
}
const isAnalysis = ({ question }: ScriptedRequest) => /^(Documento:|Analise o texto abaixo)/.test(question)

test('a room and its model get only what was shared there, and what people write alone stays private', async () => {
  const api = await startScriptedApi()
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_UMA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  const enterAs = async (person: Person) => {
    await makeAccount(service.url, person, service.invite)
    const page = await (await newDevice()).newPage()
    await signIn(page, service.url, person)
    return page
  }
  const [host, second, third] = [await enterAs(ana), await enterAs(bruno), await enterAs(carla)]

  const answer = (text: string) => {
    api.answer = asked =>
      says(isAnalysis(asked) ? JSON.stringify(analysis) : asked.body.stream ? text : 'Resumo.')(asked)
  }
  /** Returns all messages of the latest request whose question ends like this. */
  const sentWith = async (question: string) => {
    const find = () => api.requests.findLast(asked => asked.body.stream && asked.question.endsWith(question))
    await expect.poll(find).toBeTruthy()
    return find()!
      .body.messages.map(({ content }) => content)
      .join('\n')
  }
  /** The first page asks a question, and the others wait until they see the answer. */
  const ask = async (question: string, text: string, [asker, ...others]: Page[]) => {
    answer(text)
    await expect.poll(() => promptBox(asker).isEnabled()).toBe(true)
    await send(asker, question)
    for (const page of [asker, ...others]) await conversation(page).getByText(text).first().waitFor()
    await waitForReply(asker)
    return sentWith(question)
  }
  const text = (page: Page) => conversation(page).innerText()
  const bubble = (page: Page, words: string) => conversation(page).locator('.line', { hasText: words }).last()
  const leave = async (page: Page) => {
    await page.getByRole('button', { name: 'Gerenciar sessão' }).click()
    await page.getByRole('button', { name: 'Sair da sessão' }).click()
    if (page === host) await page.getByRole('button', { name: 'Encerrar', exact: true }).click()
    await page.getByText('Sessão encerrada.').waitFor()
  }
  const comeBack = async (page: Page) => {
    await page.getByRole('button', { name: 'Reentrar na sala' }).click()
    await page.getByText('Você entrou na sala').waitFor()
  }
  const addToBase = async (name: string, ...others: string[]) => {
    const button = host.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' })
    await dropFiles(
      host.getByRole('button', { name: /^Arraste PDFs/ }),
      [name, ...others].map(name => ({ name, bytes: Buffer.from(`Salários de ${name}: nove mil por mês.`) })),
    )
    await button.click()
    await host.getByRole('button', { name: 'Continuar' }).click()
    for (const other of others) await host.getByText(`${other} não entrou na base de conhecimento.`).waitFor()
    await conversation(host).getByText(`"${name}" entrou na base desta thread`).waitFor()
  }

  // Before the room opens, the host sends a file with a prompt, and adds a document to the knowledge base.
  await newThread(host, 'Proposta')
  await dropFiles(promptBox(host), [
    { name: 'contrato.txt', type: 'text/plain', bytes: Buffer.from('A cláusula nove proíbe multas.') },
  ])
  await waitForFiles(host, 'contrato.txt')
  expect(await ask('Guarde o contrato', 'Guardado.', [host])).toContain('cláusula nove')
  await addToBase('janeiro.txt')

  // Opening the room shares the whole conversation, as the dialog says, but not the knowledge base.
  await host.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await host.getByText('Quem entrar lê toda a conversa até aqui.').waitFor()
  await host.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
  const field = host.getByLabel('Código da sala (compartilhe):')
  await expect.poll(() => field.inputValue()).toMatch(/^\w{8}$/)
  const code = await field.inputValue()
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  for (const page of [second, third]) {
    await page.goto(`${service.url}/?coop=${code}`)
    await conversation(page).getByText('Guardado.').waitFor()
    expect(await text(page)).toContain('contrato.txt')
    expect(await text(page)).not.toMatch(/cláusula|salári/i)
  }

  // Only the model of the person who has the file gets its text, in later questions too.
  const everybody = [host, second, third]
  const hostRequest = await ask('Que multa há?', 'Nenhuma multa.', everybody)
  expect(hostRequest).toContain('cláusula nove')
  expect(hostRequest).not.toMatch(/salári/i)
  const memberRequest = await ask('E para nós?', 'Falta o contrato.', [second, host, third])
  expect(memberRequest).toMatch(/📎 contrato\.txt.*Nenhuma multa\..*cujo conteúdo você não recebeu/s)
  expect(memberRequest).not.toContain('cláusula')

  // A base doesn't take this table. The chat gets such files instead, but not in a room.
  await addToBase('fevereiro.txt', 'fevereiro.csv')
  await host.locator('.files-panel').getByTitle('Guardado (não analisado)').waitFor()
  await bubble(host, 'fevereiro.txt').getByText('Só você').waitFor()
  await ask('Seguimos?', 'Sigam.', everybody)
  for (const page of [second, third]) expect(await text(page)).not.toMatch(/fevereiro|salári/i)

  // All of them edit the same plan.
  const branch = (page: Page, at = 0) => page.getByTitle('Nome do ramo').nth(at)
  api.answer = says('{"resumo": "Por partes", "ramos": ["Público", "Canais"]}')
  await send(host, '/estruturar o lançamento')
  await waitForReply(host)
  await branch(second).fill('Leitores')
  for (const page of everybody) await expect.poll(() => branch(page).inputValue()).toBe('Leitores')

  // The host continues alone, replaces an answer of the room, and edits the plan.
  await leave(host)
  await branch(host).fill('Cortes')
  expect(await ask('Só para mim: quem eu corto?', 'Corte o Bruno.', [host])).toContain('Sigam.')
  answer('Corte a Carla.')
  await bubble(host, 'Corte o Bruno.').getByRole('button', { name: 'Nova resposta' }).click()
  await conversation(host).getByText('Corte a Carla.').waitFor()
  await waitForReply(host)
  answer('Cobrem multa do Bruno.')
  await bubble(host, 'Nenhuma multa.').getByRole('button', { name: 'Nova resposta' }).click()
  await bubble(host, 'Cobrem multa do Bruno.').getByText('Só você').waitFor()
  await waitForReply(host)

  // A public link would show all that to everybody, which its dialog says.
  await host.getByRole('button', { name: 'Mais ações' }).click()
  await host.getByRole('button', { name: 'Link público', exact: true }).click()
  await host.getByText(/vão também as mensagens marcadas "Só você": \d+\./).waitFor()
  await host.getByRole('button', { name: 'Fechar' }).last().click()

  // What a member writes alone stays in that member's copy of the thread.
  await ask('Só do Bruno', 'Entre nós dois.', [second])
  await branch(second, 1).fill('Canal do Bruno')

  await host.getByRole('button', { name: 'Reabrir coop' }).click()
  await host.getByText('Só para mim: quem eu corto?').last().waitFor()
  await host.getByRole('button', { name: 'Manter só comigo' }).click()
  await host.getByText('Sessão reaberta').waitFor()
  await comeBack(second)
  await comeBack(third)
  const afterReturn = await ask('Quem vem?', 'Todos vêm.', everybody)
  expect(afterReturn).toMatch(/cláusula nove.*Nenhuma multa\..*Sigam\./s)
  expect(afterReturn).not.toMatch(/cort[eo]|Cobrem|Só do Bruno/i)
  expect(await ask('E quando?', 'Na sexta.', [second, host, third])).not.toMatch(/cort[eo]|Cobrem|Só do Bruno/i)
  for (const page of [second, third]) expect(await text(page)).not.toMatch(/corto|Corte|Cobrem/)
  for (const page of [host, third]) expect(await text(page)).not.toContain('Só do Bruno')
  expect(await text(host)).toContain('Cobrem multa do Bruno.')
  expect(await text(second)).toContain('Entre nós dois.')
  const branches = async (page: Page) => [await branch(page).inputValue(), await branch(page, 1).inputValue()]
  expect(await Promise.all(everybody.map(branches))).toEqual([
    ['Cortes', 'Canais'],
    ['Leitores', 'Canal do Bruno'],
    ['Leitores', 'Canais'],
  ])

  // A new answer to a private prompt stays private, and replaces the old one in its place.
  answer('Corte ninguém.')
  await bubble(host, 'Corte a Carla.').getByRole('button', { name: 'Nova resposta' }).click()
  await conversation(host).getByText('Corte ninguém.').waitFor()
  await waitForReply(host)
  expect(await sentWith('quem eu corto?')).toContain('Sigam.')
  expect(await text(host)).toMatch(/quem eu corto\?.*Corte ninguém\..*Quem vem\?/s)

  // A person who was removed from the room gets no more messages.
  await host.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await host.getByRole('button', { name: 'Remover Carla Nunes da sala' }).click()
  await host.getByRole('dialog').last().getByRole('button', { name: 'Remover', exact: true }).click()
  await third.getByText('O anfitrião tirou você desta sala.').waitFor()
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  await ask('E sem a Carla?', 'Somos dois.', [host, second])
  expect(await text(third)).not.toContain('sem a Carla')

  // The host can agree to share what was written alone. That doesn't cover what another window adds before the click.
  await leave(host)
  await host.getByRole('button', { name: 'Reabrir coop' }).click()
  const otherWindow = await host.context().newPage()
  await otherWindow.goto(service.url)
  await openThread(otherWindow, 'Proposta')
  await ask('Ainda sozinha', 'Fica no escuro.', [otherWindow, host])
  await otherWindow.close()
  await host.getByRole('button', { name: 'Mostrar à sala' }).click()
  await host.getByText('Sessão reaberta').waitFor()
  await comeBack(second)
  await conversation(second).getByText('Corte ninguém.').waitFor()
  expect(await text(second)).not.toMatch(/salári|sozinha|escuro/i)
  await conversation(second).getByRole('button', { name: 'Desfazer' }).last().click()
  await expect.poll(() => branches(second)).toEqual(['Cortes', 'Canais'])
  expect(await ask('Tudo certo?', 'Tudo.', [second, host])).toContain('Corte ninguém.')
  await goToGrid(second)
  await expect.poll(() => second.getByRole('article', { name: 'Proposta' }).count()).toBe(1)
})

test('an organisation’s documents and instructions are used only while all people in the room belong to it, and all see the sources', async () => {
  const api = await startScriptedApi()
  const vendors = await startFakeVendors({
    'pt.wikipedia.org/w/api.php': {
      query: { search: [{ title: 'Piscina', pageid: 7, snippet: 'Um tanque de água', timestamp: '' }] },
    },
  })
  const settings = readSettings({
    VELMORA_DATA: temporaryFolder(),
    PORT: '0',
    TASK_TOOLS_URL: vendors.url,
    MODEL_API_UMA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: ['modelo-a'], shared: true }),
  })
  const service = await startService(settings, 'dist/page')
  atTheEnd(() => service.close())
  await service.backend.live.update({
    'invites/CHEFE': { active: true, role: 'orgadmin', orgId: 'acme' },
    'invites/COLEGA': { active: true, role: 'member', orgId: 'acme' },
    'invites/FORA': { active: true, role: 'domestic' },
  })
  await service.backend.store.execute("insert into instructions values ('org:acme', 'Cite a norma interna.', 1)")
  const enterAs = async (person: Person, code: string) => {
    const device = await newDevice()
    await device.clock.install()
    const page = await device.newPage()
    await signUp(page, service.url, person, code)
    return page
  }
  const [host, colleague, outsider] = [
    await enterAs(ana, 'CHEFE'),
    await enterAs(bruno, 'COLEGA'),
    await enterAs(carla, 'FORA'),
  ]
  const press = (name: string) => host.getByRole('button', { name, exact: true }).click()
  for (const name of ['Admin', 'Conhecimento', 'Novo projeto de conhecimento']) await press(name)
  await host.getByLabel('Nome do novo projeto:').getByRole('textbox').fill('Manuais')
  await press('Salvar')
  const buffer = Buffer.from('A água da piscina é aquecida somente aos sábados.')
  await host.getByLabel('Adicionar arquivo').setInputFiles({ name: 'piscina.md', mimeType: 'text/markdown', buffer })
  await host.getByRole('button', { name: 'Editar .md: piscina.md' }).waitFor()
  await press('Voltar ao app')

  await newThread(host, 'Verão')
  await host.locator('.right select').selectOption({ label: 'Manuais' })
  await press('Co-Op: colaborar nesta thread')
  await press('Iniciar nova sessão CO-OP')
  const field = host.locator('#shareInviteLinkInput')
  await expect.poll(() => field.inputValue()).toMatch(/coop=\w{8}$/)
  const link = await field.inputValue()
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  const enter = async (page: Page) => {
    await page.goto(link)
    await page.getByText('Você entrou na sala').waitFor()
    await host
      .locator('#coopPresenceBar')
      .getByTitle(page === colleague ? bruno.name : carla.name)
      .waitFor()
  }
  const ask = async (question: string) => {
    await send(host, question)
    // The prompt is sent once the room has given the turn.
    await conversation(host).getByText(question).first().waitFor()
    await waitForReply(host)
    return JSON.stringify(api.requests.findLast(asked => asked.body.stream)?.body.messages)
  }
  await enter(colleague)
  expect(await ask('Quando a piscina é aquecida?')).toMatch(/norma interna.*somente aos sábados/)
  await conversation(colleague).getByRole('button', { name: 'Fontes' }).click()
  await colleague.getByRole('dialog').getByRole('link', { name: 'Piscina' }).waitFor()

  /** Moves the colleague, who stays in the room, to another organisation, and waits until the host's page knows. */
  const moveColleague = async (organisation: string) => {
    const sql = `update members set org_id = ? where uid = (select uid from members where code = 'COLEGA')`
    await service.backend.store.execute(sql, [organisation])
    const update = host.waitForResponse(/company-members/)
    await host.clock.runFor('05:00')
    await (await update).finished()
  }
  await moveColleague('outra')
  expect(await ask('Quando a piscina é aquecida agora?')).not.toMatch(/norma interna|somente aos sábados/)
  await moveColleague('acme')
  expect(await ask('Em que dias a piscina é aquecida?')).toMatch(/norma interna.*somente aos sábados/)
  await enter(outsider)
  expect(await ask('E quando a piscina é limpa?')).not.toMatch(/norma interna|somente aos sábados/)
})
