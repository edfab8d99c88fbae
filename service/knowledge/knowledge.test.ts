import { expect, test } from 'vitest'
import type { UploadLine } from '../../common/knowledge'
import { type Asked, says, startScriptedApi } from '../../journeys/scripted-api'
import { type Person, startTrial } from '../models/trial'

const api = await startScriptedApi()
const { service, newPerson } = await startTrial({
  MODEL_API_COMUM: JSON.stringify({ baseUrl: `${api.url}/v1`, models: api.models }),
})

const POOL = `# Regras do condomínio\r\n\r\n## Piscina\r\n\r\nA água é aquecida somente aos sábados de junho a agosto.\r\n\r\n## Garagem\r\n\r\nCada unidade tem uma vaga.`

/** What a model makes of any part: two concepts, and words that the text doesn't have. */
const lesson = {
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
const analyse = (asked: Asked) =>
  says(asked.question.startsWith('Documento:') ? `\`\`\`json\n${JSON.stringify(lesson)}\n\`\`\`` : 'Resposta.')(asked)

const base64 = (text: string) => Buffer.from(text).toString('base64')
const lines = async (answer: Response): Promise<UploadLine[]> =>
  (await answer.text())
    .trim()
    .split('\n')
    .map(line => JSON.parse(line))

const upload = async (person: Person, where: object, text = POOL, filename = 'regras.md') =>
  lines(await person.post('/knowledge/upload', { ...where, filename, content: base64(text) }))

/** What a streamed reply says of its sources, and what its model was told. */
const ask = async (person: Person, where: object, ...questions: string[]) => {
  const messages = questions.map(content => ({ role: 'user', content }))
  const text = await (await person.post('/chat', { stream: true, provider: 'comum', messages, ...where })).text()
  return {
    named: text.match(/"velmora_knowledge":(\[.*?\])/)?.[1],
    told: JSON.stringify(api.asked.at(-1)!.body.messages),
  }
}

const count = async (table: string) =>
  Number((await service.backend.store.execute(`select count(*) as n from ${table}`)).rows[0].n)

test('a thread learns from a document, answers from it, and forgets it whole', async () => {
  api.answer = analyse
  const ana = await newPerson()
  const thread = { scope: 'thread', threadId: 7 }
  const told = await upload(ana, thread)
  expect(told.flatMap(line => ('fase' in line ? line.fase : 'fim'))).toEqual([
    'abrindo',
    'texto',
    'conceitos',
    'conceitos',
    'salvando',
    'fim',
  ])
  expect(told.at(-1)).toMatchObject({
    nodes: 2,
    edges: 1,
    resumo: lesson.resumo,
    scope: 'thread',
    visao: { nodes: [{ id: 'piscina' }, { id: 'agua-aquecida', type: 'conceito' }] },
  })
  // Once more changes nothing.
  await upload(ana, thread)
  const { body: status } = await ana.call('/knowledge/status', thread)
  expect(status).toMatchObject({
    health: { nodes: 2, edges: 1, density: 1, orphanNodes: 0, components: 1, byType: { conceito: 2 } },
    meta: { docs: [{ name: 'regras.md', canChange: true, resumo: lesson.resumo }], nodes: 2 },
    stats: { hits: 0, misses: 0 },
  })

  const heard = await ask(ana, { threadId: 7 }, 'quando a piscina fica quente?')
  expect(heard).toEqual({ named: '[{"name":"regras.md"}]', told: expect.stringContaining('somente aos sábados') })
  expect((await ask(ana, { threadId: 8 }, 'quando a piscina fica quente?')).told).not.toContain('sábados')

  await ana.call('/knowledge/remove-doc', { ...thread, docKey: status.meta.docs[0].key })
  const after = await ask(ana, { threadId: 7 }, 'quando a piscina fica quente?')
  expect(after).toEqual({ named: undefined, told: expect.not.stringContaining('sábados') })
  expect((await ana.call('/knowledge/status', thread)).body).toMatchObject({
    health: null,
    meta: { docs: [] },
    stats: { hits: 1, misses: 1 },
  })
  for (const table of ['passages', 'passage_words', 'concepts', 'relations', 'knowledge_docs'])
    expect(await count(table), table).toBe(0)
})
