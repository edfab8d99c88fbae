import { expect, test } from 'vitest'
import { knowledgeChunkText, mergeGraphs, readGraph } from './analyse-on-device'
import { findInGraph } from './device-search'

test('a text is split into parts that a small model can read, and nothing gets lost', () => {
  const words = (count: number) => 'palavra '.repeat(count).trim()
  expect(knowledgeChunkText('um\r\n\r\ndois\n\n\ntrês', 12)).toEqual(['um\n\ndois', 'três'])
  for (const text of [words(1000), `${words(300)}\r\n\r\n${words(300)}`, 'x'.repeat(5000), '字'.repeat(4100)]) {
    const parts = knowledgeChunkText(text)
    expect(parts.every(({ length }) => length <= 2000)).toBe(true)
    expect(parts.join('').replace(/\s/g, '')).toBe(text.replace(/\s/g, ''))
  }
  expect(knowledgeChunkText(words(1000)).every(part => part.endsWith('palavra'))).toBe(true)
  expect(knowledgeChunkText(' \n\n ')).toEqual([])
})

const node = (id: string, label = id, summary = '') => ({ id, label, type: 'conceito' as const, summary })
const edge = (source: string, target: string, relation = 'usa') => ({ source, target, relation })

test.each([
  ['plain JSON', '{"nodes":[{"id":"a","label":"A"}]}', 1],
  ['fenced, with prose around it', 'Claro!\n```json\n{"nodes":[{"id":"a","label":"A"}],"edges":[]}\n```\nPronto.', 1],
  ['nodes without a name', '{"nodes":[{"id":"a"},null,{"id":"b","label":7}],"edges":[null,{}]}', 0],
  ['prose', 'Não há entidades.', null],
  ['a text in the place of the nodes', '{"nodes":"nenhum"}', null],
])('reading a graph from a model’s answer: %s', (_, answer, nodes) => {
  expect(readGraph(answer)?.nodes.length ?? null).toBe(nodes)
})

test('analysing a document again keeps what was known, and adds what is new', () => {
  const known = { nodes: [node('a', 'Primeiro')], edges: [edge('a', 'b')] }
  const again = { nodes: [node('a', 'Outro'), node('b')], edges: [edge('a', 'b'), edge('b', 'a')] }
  const joined = mergeGraphs(known, again)
  expect(joined).toEqual({ nodes: [node('a', 'Primeiro'), node('b')], edges: [edge('a', 'b'), edge('b', 'a')] })
  expect(mergeGraphs(joined, again)).toEqual(joined)
})

test('concepts that a model numbers anew for each part of a document aren’t mixed up', () => {
  const part = (who: string, what: string, first: number | string, second: number | string) =>
    readGraph(
      JSON.stringify({
        nodes: [
          { id: first, label: who },
          { id: second, label: what },
        ],
        edges: [{ source: first, target: `${second}`, relation: 'cuida' }],
      }),
    )!
  const joined = mergeGraphs(part('Carlos', 'Piscina', 1, 2), part('Maria', 'Garagem', '1', '2'))
  expect(findInGraph(joined, 'Quem é Maria?')).toContain('Relações: Maria → "cuida" → Garagem\n')
  expect(findInGraph(joined, 'Quem é Carlos?')).toContain('Relações: Carlos → "cuida" → Piscina\n')
})

const graph = {
  nodes: [
    node('piscina', 'Piscina', 'Aquecida aos sábados.'),
    node('sindico', 'Síndico', 'Cuida da piscina.'),
    node('vaga', 'Vaga'),
    node('pool-ru', 'Бассейн', 'Тёплый по субботам.'),
    node('pool-zh', '游泳池', '周六加热。'),
  ],
  edges: [edge('sindico', 'piscina', 'cuida'), edge('sindico', 'ninguem', '')],
}

test.each([
  ['Quando a piscina é aquecida?', ['Piscina (Aquecida aos sábados.); Síndico', 'Síndico → "cuida" → Piscina']],
  ['E a vaga?', ['Conceitos: Vaga\nUse este contexto']],
  ['Когда бассейн тёплый?', ['Бассейн (Тёплый по субботам.)']],
  ['游泳池什么时候加热？', ['游泳池 (周六加热。)']],
])('the graph answers: %s', (question, parts) => {
  const text = findInGraph(graph, question)
  expect(text).toMatch(/^\[CONHECIMENTO DESTA CONVERSA\]\n/)
  for (const part of parts) expect(text).toContain(part)
})

test('a question about something else finds nothing, and long results are cut', () => {
  for (const question of ['', 'de em um', 'E o elevador?']) expect(findInGraph(graph, question)).toBe('')
  const long = { nodes: [node('a', 'Piscina', 'x'.repeat(2000))], edges: [] }
  expect(findInGraph(long, 'piscina')).toMatch(/^.{1497}\.\.\.$/s)
})
