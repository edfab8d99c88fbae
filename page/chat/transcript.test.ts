import { expect, test } from 'vitest'
import type { ChatMessage } from '../threads/message'
import { messageText } from './transcript'

test.each<[name: string, message: Partial<ChatMessage>, text: string]>([
  ['a card', { isHtml: true, content: '<b>Nota</b> 1 &lt; 2' }, 'Nota 1 < 2'],
  ['a card with a text for models', { isHtml: true, content: '<b>Nota</b>', promptText: 'Leia a nota' }, 'Leia a nota'],
  ['a plan', { isHtml: true, estrutura: {}, content: 'custo < 500\nprazo > 30' }, 'custo < 500\nprazo > 30'],
])('the text of %s', (_, message, text) => {
  expect(messageText({ mid: 'a', role: 'ai', ...message })).toBe(text)
})
