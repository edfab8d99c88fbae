import { expect, test } from 'vitest'
import { shortenHistory } from './conversation'
import type { HistoryEntry } from './session'

const step = (id: string, length: number): HistoryEntry[] => [
  {
    role: 'assistant',
    content: '',
    tool_calls: [{ id, type: 'function', function: { name: 'read_file', arguments: `{"filePath":"${id}"}` } }],
  },
  { role: 'tool', tool_call_id: id, content: id.repeat(length) },
]
const user = (content: string): HistoryEntry => ({ role: 'user', content })
const said = (content: string): HistoryEntry => ({ role: 'assistant', content })
const sizeOf = (entries: HistoryEntry[]) => entries.reduce((sum, { content }) => sum + content.length, 0)

test('a conversation within its budget stays as it is', () => {
  const history = [user('oi'), said('olá')]
  expect(shortenHistory(history, 100)).toBe(history)
})

test('old results are shortened before anything is dropped, but not the current prompt or the latest step', () => {
  const history = [
    user('antes'),
    ...step('a', 50_000),
    said('feito'),
    user('agora'),
    ...step('b', 50_000),
    ...step('c', 50_000),
  ]
  const kept = shortenHistory(history, 120_000)
  expect(kept.map(({ role }) => role)).toEqual(history.map(({ role }) => role))
  expect(kept[2].content).toMatch(/^a{400}\n\[… encurtado\]$/)
  expect(kept.slice(3)).toEqual(history.slice(3))
})

test('even after everything was shortened, the current prompt stays, and each result has its call', () => {
  const history = [
    ...Array.from({ length: 400 }, (_, at) => [user(`${at}`.repeat(400)), said('resposta '.repeat(50))]).flat(),
    user('o pedido'),
    ...Array.from({ length: 200 }, (_, at) => step(`${at % 10}`, 400)).flat(),
    ...step('z', 300_000),
  ]
  const kept = shortenHistory(history, 60_000)
  expect(sizeOf(kept)).toBeLessThanOrEqual(60_000)
  expect(kept).toContainEqual(user('o pedido'))
  expect(kept.at(-1)!.content).toMatch(/^z+\n\[… encurtado\]$/)
  for (const [at, entry] of kept.entries()) if (entry.role === 'tool') expect(kept[at - 1].role).toBe('assistant')
})

test.each([120_000, 15_000])('turns and steps after a very long prompt stay, with a budget of %i', budget => {
  const later = [said('É a linha 7.'), user('E como corrijo?'), said('Apague-a.'), user('E depois?')]
  const prompt = user(`${'erro\n'.repeat(42_000)}Onde está o erro?`)
  const [log, ...kept] = shortenHistory([prompt, ...later], budget)
  expect(log.content).toMatch(/^(erro\n)+.*\[… encurtado\]\n.*(erro\n)+Onde está o erro\?$/s)
  expect(kept).toEqual(later)
  const steps = Array.from({ length: 10 }, (_, at) => step(`${at}`, 400)).flat()
  expect(shortenHistory([prompt, ...steps], budget).slice(1)).toEqual(steps)
})

test('the beginning of a shortened conversation stays the same for several steps, for the cache of the model', () => {
  const history = [user('o pedido'), ...Array.from({ length: 300 }, (_, at) => step(`${at % 10}`, 600)).flat()]
  const beginnings = new Set<string>()
  for (let more = 0; more < 20; more++) {
    history.push(...step('n', 600))
    beginnings.add(JSON.stringify(shortenHistory(history, 120_000).slice(0, 100)))
  }
  expect(beginnings.size).toBeLessThanOrEqual(2)
})
