import type { IncomingMessage, ServerResponse } from 'node:http'
import { PassThrough, Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { answerText, readCompletion, relayStream } from './answer'

test('a long record that comes in tiny pieces is read quickly', async () => {
  const page = Object.assign(new PassThrough(), { headersSent: true })
  const pieces = ['data: {"choices":[{"delta":{"content":"', 'a'.repeat(3e6), ...Array(1e4).fill('b'), '"}}]}\n']
  const output = text(page)
  const { bytes } = await relayStream(Readable.from(pieces), page as unknown as ServerResponse)
  expect(bytes).toBe(3e6 + 1e4)
  expect(await output).toMatch(/"content":"a+b+"\}\}\]\}\ndata: \[DONE\]\n$/)
})

test('what came before the connection broke is passed on, however many pieces it came in', async () => {
  const page = Object.assign(new PassThrough(), { headersSent: true })
  const answer = new Readable({ read() {} })
  const output = text(page)
  const passed = relayStream(answer, page as unknown as ServerResponse)
  const words = ['Um ', 'dois ', 'três'].map(
    content => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n`,
  )
  for (const word of words) answer.push(word)
  setImmediate(() => answer.destroy(new Error('aborted')))
  await passed
  expect(await output).toBe(`${words.join('')}data: {"error":"A resposta da API parou no meio.","after":0}\n`)
})

test.each<[string, (answer: Readable) => unknown]>([
  ['ends', answer => answer.push(null)],
  ['breaks', answer => answer.destroy(new Error('aborted'))],
])('an answer that %s before its first word is rejected, even if the page was already told to wait', async (_, end) => {
  const page = Object.assign(new PassThrough(), { headersSent: true })
  const answer = new Readable({ read() {} })
  const passed = relayStream(answer, page as unknown as ServerResponse)
  end(answer)
  await expect(passed).rejects.toMatchObject({ refused: { error: 'A resposta da API parou no meio.', after: 0 } })
})

test('the size of an answer includes the arguments of a tool call, even of one that was cut off', async () => {
  const page = Object.assign(new PassThrough(), { headersSent: true })
  page.resume()
  const answer = new Readable({ read() {} })
  const passed = relayStream(answer, page as unknown as ServerResponse)
  const call = { function: { name: 'agenda', arguments: '{"dia":' } }
  answer.push(`data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [call] } }] })}\n`)
  setImmediate(() => answer.destroy(new Error('aborted')))
  expect(await passed).toMatchObject({ bytes: 7, goesOn: true })
})

const word = 'data: {"choices":[{"delta":{"content":"a"}}]}\n'

test.each<[string, (answer: Readable) => Promise<unknown>]>([
  [
    'streamed',
    answer => {
      const page = Object.assign(new PassThrough(), { headersSent: true })
      page.resume()
      return relayStream(answer, page as unknown as ServerResponse)
    },
  ],
  ['whole', async answer => ({ bytes: answerText(await readCompletion(answer as IncomingMessage)).length })],
])(
  'a flood of broken records from an API doesn’t block other requests, and the text after it still arrives: %s',
  async (_, take) => {
    let turns = 0
    const count = () => {
      turns++
      counting = setImmediate(count)
    }
    let counting = setImmediate(count)
    const answer = Readable.from([Buffer.from(`${word}${'data:{\n'.repeat(60_000)}\n${word}`)])
    expect(await take(answer)).toMatchObject({ bytes: 2 })
    clearImmediate(counting)
    expect(turns).toBeGreaterThan(4)
  },
)

test('the text of a complete answer comes without the thoughts in front of it', () => {
  const content = '<think>\nEle quer {"a": …}\n</think>\n\n{"a": 1}'
  expect(answerText({ choices: [{ message: { role: 'assistant', content } }] })).toBe('{"a": 1}')
})
