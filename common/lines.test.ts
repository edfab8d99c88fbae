import { expect, test } from 'vitest'
import { eventDataOf, linesIn } from './lines'

test('a stream gives the same lines, however it is split into pieces', async () => {
  const stream = ': oi\r\n\r\ndata: {"a":1}\r\ndata:{"a":2}\n\ndata:  [DONE]\nid: 7\ndata: fim'
  for (const size of [1, 2, 7, 1000]) {
    const pieces = async function* () {
      for (let at = 0; at < stream.length; at += size) yield stream.slice(at, at + size)
    }
    const data: string[] = []
    for await (const line of linesIn(pieces())) if (eventDataOf(line)) data.push(eventDataOf(line))
    expect(data).toEqual(['{"a":1}', '{"a":2}', '[DONE]', 'fim'])
  }
})
