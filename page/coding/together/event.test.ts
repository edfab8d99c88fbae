import { expect, test } from 'vitest'
import type { EngineEvent } from '../../../common/coding'
import { eventForColleagues, eventFrom } from './event'

const turn = { sessionID: 's', turno: 1 }
const secret = 'SECRET'

test.each<[string, object, unknown]>([
  [
    'session.next.tool.called',
    { callID: 'c', tool: 'edit', input: { filePath: '/casa/loja/a.ts', oldText: secret }, args: { oldText: secret } },
    { callID: 'c', tool: 'edit', input: { path: 'a.ts' }, args: {} },
  ],
  ['session.next.tool.failed', { callID: 'c', error: { message: secret } }, { callID: 'c' }],
  [
    'session.next.tool.called',
    { tool: 'run_command', input: { command: `cat >a <<E\n${'x'.repeat(300)}${secret}` } },
    { tool: 'run_command', input: { command: expect.stringMatching(/^cat/) } },
  ],
  [
    'session.next.permission.asked',
    { id: 'p', change: secret, given: secret, pattern: secret, title: 'Escrever', words: { text: 'Escrever' } },
    { id: 'p', title: 'Escrever' },
  ],
])('of %s, colleagues see the tool and its target, but no text of a file', (type, data, shared) => {
  const event = eventForColleagues({ type, data: { ...turn, ...data } } as EngineEvent, '/casa/loja')
  expect(event).toMatchObject({ type, data: { ...turn, ...(shared as object) } })
  expect(JSON.stringify(event)).not.toContain(secret)
})

test.each<[string, unknown, unknown]>([
  ['a plain text', 'text', null],
  ['a delta', { type: 'session.next.text.delta', data: { ...turn, delta: 'a' } }, null],
  [
    'a list with a gap, and a question without options',
    { type: 'question.v2.asked', data: { id: 'q', questions: [{ question: 'Qual?' }, null] } },
    { type: 'question.v2.asked', data: { questions: [{ question: 'Qual?', options: [] }] } },
  ],
  ['a numeric id', { type: 'session.next.permission.asked', data: { id: 1 } }, { data: { id: '', resources: [] } }],
])('malformed events in a room are read without an error: %s', (_, received, expected) => {
  if (expected) expect(eventFrom(received)).toMatchObject(expected)
  else expect(eventFrom(received)).toBe(null)
})
