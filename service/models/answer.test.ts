import type { ServerResponse } from 'node:http'
import { PassThrough, Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { passOn, saidIn } from './answer'

test('a long line that comes in tiny pieces holds nobody up', async () => {
  const page = Object.assign(new PassThrough(), { headersSent: true })
  const pieces = ['data: {"choices":[{"delta":{"content":"', 'a'.repeat(3e6), ...Array(1e4).fill('b'), '"}}]}\n']
  const said = text(page)
  const { bytes } = await passOn(Readable.from(pieces), page as unknown as ServerResponse)
  expect(bytes).toBe(3e6 + 1e4)
  expect(await said).toMatch(/"content":"a+b+"\}\}\]\}\ndata: \[DONE\]\n$/)
})

test('whoever reads a whole answer gets it without the thoughts in front of it', () => {
  const content = '<think>\nEle quer {"a": …}\n</think>\n\n{"a": 1}'
  expect(saidIn({ choices: [{ message: { role: 'assistant', content } }] })).toBe('{"a": 1}')
})
