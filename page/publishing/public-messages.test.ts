import { expect, test } from 'vitest'
import { processAIContent } from '../content/content'
import type { AnalysisCard } from '../knowledge/card'
import { type ChatMessage, newMessage } from '../threads/message'
import { wholeThread } from '../threads/thread'
import { notice } from '../workspace/notice'
import { publicMessages } from './public-messages'

const shown = (messages: Partial<ChatMessage>[], onbSeed = false) =>
  publicMessages(wholeThread({ onbSeed, messages: messages.map(one => newMessage({ role: 'ai', ...one })) }))

test('a published answer says that it is incomplete, even if it ends inside of a code block', () => {
  const [{ content }] = shown([{ content: 'Veja:\n```js\nlet a', failure: 'Resposta interrompida.' }])
  expect(processAIContent(content)).toMatch(/let<\/span> a<\/div>.*<i>Resposta interrompida\.<\/i><\/p>$/)
})

test('the greeting of the first thread is not published, since it repeats what the person told about themselves', () => {
  const messages = [{ greeting: true, content: '• Papel: Médica' }, { content: 'Olá' }]
  expect(shown(messages, true)).toEqual([{ role: 'ai', content: 'Olá' }])
  expect(shown(messages)).toHaveLength(2)
})

test('readers get the analysis of a document, but not the program’s notices about a linked folder', () => {
  const card = { isAnalysis: true, content: 'Contrato', analysis: { scope: 'thread' } as AnalysisCard }
  expect(shown([notice('**Pasta vinculada: cliente**'), card])).toEqual([{ role: 'ai', content: 'Contrato' }])
})
