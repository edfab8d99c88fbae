import { expect, test, vi } from 'vitest'
import { setLanguage } from '../../kernel/language'
import { state } from '../../kernel/state'
import { type AnalysisCard, analysisForRoom } from '../../knowledge/card'
import { translatableContent } from '../../threads/message'
import { fromRoomMessage } from './room-message'
import type { Session } from './session'

vi.stubGlobal('document', { documentElement: {} })

const PICTURE = '/pictures/abc-_9'
const here = { selfId: 'u_bia', room: null }
const sent = (fields: object) => fromRoomMessage('-A', { role: 'ai', coopAuthor: 'u_ana', ts: 1, ...fields }, here)

test('a failure also arrives as data, to be translated for the reader', () => {
  const words = { text: 'Erro {n}', values: { n: { text: 'Seu limite diário acabou.' } } }
  const failed = { content: 'Erro 1', failure: 'Erro 1' }
  expect(sent({ ...failed, failureWords: JSON.stringify(words) })).toMatchObject({ ...failed, failureWords: words })
  let endless: object = { text: 'x' }
  for (let times = 0; times < 40; times++) endless = { text: '{n}{n}', values: { n: endless } }
  const others = [{ text: 'x', values: null }, { text: 'x', values: { n: [] } }, endless].map(words =>
    JSON.stringify(words),
  )
  for (const json of ['{', 'null', ...others]) {
    expect(sent({ ...failed, failureWords: json })).not.toHaveProperty('failureWords')
  }
})

test('the program’s own words in a message show in the reader’s language', async () => {
  const name = 'Nome: contas.txt'
  const { content, ownWords } = translatableContent(
    { text: '**Conteúdo extraído: {name}**', values: { name } },
    '\n\nNome: Ana\n',
    {
      text: 'Nome:',
    },
  )
  await setLanguage('en')
  const record = { content, ownWords: JSON.stringify(ownWords) }
  const received = sent(record)!
  expect(received.content).toBe('**Extracted content: Nome: contas.txt**\n\nNome: Ana\nName:')
  // The data doesn't fit a text that was replaced.
  expect(sent({ ...record, content: 'Nome: Bia' })!.content).toBe('Nome: Bia')
  await setLanguage('pt')
  expect(sent({ content: received.content, ownWords: JSON.stringify(received.ownWords) })!.content).toBe(content)
})

test('the analysis of a web page shows in the reader’s language too', async () => {
  const page = { name: 'Piscina', url: 'https://a.exemplo/b', resumo: 'É funda.', charsTotal: 9, charsAnalyzed: 4 }
  const { content, ownWords } = analysisForRoom(page as AnalysisCard)
  await setLanguage('en')
  expect(sent({ content, ownWords: JSON.stringify(ownWords) })!.content).toBe(
    'Analysis of **Piscina** — analyzed for the chat (not saved to the knowledge base). Partial text: 4/9 characters.\n\nhttps://a.exemplo/b\n\nÉ funda.',
  )
  await setLanguage('pt')
})

test.each([
  [{ genImageUrl: PICTURE }, { genImageUrl: PICTURE }],
  [{ genImageUrl: 'https://espia.exemplo/pictures/a' }, {}],
  [{ genImageUrl: `//espia.exemplo${PICTURE}` }, {}],
  [
    { sources: { 1: { title: 'Um', url: 'https://um.exemplo' }, 2: { title: 'Dois', url: 'javascript:alert(1)' } } },
    { sources: [{ title: 'Um', url: 'https://um.exemplo' }] },
  ],
])('of %j in an answer from the room, the page takes %j', (fields, shown) => {
  const { genImageUrl, sources } = sent(fields)!
  expect({ ...(genImageUrl && { genImageUrl }), ...(sources && { sources }) }).toEqual(shown)
})

test.each([
  ['u_ana', 'Bia', 'Ana'],
  ['u_removed', 'Rui', 'Rui'],
  // Nobody can pass for a person in the room, also not by words that stay after their own removal.
  ['u_removed', ' ANA', 'Alguém'],
])('a message by %s that is signed as %s shows the name %s', (coopAuthor, coopName, shown) => {
  state.coopSession = { participants: [{ id: 'u_ana', name: 'Ana' }] } as Session
  expect(sent({ role: 'user', coopAuthor, coopName })!.coopName).toBe(shown)
  state.coopSession = null
})
