import { expect, test } from 'vitest'
import { doneIn } from './asides'

test.each([
  ['Claro!\n```json\n{"diretriz": " Seja breve. "}\n```', 'Seja breve.'],
  [`{"diretriz": "${'a'.repeat(1000)}"}`, 'a'.repeat(900)],
  ['{"diretriz": ["Seja breve."]}', ''],
  ['Seja breve.', ''],
  ['<think>Talvez {"diretriz": "Seja breve."}? Ou então', ''],
])('reads a style directive from the answer %s', (answer, directive) => {
  expect(doneIn('style', answer)).toBe(directive)
})
