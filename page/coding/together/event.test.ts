import { expect, test } from 'vitest'
import type { EngineEvent } from '../../../common/coding'
import { forColleagues } from './event'

const turn = { sessionID: 's', turno: 1 }
const secret = 'SECRET'

test.each<[string, unknown, unknown]>([
  [
    'session.next.tool.called',
    {
      callID: 'c',
      tool: 'edit',
      title: 'edit',
      input: { filePath: 'a.ts', oldText: secret },
      args: { oldText: secret },
    },
    { callID: 'c', tool: 'edit', title: 'edit', input: { path: 'a.ts', command: '' }, args: {} },
  ],
  ['session.next.tool.failed', { callID: 'c', error: { message: secret } }, { callID: 'c', error: { message: '' } }],
  [
    'session.next.tool.called',
    { callID: 'c', tool: 'run_command', title: '', input: { command: `cat >a <<E\n${'x'.repeat(300)}${secret}` } },
    {
      callID: 'c',
      tool: 'run_command',
      title: '',
      input: { path: '', command: expect.stringMatching(/^cat/) },
      args: {},
    },
  ],
])('colleagues learn of %s what is done to what, and no file’s text', (type, data, told) => {
  const event = forColleagues({ type, data: { ...turn, ...(data as object) } } as EngineEvent)
  expect(event).toEqual({ type, data: { ...turn, ...(told as object) } })
  expect(JSON.stringify(event)).not.toContain(secret)
})

test('what a room makes of an event, or a stranger, is read without a failure', () => {
  const read = (event: unknown) => forColleagues(event as EngineEvent)
  expect(read({ type: 'session.next.text.delta', data: { ...turn, delta: 'a' } })).toBe(null)
  expect(read('text')).toBe(null)
  expect(
    read({ type: 'question.v2.asked', data: { id: 'q', questions: [{ question: 'Qual?' }, null] } }),
  ).toMatchObject({
    data: { questions: [{ question: 'Qual?', options: [] }] },
  })
  expect(read({ type: 'session.next.permission.asked', data: { id: 1 } })).toMatchObject({
    data: { id: '', resources: [] },
  })
})
