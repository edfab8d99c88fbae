import { expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import { changeDraft, draftOf } from '../threads/drafts'
import { wholeThread } from '../threads/thread'
import { appendOnce, clearPrompt } from './prompt'

test('text that was typed after sending stays in the prompt box, or in the draft of another thread', () => {
  vi.stubGlobal('document', { hidden: true })
  const threads = [1, 2].map(id => wholeThread({ id }))
  state.threads = threads
  state.activeThreadId = 1
  const left = (typed: string, asked = threads[0]) => {
    state.promptText = typed
    clearPrompt(asked, 'Pergunta')
    return state.promptText
  }
  expect(left(' Pergunta\n')).toBe('')
  expect(left('Pergunta e outra')).toBe('e outra')
  expect(left('Pergunta', threads[1])).toBe('Pergunta')
  changeDraft(2, { text: 'Pergunta e outra' })
  clearPrompt(threads[1], 'Pergunta')
  expect(draftOf(2).text).toBe('e outra')
  vi.unstubAllGlobals()
})

test.each([
  ['', 'Uva', 'Uva'],
  ['Compre uva \n', 'uva', 'Compre uva\n\nuva'],
  ['Compre\n\n- Pera\n- Uva', '- Pera\n- Uva', 'Compre\n\n- Pera\n- Uva'],
])('with %j in the prompt box, adding %j gives %j', (written, text, now) => {
  expect(appendOnce(written, text)).toBe(now)
})
