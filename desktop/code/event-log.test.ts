import { expect, test } from 'vitest'
import type { EngineEvent } from '../../common/coding'
import { newEventLog } from './event-log'

const textEvent = (sessionID: string, textID: string, text = ''): EngineEvent => ({
  type: 'session.next.text.ended',
  data: { sessionID, turno: 1, assistantMessageID: 'm', textID, text },
})

test('the log drops its oldest events when it is full, and numbers the new ones without a gap', () => {
  const log = newEventLog()
  const session = { id: 'a', waiting: [], saying: [] }
  log.add(textEvent('b', '0'))
  for (let n = 0; n < 10; n++) log.add(textEvent('a', `${n}`, 'x'.repeat(3 * 1024 * 1024)))
  const numbers = () => log.since(session, 0).map(({ n }) => n)
  expect(numbers().length).toBeLessThan(6)
  expect(numbers().at(-1)).toBe(9)
  log.forget()
  expect(log.add(textEvent('a', '10')).n).toBe(10)
  expect(numbers()).toEqual([10])
})

test('the log leaves out questions that are no longer open', () => {
  const log = newEventLog()
  const ask = (id: string): EngineEvent => ({
    type: 'question.v2.asked',
    data: { sessionID: 'a', turno: 1, id, questions: [] },
  })
  for (const id of ['answered', 'open']) log.add(ask(id))
  expect(log.since({ id: 'a', waiting: [ask('open')], saying: [] }, 0)).toEqual([{ ...ask('open'), n: 1 }])
})
