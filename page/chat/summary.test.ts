import { expect, test, vi } from 'vitest'
import { newMessage } from '../threads/message'
import { wholeThread } from '../threads/thread'
import { maybeGenerateResumo } from './summary'

vi.stubGlobal('document', { hidden: true })

const summarise = async (content: string, answer: string) => {
  const message = newMessage({ role: 'ai', content })
  const thread = wholeThread({ id: 1, messages: [newMessage({ role: 'user', content: 'Qual é?' }), message] })
  const asked: string[] = []
  await maybeGenerateResumo(thread, message, async request => {
    asked.push(request)
    if (answer === 'regenerated') message.content = 'outra '.repeat(40)
    return answer
  })
  return { asked, resumo: message.resumo }
}
const long = 'a'.repeat(180)

test.each([
  ['179 characters', 'a'.repeat(179), 0],
  ['180 characters', long, 1],
  ['179 once blanks are one', `  ${'a '.repeat(89)}\n\n  a`, 0],
  ['a summary of its own', `${long}[[resumo]]x`, 0],
  ['a failure', `Erro ao conectar: ${long}`, 0],
  ['a warning', `⚠️ ${long}`, 0],
])('only a long reply without a summary gets one: %s', async (_, content, times) => {
  const { asked } = await summarise(content, 'Frase')
  expect(asked).toHaveLength(times)
})

test('a summary is stored without the quotes and markers that models put around it', async () => {
  expect((await summarise(long, '- "Uma \'frase\'." \n')).resumo).toBe("Uma 'frase'.")
  expect((await summarise(long, 'b'.repeat(300))).resumo).toHaveLength(240)
  expect((await summarise(long, `${'b '.repeat(118)}1.234.567`)).resumo).toBe('b '.repeat(118))
  expect((await summarise(long, '[[RESUMO]] "" ')).resumo).toBeUndefined()
  expect((await summarise(long, 'regenerated')).resumo).toBeUndefined()
})
