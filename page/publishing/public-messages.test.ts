import { expect, test } from 'vitest'
import { processAIContent } from '../content/content'
import { type ChatMessage, newMessage } from '../threads/message'
import { wholeThread } from '../threads/thread'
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
