import { describe, expect, test } from 'vitest'
import { newRecordParser } from './record-parser'
import { newCompletionBuilder, newReplyBuilder, type Reply } from './reply'

/** Reads a stream that arrives in pieces of `size` characters. */
const read = (stream: string, size: number) => {
  const records = newRecordParser()
  const builder = newReplyBuilder()
  let isComplaint = false
  const take = (record: unknown) => {
    isComplaint ||= !!builder.take(record)?.isError
  }
  for (let at = 0; at < stream.length; at += size) records.add(stream.slice(at, at + size)).forEach(take)
  records.end().forEach(take)
  builder.finish()
  const { calls, ...reply } = builder.reply
  return { ...reply, isComplaint, calls: calls.map(({ id, function: called }) => [id, called.name, called.arguments]) }
}

type Expected = Partial<Omit<Reply, 'calls'>> & { calls?: string[][]; isComplaint?: boolean }

const lines = (...records: unknown[]) => records.map(one => `data: ${JSON.stringify(one)}\n\n`).join('')
const deltas = (...messages: object[]) => lines(...messages.map(delta => ({ choices: [{ index: 0, delta }] })))
const calls = (...pieces: object[]) => deltas(...pieces.map(piece => ({ tool_calls: [piece] })))
const ends = (finish_reason: string) => lines({ choices: [{ index: 0, delta: {}, finish_reason }] })
const DONE = 'data: [DONE]\n\n'

const name = 'read_file'
const a = '{"filePath":"a.ts"}'
const b = '{"filePath":"b.ts"}'
/** A generated id. */
const NEW = expect.stringMatching(/^call_\w{5,}$/)
const both = [
  ['x', name, a],
  ['y', name, b],
]

const cases: [vendor: string, stream: string, expected: Expected][] = [
  [
    'OpenAI: a call in pieces, and the usage behind the last choice',
    calls(
      { index: 0, id: 'x', type: 'function', function: { name, arguments: '' } },
      { index: 0, function: { arguments: a.slice(0, 9) } },
      { index: 0, function: { arguments: a.slice(9) } },
      { index: 1, id: 'y', type: 'function', function: { name, arguments: b } },
    ) +
      ends('tool_calls') +
      lines({ choices: [], usage: { total_tokens: 9 } }) +
      DONE,
    { calls: both, usage: { total_tokens: 9 }, finishReason: 'tool_calls' },
  ],
  [
    'OpenAI: a refusal in the place of the text',
    deltas({ role: 'assistant', content: null, refusal: 'Não ' }, { refusal: 'posso.' }) + ends('stop'),
    { text: 'Não posso.', finishReason: 'stop' },
  ],
  [
    'Azure: a first record about the prompt, and a filter at the end',
    lines({ choices: [], prompt_filter_results: [{}] }) + deltas({ content: 'Meta' }) + ends('content_filter') + DONE,
    { text: 'Meta', finishReason: 'content_filter' },
  ],
  [
    'DeepSeek: thoughts that it wants back, and records without choices',
    deltas({ content: null, reasoning_content: 'Le' }, { reasoning_content: 'io.' }, { content: 'Lido.' }) +
      lines({ choices: null, usage: { total_tokens: 9 } }),
    { thoughts: 'Leio.', text: 'Lido.', back: { reasoning_content: 'Leio.' }, usage: { total_tokens: 9 } },
  ],
  [
    'DeepSeek: no thoughts at all',
    deltas({ reasoning_content: '', content: 'Oi' }),
    { back: { reasoning_content: '' } },
  ],
  [
    'SGLang: later pieces without name and id',
    calls(
      { index: 0, id: 'x', type: 'function', function: { name, arguments: '' } },
      { index: 0, id: null, function: { name: null, arguments: a.slice(0, 5) } },
      { index: 0, id: null, function: { name: null, arguments: a.slice(5) } },
    ),
    { calls: [['x', name, a]] },
  ],
  [
    'gateways that repeat id and name in each piece',
    calls(
      { index: 0, id: 'x', function: { name, arguments: null } },
      { index: 0, id: 'x', function: { name, arguments: a.slice(0, 5) } },
      { index: 0, id: 'x', function: { name, arguments: a.slice(5) } },
      { index: 1, id: 'y', function: { name, arguments: b } },
    ),
    { calls: both },
  ],
  [
    'gateways that repeat the name, number nothing and know no ids',
    calls(
      { function: { name, arguments: a.slice(0, 12) } },
      { function: { name, arguments: a.slice(12) } },
      { function: { name, arguments: b } },
    ),
    {
      calls: [
        [NEW, name, a],
        [NEW, name, b],
      ],
    },
  ],
  [
    'Gemini behind a gateway: whole calls that all have the number 0',
    calls(
      { index: 0, id: 'x', type: 'function', function: { name, arguments: a } },
      { index: 0, id: 'y', type: 'function', function: { name, arguments: b } },
    ),
    { calls: both },
  ],
  [
    'gateways that put thoughts and their signature into a record',
    deltas({ thinking: { content: 'Le' } }, { thinking: { content: 'io.' } }, { thinking: { signature: 's' } }),
    { thoughts: 'Leio.', back: { thinking: { content: 'Leio.', signature: 's' } } },
  ],
  [
    'Ollama: whole calls in one record without numbers, and arguments as an object',
    deltas({
      content: '',
      tool_calls: [
        { id: 'x', function: { name, arguments: JSON.parse(a) } },
        { id: 'y', function: { name, arguments: b } },
      ],
    }),
    { calls: both },
  ],
  [
    'the old form of a call',
    deltas({ function_call: { name, arguments: '' } }, { function_call: { arguments: a } }),
    { calls: [[NEW, name, a]] },
  ],
  [
    'OpenRouter: signs of life, both kinds of thoughts at once, and their details',
    `: OPENROUTER PROCESSING\n\n${deltas(
      { reasoning: 'Le', reasoning_details: [{ type: 'reasoning.text', index: 0, text: 'Le', format: 'f' }] },
      { reasoning: 'io.', reasoning_details: [{ type: 'reasoning.text', index: 0, text: 'io.', signature: 's' }] },
      { reasoning_details: [{ type: 'reasoning.encrypted', index: 0, data: 'e' }] },
      { reasoning_details: [{ type: 'reasoning.encrypted', index: 0, data: 'f' }] },
    )}`,
    {
      thoughts: 'Leio.',
      back: {
        reasoning: 'Leio.',
        reasoning_details: [
          { type: 'reasoning.text', index: 0, text: 'Leio.', format: 'f', signature: 's' },
          { type: 'reasoning.encrypted', index: 0, data: 'e' },
          { type: 'reasoning.encrypted', index: 0, data: 'f' },
        ],
      },
    },
  ],
  [
    'Mistral: thoughts among the parts of the text',
    deltas({ content: [{ type: 'thinking', thinking: [{ type: 'text', text: 'Leio.' }] }] }, { content: 'Lido.' }),
    { thoughts: 'Leio.', text: 'Lido.' },
  ],
  [
    'thoughts in front of the text, in other tags too',
    deltas({ content: '\n<thi' }, { content: 'nking>Leio</th' }, { content: 'inking>\nLido <think>' }),
    { thoughts: 'Leio', text: '\nLido <think>' },
  ],
  [
    'vLLM and LM Studio: only the end of the thoughts',
    deltas({ content: 'Leio.\n</th' }, { content: 'ink>' }, { content: '\n\nLido.' }) + ends('stop'),
    { thoughts: 'Leio.\n', text: '\n\nLido.' },
  ],
  [
    'an answer that speaks of the tags',
    deltas({ content: 'Use `</think>` no fim:\n```\n<think>\n</think>\n' }, { content: '```' }),
    { thoughts: '', text: 'Use `</think>` no fim:\n```\n<think>\n</think>\n```' },
  ],
  ['OpenRouter: an error on the way', deltas({ content: 'Me' }) + ends('error'), { text: 'Me', isComplaint: true }],
  ['vLLM: an error on the way', lines({ object: 'error', message: 'cheio' }), { isComplaint: true }],
  ['MiniMax: an error on the way', lines({ base_resp: { status_code: 1002 } }), { isComplaint: true }],
  ['MiniMax: an error code of 0', lines({ base_resp: { status_code: 0 }, choices: [] }), { isComplaint: false }],
  [
    'a proxy: a byte order mark, other lines, no blanks, and a record on several lines',
    `\ufeffevent: ping\r\n\r\nid: 1\r\ndata:{"choices":[{"delta":\r\ndata:{"content":"Oi"}}]}\r\n\r\ndata:[DONE]\r\n\r\n`,
    { text: 'Oi', finishReason: 'stop' },
  ],
  [
    'a whole answer in the place of a stream',
    JSON.stringify(
      { choices: [{ message: { role: 'assistant', content: 'Oi' } }], usage: { total_tokens: 1 } },
      null,
      2,
    ),
    { text: 'Oi', finishReason: 'stop', usage: { total_tokens: 1 } },
  ],
]

describe.each(cases)('%s', (_, stream, expected) => {
  test.each([1, 7, 100_000])('is read correctly in pieces of %i characters', size => {
    expect(read(stream, size)).toMatchObject({ isComplaint: false, ...expected })
  })
})

test('calls without ids get a new id in each answer', () => {
  const answer = () => read(calls({ function: { name, arguments: a } }), 100).calls[0][0]
  expect(answer()).not.toBe(answer())
})

test('collects 50,000 fields that a vendor wants back, in linear time', () => {
  const fields = Array.from({ length: 50_000 }, (_, at) => ({ extra_content: { [`a${at}`]: at } }))
  const { back } = read(deltas(...fields), 64 * 1024)
  expect(Object.keys(back.extra_content as object)).toHaveLength(fields.length)
})

test('reads a stream although a whole answer was asked for', () => {
  // Some vendors sign the call, others its function.
  const called = { name, arguments: a, thought_signature: 't' }
  const call = { index: 0, id: 'x', type: 'function', function: called, extra_content: { sign: 's' } }
  const stream = deltas({ reasoning_content: 'Leio.' }, { tool_calls: [call] }) + ends('tool_calls') + DONE
  const { index: _, ...signed } = call
  const whole = newCompletionBuilder()
  expect(whole.add(stream)).toBe(true)
  expect(whole.end().completion).toEqual({
    choices: [
      {
        message: { role: 'assistant', content: '', reasoning_content: 'Leio.', tool_calls: [signed] },
        finish_reason: 'tool_calls',
      },
    ],
  })
})
