import { expect, test } from 'vitest'
import { autoTagThread } from './auto-tags'
import { wholeThread } from './thread'

test.each([
  ['texto', 'planejamento em c++', '', [], ['texto', 'programação']],
  ['codigo', 'oi', 'um deploy.', ['Código'], ['Código', 'programação']],
  ['imagem', 'desenhar um gato', '', [], ['imagem', 'design']],
  ['texto', 'a partem da api_nova, redesenhar', '', [], ['texto']],
  ['texto', 'veja as redes sociais', 'texto', [], ['texto', 'marketing']],
  ['texto', 'sql', '', ['1', '2', '3', '4', '5'], ['1', '2', '3', '4', '5', 'texto']],
  ['texto', 'sql', '', ['1', '2', '3', '4', '5', '6'], ['1', '2', '3', '4', '5', '6']],
] as const)('in mode %s, "%s" and "%s" turn the tags %j into %j', (mode, asked, answered, before, after) => {
  const thread = wholeThread({ tags: [...before] })
  autoTagThread(thread, asked, answered, mode)
  expect(thread.tags).toEqual(after)
})
