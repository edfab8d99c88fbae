import { deflateSync } from 'node:zlib'
import { expect, test, vi } from 'vitest'
import { extractText } from './extract-text'

/** A PDF whose pages all show the same long drawing, which has no text. */
const drawings = (pages: number) => {
  const drawing = deflateSync('q Q '.repeat(200_000)).toString('latin1')
  const kids = Array.from({ length: pages }, (_, at) => `${at + 4} 0 R`).join(' ')
  const page = '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 3 0 R/Resources<<>>>>'
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages}/Kids[${kids}]>>`,
    `<</Length ${drawing.length}/Filter/FlateDecode>>stream\n${drawing}\nendstream`,
    ...Array(pages).fill(page),
  ]
  const text = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('')
  return new Uint8Array(Buffer.from(`%PDF-1.4\n${text}trailer<</Size ${pages + 4}/Root 1 0 R>>\n%%EOF`, 'latin1'))
}

test('a small file that would take hours is given up, even while it makes progress', async () => {
  const { setTimeout: later } = globalThis
  const sleep = (ms: number) => new Promise(done => later(done, ms))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const file = { name: 'a.pdf', type: 'application/pdf', bytes: drawings(2000) }
  const stop = new AbortController()
  const read = extractText(file, stop.signal).then(
    () => 'read',
    error => error.message,
  )
  await sleep(4000)
  for (let steps = 0; steps < 5; steps++) {
    vi.advanceTimersByTime(30_000)
    await sleep(500)
  }
  vi.useRealTimers()
  stop.abort(new Error('still reading'))
  expect(await read).toMatch(/danificado/)
})
