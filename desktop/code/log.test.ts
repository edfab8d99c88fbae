import { expect, test } from 'vitest'
import type { EngineEvent } from '../../common/coding'
import { newLog } from './log'

const said = (sessionID: string, textID: string, text = ''): EngineEvent => ({
  type: 'session.next.text.ended',
  data: { sessionID, turno: 1, assistantMessageID: 'm', textID, text },
})

test('what is kept has a limit, and events have their numbers whatever was forgotten', () => {
  const log = newLog()
  const session = { id: 'a', waiting: [], saying: [] }
  log.add(said('b', '0'))
  for (let n = 0; n < 40; n++) log.add(said('a', `${n}`, 'x'.repeat(1024 * 1024)))
  const numbers = () => log.since(session, 0).map(({ n }) => n)
  expect(numbers().length).toBeLessThan(17)
  expect(numbers().at(-1)).toBe(39)
  log.forget()
  expect(log.add(said('a', '40')).n).toBe(40)
  expect(numbers()).toEqual([40])
})

test('a question that nobody waits for any more isn’t asked again', () => {
  const log = newLog()
  const ask = (id: string): EngineEvent => ({
    type: 'question.v2.asked',
    data: { sessionID: 'a', turno: 1, id, questions: [] },
  })
  for (const id of ['answered', 'open']) log.add(ask(id))
  expect(log.since({ id: 'a', waiting: [ask('open')], saying: [] }, 0)).toEqual([{ ...ask('open'), n: 1 }])
})
