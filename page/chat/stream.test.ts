import { describe, expect, test } from 'vitest'
import { type Reply, readStream } from './stream'

const delta = (fields: object) => `data: ${JSON.stringify({ choices: [{ delta: fields }] })}\n`
const END = 'data: [DONE]\n'
const cut = 'A resposta foi cortada no meio'

const read = async (bytes: Uint8Array, sizes: number) => {
  const reply: Reply = { text: '', reasoning: '', sources: null, knowledge: null }
  const calls: string[] = []
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      for (let at = 0; at < bytes.length; at += sizes) controller.enqueue(bytes.slice(at, at + sizes))
      controller.close()
    },
  })
  const failure = await readStream(body, reply, (what, piece) => calls.push(`${what} ${piece}`)).catch(e => e.message)
  return { ...reply, calls, failure }
}

const cases: [name: string, stream: string, expected: Partial<Reply> & { failure?: string; calls?: string[] }][] = [
  [
    'text, reasoning and what was consulted',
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
      calls: ['reasoning Penso. ', 'reasoning Logo.', 'text Olá, ', 'text ação 日本 👩‍👩‍👧!'],
    },
  ],
  [
    'lines that nobody knows',
    `: keep-alive\r\n\r\nevent: message\ndata:{"choices":[{"delta":{"content":"sem espaço"}}]}\ndata: {"choices":[{"delta":\n` +
      `data: null\ndata: 5\ndata: {"choices":[]}\ndata: {"usage":{}}\ndata: {"velmora_sources":[]}\n${delta({ content: '' })}` +
      `${delta({ content: 'ok' }).replace('\n', '\r\n')}${END}`,
    { text: 'ok', sources: null },
  ],
  ['an end without its line feed', delta({ content: 'ok' }) + END.trim(), { text: 'ok' }],
  [
    'an end by its reason alone',
    'data: {"choices":[{"delta":{"content":"ok"},"finish_reason":"stop"}]}\n',
    { text: 'ok' },
  ],
  [
    'an answer that reached its longest, inside of code',
    `${delta({ content: '```js\nf(' })}data: {"choices":[{"delta":{},"finish_reason":"length"}]}\n${END}`,
    { text: '```js\nf(\n```\n\n*Resposta interrompida.*' },
  ],
  [
    'a cut inside the last line',
    delta({ content: 'meio' }) + delta({ content: 'perdido' }).trim(),
    { text: 'meio', failure: cut },
  ],
  ['a page instead of a stream', '<!doctype html>\n<title>502</title>\n', { text: '', failure: cut }],
  [
    'an error on the way',
    `${delta({ content: 'meio' })}data: {"error":{"message":"sem memória"}}\n${delta({ content: 'x' })}`,
    { text: 'meio', failure: 'sem memória' },
  ],
]

describe.each(cases)('%s', (_, stream, expected) => {
  // Every size of the network's pieces, down to single bytes, which cuts characters and lines anywhere.
  test.each([1, 7, 100_000])('in pieces of %i bytes', async size => {
    expect(await read(new TextEncoder().encode(stream), size)).toMatchObject({ failure: undefined, ...expected })
  })
})
