import { expect, test } from 'vitest'
import { extractPictures } from './result'

const long = 'x'.repeat(4000)
const png = { mimeType: 'image/png' }

test.each([
  ['words', 'olá\n{ "data": aberto', 'olá\n{ "data": aberto', []],
  [
    'a picture',
    `olá\n${JSON.stringify({ type: 'image', data: long, ...png })}`,
    'olá\n{"type":"image","data":"(3000 bytes)","mimeType":"image/png"}',
    [{ type: 'image/png', data: long }],
  ],
  [
    'a picture as a file',
    JSON.stringify({ type: 'resource', resource: { uri: 'a', blob: 'x', ...png } }),
    '{"type":"resource","resource":{"uri":"a","blob":"x","mimeType":"image/png"}}',
    [{ type: 'image/png', data: 'x' }],
  ],
  [
    'sound, and what only calls itself a picture',
    JSON.stringify({ type: 'audio', data: long, mimeType: 'image/svg+xml' }),
    '{"type":"audio","data":"(3000 bytes)","mimeType":"image/svg+xml"}',
    [],
  ],
])('separates the pictures of a result from its text: %s', (_, result, text, pictures) => {
  expect(extractPictures(result)).toEqual({ text, pictures })
})
