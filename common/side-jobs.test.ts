import { expect, test } from 'vitest'
import { sideJobResult } from './side-jobs'

test.each([
  ['Claro!\n```json\n{"diretriz": " Seja breve. "}\n```', 'Seja breve.'],
  [`{"diretriz": "${'a'.repeat(1000)}"}`, 'a'.repeat(900)],
  ['{"diretriz": ["Seja breve."]}', ''],
  ['Seja breve.', ''],
  ['<think>Talvez {"diretriz": "Seja breve."}? Ou então', ''],
])('reads a style directive from the answer %s', (answer, directive) => {
  expect(sideJobResult('style', answer)).toBe(directive)
})
