import { expect, test } from 'vitest'
import { codeTermEscrever, type Piece } from './output'

test('a progress bar is reduced to its last state, and colour codes are removed', () => {
  const pieces: Piece[] = []
  for (const text of ['baixando\n 10%\r', ' 50%\r', '100%\r\n', '\x1b[32mpronto\x1b[0m\n']) {
    codeTermEscrever(pieces, text, 'saida')
  }
  expect(pieces).toEqual([{ canal: 'saida', texto: 'baixando\n100%\npronto\n' }])
})

test('a long output keeps its latest lines', () => {
  const pieces: Piece[] = []
  for (let line = 0; line < 10_000; line++) codeTermEscrever(pieces, `${line}\n`, line % 2 ? 'erro' : 'saida')
  expect(pieces.length).toBeLessThanOrEqual(2000)
  expect(pieces.at(-1)!.texto).toBe('9999\n')
})
