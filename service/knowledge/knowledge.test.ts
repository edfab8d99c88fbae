import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { REASONS } from '../../common/extract/document'
import { hashOf } from '../../common/hash'
import type { KnowledgeDocument, UploadLine } from '../../common/knowledge'
import { type ScriptedRequest, says, startScriptedApi } from '../../journeys/scripted-api'
import { type Person, startTestService } from '../models/test-service'
import { readAnswer } from './analysis'

const api = await startScriptedApi()
const { service, newPerson } = await startTestService({
  MODEL_API_COMUM: JSON.stringify({ baseUrl: `${api.url}/v1`, models: api.models }),
})

const POOL = `# Regras do condomínio\r\n\r\n## Piscina\r\n\r\nA água é aquecida somente aos sábados de junho a agosto.\r\n\r\n## Garagem\r\n\r\nCada unidade tem uma vaga.`

/** What a model makes of any part: two concepts, and words that the text doesn't have. */
const analysis = {
  resumo: 'Regras de uso da piscina e da garagem.',
  nodes: [
    { id: 'a', label: 'Piscina', type: 'conceito', summary: 'Onde se nada.' },
    { id: 'b', label: 'Água aquecida', type: 'serviço', summary: 'Só no fim de semana.' },
  ],
  edges: [
    { source: 'a', target: 'b', relation: 'tem' },
    { source: 'a', target: 'ninguém', relation: 'tem' },
  ],
  perguntas: { 1: 'nadar, banho, frio' },
}
const analyse = (asked: ScriptedRequest) =>
  says(asked.question.startsWith('Documento:') ? `\`\`\`json\n${JSON.stringify(analysis)}\n\`\`\`` : 'Resposta.')(asked)

const base64 = (text: string) => Buffer.from(text).toString('base64')
const lines = async (answer: Response): Promise<UploadLine[]> =>
  (await answer.text())
    .trim()
    .split('\n')
    .map(line => JSON.parse(line))

const upload = async (person: Person, where: object, text = POOL, filename = 'regras.md') =>
  lines(await person.post('/knowledge/upload', { ...where, filename, content: base64(text) }))

/** Asks in a chat. Returns the sources that the reply names, and the messages that the model got. */
const ask = async (person: Person, where: object, ...questions: string[]) => {
  const messages = questions.map(content => ({ role: 'user', content }))
  const text = await (await person.post('/chat', { stream: true, provider: 'comum', messages, ...where })).text()
  return {
    named: text.match(/"velmora_knowledge":(\[.*?\])/)?.[1],
    told: JSON.stringify(api.requests.at(-1)!.body.messages),
  }
}

const count = async (table: string) =>
  Number((await service.backend.store.execute(`select count(*) as n from ${table}`)).rows[0].n)

test('a thread learns from a document, answers from it, and forgets all of it once it is removed', async () => {
  api.answer = analyse
  const ana = await newPerson()
  const thread = { scope: 'thread', threadId: 7 }
  const progress = await upload(ana, thread)
  expect(progress.flatMap(line => ('fase' in line ? line.fase : 'fim'))).toEqual([
    'abrindo',
    'texto',
    'conceitos',
    'conceitos',
    'salvando',
    'fim',
  ])
  expect(progress.at(-1)).toMatchObject({
    nodes: 2,
    edges: 1,
    resumo: analysis.resumo,
    scope: 'thread',
    visao: { nodes: [{ id: 'piscina' }, { id: 'agua-aquecida', type: 'conceito' }] },
  })
  // Adding it again changes nothing.
  await upload(ana, thread)
  const { body: status } = await ana.call('/knowledge/status', thread)
  expect(status).toMatchObject({
    health: { nodes: 2, edges: 1, density: 1, orphanNodes: 0, components: 1, byType: { conceito: 2 } },
    meta: { docs: [{ name: 'regras.md', canChange: true, resumo: analysis.resumo }], nodes: 2 },
    stats: { hits: 0, misses: 0 },
  })

  const answer = await ask(ana, { threadId: 7 }, 'quando a piscina fica quente?')
  expect(answer).toEqual({ named: '[{"name":"regras.md"}]', told: expect.stringContaining('somente aos sábados') })
  expect((await ask(ana, { threadId: 8 }, 'quando a piscina fica quente?')).told).not.toContain('sábados')
  // The end of a pasted email with a screenshot is its signature.
  const signature = 'Carla Souza | Gerente de Compras | Mercantil Aurora Ltda. | Rua das Laranjeiras, 1200. '.repeat(4)
  const email = `Quando a piscina fica quente?\n\nAtenciosamente,\n${signature}`
  const withFile = (name: string, words: string) =>
    `[Arquivo anexado: "${name}" (Imagem)]\n\nReferências de ID neste prompt:\nfid#e4bn4 = arquivo "${name}"\n\n${words}`
  for (const prompt of [withFile('tela.png', email), withFile('regras da piscina.png', 'O que é isto?')])
    expect((await ask(ana, { threadId: 7 }, prompt)).named, prompt).toBe('[{"name":"regras.md"}]')

  await ana.call('/knowledge/remove-doc', { ...thread, docKey: status.meta.docs[0].key })
  const after = await ask(ana, { threadId: 7 }, 'quando a piscina fica quente?')
  expect(after).toEqual({ named: undefined, told: expect.not.stringContaining('sábados') })
  expect((await ana.call('/knowledge/status', thread)).body).toMatchObject({
    health: null,
    meta: { docs: [] },
    stats: { hits: 3, misses: 1 },
  })
  for (const table of ['passages', 'passage_words', 'concepts', 'relations', 'knowledge_docs'])
    expect(await count(table), table).toBe(0)
})

test('the numbers of a workbook are written as where the person is', async () => {
  api.answer = analyse
  const ana = await newPerson()
  const content = readFileSync('common/extract/fixtures/vendas.xlsx').toString('base64')
  const told = async (locale: string) => {
    const thread = { scope: 'thread', threadId: 1 }
    await lines(await ana.post('/knowledge/upload', { ...thread, filename: 'vendas.xlsx', content, locale }))
    return (await ask(ana, thread, 'Qual é o total das vendas?')).told
  }
  expect(await told('en-US')).toContain('R$ 1,234.50')
  expect(await told('não é um lugar')).toContain('R$ 1.234,50')
  await ana.call('/knowledge/delete', { scope: 'thread', threadId: 1 })
})

test('people are told that only a part of a long file was read', async () => {
  api.answer = analyse
  const where = { scope: 'chat', maxChunks: 1 }
  const long = (await upload(await newPerson(), where, 'Os gatos dormem. '.repeat(240_000))).at(-1)
  expect(long).toMatchObject({ fim: true, missing: REASONS.partial })
})

test('clearing the bases of all one’s threads leaves those of others alone', async () => {
  api.answer = analyse
  const [carla, davi] = [await newPerson(), await newPerson()]
  for (const person of [carla, davi]) for (const threadId of [1, 2]) await upload(person, { scope: 'thread', threadId })
  await carla.call('/knowledge/delete-threads', {})
  const knows = async (person: Person, threadId: number) =>
    !!(await person.call('/knowledge/status', { scope: 'thread', threadId })).body.meta
  expect([await knows(carla, 1), await knows(carla, 2)]).toEqual([false, false])
  expect([await knows(davi, 1), await knows(davi, 2)]).toEqual([true, true])
  for (const threadId of [1, 2]) await davi.call('/knowledge/delete', { scope: 'thread', threadId })
})

test('members share the bases of their organisation, its administrators manage them, and others have no access', async () => {
  api.answer = analyse
  const people = {
    boss: await newPerson('orgadmin', 'serra'),
    member: await newPerson('member', 'serra'),
    other: await newPerson('orgadmin', 'mar'),
    alone: await newPerson(),
  }
  const { projectId, docKey } = await (async () => {
    const { body } = await people.boss.call('/projects/create', { name: ' Manuais ' })
    const base = { scope: 'project', projectId: body.id }
    await upload(people.boss, base)
    const status = await people.member.call('/knowledge/status', base)
    return { projectId: body.id, docKey: status.body.meta.docs[0].key }
  })()
  const base = { scope: 'project', projectId }
  const own = { scope: 'thread', threadId: 1 }
  expect((await people.member.call('/projects/list')).body).toEqual({
    projects: [{ id: projectId, name: 'Manuais', isOwn: false }],
    scope: 'org',
    canManage: false,
  })
  expect((await people.alone.call('/projects/list')).body).toEqual({ projects: [], scope: 'user', canManage: true })

  const attempts: [string, object, boss: number, member: number, stranger: number][] = [
    ['/knowledge/status', base, 200, 200, 404],
    ['/knowledge/query', { ...base, query: 'piscina' }, 200, 200, 404],
    ['/knowledge/upload', { ...base, filename: 'a.md', content: base64('Oi, gente.') }, 200, 200, 404],
    ['/knowledge/promote', { projectId, threadId: 1 }, 200, 200, 404],
    ['/knowledge/export', { fromScope: 'project', fromProjectId: projectId, toProjectId: projectId }, 200, 200, 404],
    ['/knowledge/export', { fromScope: 'thread', fromThreadId: 1, toProjectId: projectId }, 200, 200, 404],
    ['/knowledge/update-doc', { ...base, docKey, md: 'Novo' }, 200, 403, 404],
    ['/knowledge/remove-doc', { ...base, docKey }, 200, 403, 404],
    ['/projects/rename', { projectId, name: 'Guias' }, 200, 403, 404],
    ['/knowledge/delete', base, 200, 403, 404],
    ['/projects/delete', { projectId }, 200, 403, 404],
  ]
  for (const [path, body, boss, member, stranger] of attempts) {
    const statuses = []
    for (const person of [people.other, people.alone, people.member, people.boss]) {
      const answer = await person.post(path, body)
      await answer.text()
      statuses.push(answer.status)
    }
    expect(statuses, path).toEqual([stranger, stranger, member, boss])
  }
  expect((await people.member.call('/projects/create', { name: 'Meu' })).status).toBe(403)
  // A thread's base belongs to an account: the same number is another thread for anybody else.
  await upload(people.member, own)
  expect((await people.boss.call('/knowledge/status', own)).body).toEqual({
    health: null,
    stats: { hits: 0, misses: 0 },
  })
  // A chat that names a project of others goes on without it.
  expect((await ask(people.other, { projectId }, 'piscina?')).named).toBeUndefined()
})

test('people who join an organisation keep their own bases, which stay private', async () => {
  const [ana, boss] = [await newPerson(), await newPerson('orgadmin', 'vale')]
  const { id } = (await ana.call('/projects/create', { name: 'Receitas' })).body
  const { id: shared } = (await boss.call('/projects/create', { name: 'Manuais' })).body
  await service.backend.members.setRole(ana.uid, 'member', 'vale')
  expect((await ana.call('/projects/list')).body.projects).toEqual([
    { id: shared, name: 'Manuais', isOwn: false },
    { id, name: 'Receitas', isOwn: true },
  ])
  const remove = async ({ call }: Person) => (await call('/projects/delete', { projectId: id })).status
  expect([await remove(boss), await remove(ana)]).toEqual([404, 200])
})

test('a document doesn’t enter the base of an organisation that the person has left during the analysis', async () => {
  const [boss, member] = [await newPerson('orgadmin', 'ilha'), await newPerson('member', 'ilha')]
  const base = { scope: 'project', projectId: (await boss.call('/projects/create', { name: 'Manuais' })).body.id }
  api.answer = async asked => {
    await service.backend.members.setRole(member.uid, 'member', 'costa')
    analyse(asked)
  }
  expect((await upload(member, base)).at(-1)).toEqual({ error: expect.stringContaining('não existe ou não é seu') })
  expect((await boss.call('/knowledge/status', base)).body.meta?.docs ?? []).toEqual([])
})

test('administrators see how big and how useful the bases of their organisation are', async () => {
  api.answer = analyse
  const [founder, chief, alone] = [await newPerson('superadmin'), await newPerson('orgadmin', 'rio'), await newPerson()]
  for (const person of [founder, alone]) await person.call('/projects/create', { name: 'Só meu' })
  await chief.call('/projects/create', { name: 'Vazia' })
  const { body } = await chief.call('/projects/create', { name: 'Regras' })
  await upload(chief, { scope: 'project', projectId: body.id })
  for (const question of ['quando a piscina fica quente?', 'xyz?']) await ask(chief, { projectId: body.id }, question)
  // This answer comes from the thread's own base, so it is a miss for the project's.
  await upload(chief, { scope: 'thread', threadId: 1 }, 'O café é servido às nove.', 'café.md')
  await ask(chief, { projectId: body.id, threadId: 1 }, 'quando servem o café?')

  const summary = async (person: Person) => (await person.call('/admin/knowledge-summary')).body.projects
  expect(await summary(chief)).toEqual([
    { projectId: expect.any(String), name: 'Vazia', orgId: 'rio', nodes: 0, edges: 0, docs: 0, hits: 0, misses: 0 },
    {
      projectId: body.id,
      name: 'Regras',
      orgId: 'rio',
      nodes: 2,
      edges: 1,
      docs: 1,
      hits: 1,
      misses: 2,
      lastHitAt: expect.stringMatching(/^20.*Z$/),
      updatedAt: expect.stringMatching(/^20.*Z$/),
    },
  ])
  const names = (await summary(founder)).map(({ name }: { name: string }) => name)
  expect(names.filter((name: string) => ['Só meu', 'Vazia', 'Regras'].includes(name))).toEqual([
    'Só meu',
    'Vazia',
    'Regras',
  ])
  // A SuperAdmin can rename and clear the bases of organisations, but not read them.
  const base = { scope: 'project', projectId: body.id }
  expect((await founder.call('/projects/rename', { projectId: body.id, name: 'Normas' })).status).toBe(200)
  expect((await founder.call('/knowledge/status', base)).status).toBe(404)
  expect((await alone.call('/knowledge/delete', base)).status).toBe(404)
  expect((await founder.call('/knowledge/delete', base)).status).toBe(200)
  expect(await summary(chief)).toMatchObject([{ name: 'Vazia' }, { name: 'Normas', docs: 0 }])
})

test('a copied document is complete, and never replaces a newer version', async () => {
  api.answer = analyse
  const ana = await newPerson()
  const create = async (name: string) => (await ana.call('/projects/create', { name })).body.id as string
  const [first, second] = [await create('Um'), await create('Dois')]
  const thread = { scope: 'thread', threadId: 1 }
  await upload(ana, thread)
  await upload(ana, thread, 'O café é servido às nove.', 'café.md')
  expect((await ana.call('/knowledge/promote', { projectId: first, threadId: 1 })).body).toEqual({ nodes: 2 })
  expect((await ana.call('/knowledge/promote', { projectId: first, threadId: 1 })).body).toMatchObject({
    nodes: 2,
    aviso: expect.any(String),
  })
  const docs = async (projectId: string) =>
    (await ana.call('/knowledge/status', { scope: 'project', projectId })).body.meta?.docs
  const [rules, coffee] = await docs(first)
  const revised = { scope: 'project', projectId: first, docKey: coffee.key }
  await ana.call('/knowledge/update-doc', { ...revised, md: 'Corrigido: o lanche sai às **dez**.' })
  await ana.call('/knowledge/promote', { projectId: first, threadId: 1 })
  const query = async (projectId: string, query: string) =>
    (await ana.call('/knowledge/query', { scope: 'project', projectId, query })).body.texto
  expect(await query(first, 'lanche')).toContain('**dez**')

  const out = { fromScope: 'project', fromProjectId: first, toProjectId: second }
  expect((await ana.call('/knowledge/export', { ...out, docKeys: [] })).body).toEqual({ nodes: 0, edges: 0, docs: 0 })
  expect((await ana.call('/knowledge/export', { ...out, docKeys: [coffee.key] })).body.docs).toBe(1)
  expect(await docs(second)).toMatchObject([
    { key: coffee.key, md: 'Corrigido: o lanche sai às **dez**.', isRevised: true },
  ])
  expect(await query(second, 'nadar')).not.toContain(rules.name)

  await ana.call('/projects/delete', { projectId: first })
  expect(await query(second, 'lanche')).toContain('**dez**')
  expect((await ana.call('/knowledge/transfer', { fromThreadId: 1, toThreadId: 2 })).body).toEqual({
    nodes: 2,
    edges: 1,
  })
  expect((await ask(ana, { threadId: 2 }, 'café?')).named).toContain('café.md')
})

test('a person’s own text about a document is replaced only on purpose, by people who may change it', async () => {
  api.answer = analyse
  const [boss, member] = [await newPerson('orgadmin', 'lago'), await newPerson('member', 'lago')]
  const projectId = (await boss.call('/projects/create', { name: 'Manuais' })).body.id
  const base = { scope: 'project', projectId }
  const own = { scope: 'thread', threadId: 1 }
  await upload(boss, base)
  const changeable = async ({ call }: Person): Promise<KnowledgeDocument[]> =>
    (await call('/knowledge/status', base)).body.meta.docs.filter((one: KnowledgeDocument) => one.canChange)
  const document = async () => (await changeable(boss)).find(({ name }) => name === 'regras.md')!
  const { key: docKey, md: first } = await document()
  const write = (md: string, before?: string) =>
    boss.call('/knowledge/update-doc', { ...base, docKey, md, from: hashOf({ md: before }) })
  const text = 'A piscina fecha às **segundas**.'
  expect((await write(text, first)).body).toEqual({})

  const requestCount = api.requests.length
  expect(await upload(member, base)).toContainEqual({ error: expect.stringMatching(/^Este documento já está na base/) })
  // The refused upload asked no model.
  expect(api.requests).toHaveLength(requestCount)
  await upload(member, own)
  await member.call('/knowledge/promote', { projectId, threadId: 1 })
  await member.call('/knowledge/export', { fromScope: 'thread', fromThreadId: 1, toProjectId: projectId })
  const replaces = [docKey]
  for (const where of [base, own]) await upload(member, { ...where, replaces }, 'A piscina nunca fecha.', 'novas.md')
  expect((await document()).md).toBe(text)
  // If an administrator replaces a document by a newer version, that still belongs to the person who added the first.
  const [theirs] = await changeable(member)
  await upload(boss, { ...base, replaces: [theirs.key] }, 'A piscina fecha às duas.', 'novas.md')
  expect(await changeable(member)).toMatchObject([{ name: 'novas.md', size: 25 }])
  // A new analysis doesn't replace the text either, not even an administrator's.
  await upload(boss, base)
  expect((await document()).md).toBe(text)
  expect((await ask(boss, { projectId }, 'quando fecha a piscina?')).told).toContain('**segundas**')

  // A save from a window that still shows the old text is refused.
  expect((await write('Outro', first)).body).toEqual({ now: { md: text } })
  const both = await Promise.all(['Um', 'Dois'].map(md => write(md, text)))
  const [lost, won] = both.map(({ body }) => body).toSorted((one: object) => ('now' in one ? -1 : 1))
  expect([won, lost.now.md]).toEqual([{}, (await document()).md])
})

test('an analysis in a wrong format is asked for again, and the result shows how much couldn’t be analysed', async () => {
  const ana = await newPerson()
  const thread = { scope: 'thread', threadId: 1 }
  const text = ['Cachorros', 'Gatos'].map(name => `# ${name}\n\n${`${name} dormem muito. `.repeat(450)}`).join('\n\n')
  const questions: string[] = []
  api.answer = one => {
    questions.push(one.question)
    const first = JSON.stringify(one.body.messages).includes('# Cachorros')
    if (!first && one.question.startsWith('Documento: ')) return says('Claro! Aqui está: {"nodes": []}')(one)
    return (first ? analyse : says('Não sei fazer isso.'))(one)
  }
  const result = (await upload(ana, thread, text)).at(-1) as { charsTotal: number; charsAnalyzed: number }
  expect(questions.filter(question => question.includes('não é o JSON pedido')).length).toBeGreaterThan(0)
  expect(result.charsAnalyzed).toBeGreaterThan(0)
  expect(result.charsAnalyzed).toBeLessThan(result.charsTotal)
  // Searches find that part all the same.
  expect((await ask(ana, { threadId: 1 }, 'quanto dormem os gatos?')).told).toContain('Gatos dormem')
})

test('a document keeps its analysis if a new one mostly fails', async () => {
  const ana = await newPerson()
  const thread = { scope: 'thread', threadId: 1 }
  api.answer = analyse
  await upload(ana, thread)
  api.answer = says('Não sei fazer isso.')
  expect((await upload(ana, thread)).at(-1)).toEqual({ error: expect.stringContaining('a anterior continua') })
  const { meta } = (await ana.call('/knowledge/status', thread)).body
  expect(meta).toMatchObject({ docs: [{ resumo: analysis.resumo }], nodes: 2 })
})

test('an upload that fails or is aborted leaves nothing behind', async () => {
  const ana = await newPerson()
  const thread = { scope: 'thread', threadId: 1 }
  api.answer = asked => asked.refuse(401, { error: 'Bad key' })
  expect((await upload(ana, thread)).at(-1)).toEqual({ error: expect.stringContaining('recusou a chave') })
  api.answer = analyse
  const bad = Buffer.from([0x50, 0x4b, 3, 4, 9, 9, 9]).toString('latin1')
  expect((await upload(ana, thread, bad, 'x.docx')).at(-1)).toEqual({ error: expect.stringMatching(/arquivo/i) })
  const page = async (url: string) =>
    (await lines(await ana.post('/knowledge/upload', { ...thread, filename: 'x.url', url }))).at(-1)
  expect(await page(`${api.url}/v1/models`)).toEqual({ error: expect.stringContaining('rede interna') })
  expect(await page('file:///etc/passwd')).toEqual({ error: expect.stringContaining('URL inválida') })

  // Disconnecting aborts the upload, even while the last summary is being written.
  const long = Array.from({ length: 200 }, (_, day) => `No dia ${day}, a água da piscina é aquecida à noite.`).join(
    '\n\n',
  )
  for (const [text, awaited] of [
    [POOL, '[trecho 1]'],
    [long, analysis.resumo],
  ]) {
    const leaving = new AbortController()
    const request = new Promise<ScriptedRequest>(done => {
      api.answer = asked => (asked.question.includes(awaited) ? done(asked) : analyse(asked))
    })
    const file = { filename: 'a.md', content: base64(text) }
    const answer = await ana.post('/knowledge/upload', { ...thread, ...file }, { signal: leaving.signal })
    const { hungUp } = await request
    leaving.abort()
    await expect(answer.text()).rejects.toThrow()
    await hungUp
    expect((await ana.call('/knowledge/status', thread)).body).toEqual({ health: null, stats: { hits: 0, misses: 0 } })
  }
})

test('an analysis counts towards the daily limits, and one beyond them is refused at once', async () => {
  const ana = await newPerson()
  api.answer = analyse
  const comum = { enabled: true, dailyMessages: 0, dailyTokens: 1, dailyImages: 0 }
  await service.backend.access.setPersonal(ana.uid, { grants: { comum } })
  expect((await upload(ana, { scope: 'chat' })).at(-1)).toMatchObject({ fim: true })
  expect((await upload(ana, { scope: 'chat' })).at(-1)).toMatchObject({
    error: expect.stringContaining('limite diário de tokens'),
  })
})

test('an analysis sends nothing more to an API that is switched off meanwhile', async () => {
  const ana = await newPerson()
  const own = { id: 'minha', baseUrl: `${api.url}/v1`, models: api.models }
  await ana.call('/me/llm-save', own)
  const sentBefore = api.requests.length
  api.answer = async asked => {
    await ana.call('/me/llm-save', { ...own, active: false })
    analyse(asked)
  }
  const long = Array.from({ length: 2000 }, (_, day) => `No dia ${day}, a água é aquecida.`).join('\n\n')
  expect((await upload(ana, { scope: 'chat' }, long)).at(-1)).toMatchObject({ fim: true, nodes: 2 })
  // The parts that were under way.
  expect(api.requests.length - sentBefore).toBeLessThanOrEqual(4)

  // The service's own Ollama finishes what it has begun, though an API for everybody takes its place meanwhile.
  const home = await startTestService({ OLLAMA_HOST: api.url })
  const boss = await home.newPerson('superadmin')
  api.answer = async asked => {
    await boss.call('/admin/llm-save', own)
    analyse(asked)
  }
  const result = (await upload(boss, { scope: 'chat' }, long)).at(-1) as { charsTotal: number; charsAnalyzed: number }
  expect(result.charsAnalyzed).toBe(result.charsTotal)
})

test('without any API, documents are analysed by rules, and the demonstration model quotes them', async () => {
  const trial = await startTestService()
  const ana = await trial.newPerson()
  const progress = await upload(ana, { scope: 'thread', threadId: 1 })
  expect(progress.at(-1)).toMatchObject({
    fim: true,
    visao: { nodes: expect.arrayContaining([expect.objectContaining({ id: 'piscina' })]) },
  })
  const messages = [{ role: 'user', content: 'água aquecida?' }]
  const answer = await ana.post('/chat', { stream: true, provider: 'demonstration', threadId: 1, messages })
  const text = (await answer.text()).replace(/\n?data: \{"choices":\[\{"delta":\{"content":"(.*)"\}\}\]\}/g, '$1')
  expect(text).toContain('> A água é aquecida somente aos sábados')
})

test('an analysis is used even if the model left fields out, or sent other types', () => {
  const answer = {
    resumo: 'Regras.',
    nodes: [{ id: 1, label: 'Piscina' }, { id: 2 }, null, { id: 'b', label: 'Síndico', summary: null }],
    edges: [{ source: 'b', target: 1, relation: 'cuida da' }, { source: 'b', target: 1 }, 'b cuida'],
    perguntas: { 1: ['nadar', 'água'] },
  }
  expect(readAnswer(JSON.stringify(answer), 1)).toMatchObject({
    summary: 'Regras.',
    graph: {
      nodes: [
        { id: 'piscina', summary: '' },
        { id: 'sindico', summary: '' },
      ],
      edges: [{ source: 'sindico', target: 'piscina', relation: 'cuida da' }],
    },
    words: ['nadar água'],
  })
  // Without any concept that can be used, the model is asked again.
  expect(readAnswer(JSON.stringify({ ...answer, nodes: [{ nome: 'Piscina' }] }), 1)).toBeNull()
})
