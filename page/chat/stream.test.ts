import { describe, expect, test } from 'vitest'
import { withoutThoughts } from '../../common/thoughts'
import { newReply, type Reply, readStream } from './stream'

const delta = (fields: object) => `data: ${JSON.stringify({ choices: [{ delta: fields }] })}\n`
const END = 'data: [DONE]\n'
const cut = 'A resposta foi cortada no meio'

const read = async (bytes: Uint8Array, sizes: number) => {
  const reply = newReply()
  const calls: string[] = []
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      for (let at = 0; at < bytes.length; at += sizes) controller.enqueue(bytes.slice(at, at + sizes))
      controller.close()
    },
  })
  const failure = await readStream(body, reply, { onGrowth: what => void calls.push(what) }).catch(e => e.message)
  return { ...reply, calls, failure }
}

const cases: [name: string, stream: string, expected: Partial<Reply> & { failure?: string; calls?: string[] }][] = [
  [
    'text, reasoning and sources',
    delta({ reasoning_content: 'Penso. ' }) +
      delta({ reasoning_content: 'Logo.', content: 'Olá, ' }) +
      'data: {"velmora_sources":[{"title":"velha","url":"https://a"}]}\n' +
      'data: {"velmora_sources":[{"title":"nova","url":"https://b"}]}\n' +
      'data: {"velmora_knowledge":["plano.pdf"]}\n' +
      delta({ content: 'ação 日本 👩‍👩‍👧!' }) +
      END,
    {
      text: 'Olá, ação 日本 👩‍👩‍👧!',
      reasoning: 'Penso. Logo.',
      sources: [{ title: 'nova', url: 'https://b' }],
      knowledge: ['plano.pdf'],
      calls: ['reasoning', 'reasoning', 'text', 'text'],
    },
  ],
  [
    'lines that nobody knows',
    `: keep-alive\r\n\r\nevent: message\ndata:{"choices":[{"delta":{"content":"sem espaço, "}}]}\ndata: {"choices":[{"delta":\n` +
      `data: null\ndata: 5\ndata: {"choices":[]}\ndata: {"usage":{}}\ndata: {"velmora_sources":[]}\n${delta({ content: '' })}` +
      `${delta({ content: 'ok' }).replace('\n', '\r\n')}${END}`,
    { text: 'sem espaço, ok', sources: null },
  ],
  ['an end without its line feed', delta({ content: 'ok' }) + END.trim(), { text: 'ok' }],
  [
    'a finish reason as its only end',
    'data: {"choices":[{"delta":{"content":"ok"},"finish_reason":"stop"}]}\n',
    { text: 'ok' },
  ],
  [
    'an answer that reached its maximum length',
    `${delta({ content: 'f(' })}data: {"choices":[{"delta":{},"finish_reason":"length"}]}\n${END}`,
    { text: 'f(', cut: 'length' },
  ],
  ['no announced end', delta({ content: 'me' }) + delta({ content: 'io' }).trim(), { text: 'meio' }],
  [
    'a cut inside the last line',
    delta({ content: 'meio' }) + delta({ content: 'perdido' }).slice(0, -9),
    { text: 'meio', failure: cut },
  ],
  [
    'thoughts in front of the reply',
    delta({ content: '\n<thi' }) +
      delta({ content: 'nk>Penso</th' }) +
      delta({ content: 'ink>\n\nLogo <think>' }) +
      END,
    { reasoning: 'Penso', text: '\n\nLogo <think>' },
  ],
  [
    'a reply that only begins like thoughts',
    delta({ content: '<th' }) + delta({ content: '>a' }) + END,
    { text: '<th>a' },
  ],
  ['a page of HTML instead of records', '<!doctype html>\n<title>502</title>\n', { text: '', failure: cut }],
  [
    'an error on the way',
    `${delta({ content: 'meio' })}data: {"error":{"message":"sem memória"}}\n${delta({ content: 'x' })}`,
    { text: 'meio', failure: 'sem memória' },
  ],
  [
    'a refusal of the service on the way',
    `${delta({ content: 'meio' })}data: {"error":"Erro {n}","values":{"n":7}}\n`,
    { text: 'meio', failure: 'Erro 7' },
  ],
]

describe.each(cases)('a stream with %s', (_, stream, expected) => {
  // Pieces of any size, down to single bytes, may cut characters and lines anywhere.
  test.each([1, 7, 100_000])('is read correctly in pieces of %i bytes', async size => {
    expect(await read(new TextEncoder().encode(stream), size)).toMatchObject({ failure: undefined, ...expected })
  })
})

test.each([
  ['<think>Penso</think>\n\nNome', 'Nome'],
  ['Use <think>x</think>', 'Use <think>x</think>'],
])('the reasoning is removed from a complete text: %j', (text, reply) => expect(withoutThoughts(text)).toBe(reply))
