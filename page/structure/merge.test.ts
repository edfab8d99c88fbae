import { expect, test } from 'vitest'
import type { ChatMessage } from '../threads/message'
import { mergePlanVersions } from './merge'
import { estruturaDeDados, planFields, planOf } from './plan'

interface Version {
  /** The names of the branches. */
  names: string
  /** When the name of each branch was changed. */
  times?: number[]
  refeitoTs?: number
  coopRoom?: string
}

/** A message with the given versions of its plan, the present one first. */
const messageWith = (...versions: Version[]): ChatMessage => {
  const [message, ...earlier] = versions.map(({ names, times = [], refeitoTs, coopRoom }) => {
    const editTimes = Object.fromEntries(times.map((time, at) => [`ramos/${at}/nome`, time]))
    const ramos = names.split(' ').map(nome => ({ nome, detalhe: '' }))
    const plan = estruturaDeDados({ resumo: 'R', ramos, refeitoTs, editTimes })
    return { mid: 'a1', role: 'ai' as const, coopRoom, ...planFields(plan) }
  })
  return { ...message, ...(earlier.length && { earlier }) }
}

const old = { names: 'A B' }
const remade = { names: 'C D', refeitoTs: 9 }
const edited = { names: 'A Y', times: [0, 5] }

test.each<[name: string, latest: Version[], other: Version[], expected: string[]]>([
  ['each text stays as it was changed last', [{ names: 'X Z', times: [7, 3] }], [edited], ['X Y']],
  ['an edit of the old plan is kept with it', [remade, old], [edited], ['C D', 'A Y']],
  ['a new plan can be brought back after a later edit of the old one', [edited], [remade, old], ['A Y', 'C D']],
  ['the version of a room stays as its people have it', [{ ...old, coopRoom: 'R' }], [edited], ['A B']],
  ['an earlier version stays as it was', [edited, old], [{ names: 'X Y', times: [7, 5] }, old], ['X Y', 'A B']],
  ['going back to an earlier version counts', [old, edited], [edited, old], ['A B', 'A Y']],
  ['a plan with other branches isn’t mixed with this one', [{ names: 'N' }], [edited], ['N']],
])('two devices have changed a plan: %s', (_, latest, other, expected) => {
  const { earlier = [], ...message } = mergePlanVersions(messageWith(...latest), messageWith(...other))
  const namesOf = (one: ChatMessage) =>
    planOf(one)
      .ramos.map(({ nome }) => nome)
      .join(' ')
  expect([message as ChatMessage, ...earlier].map(namesOf)).toEqual(expected)
})

test('a version that has everything already stays the same object, or devices would send it to each other forever', () => {
  const latest = messageWith(remade, edited)
  for (const other of [[old], [edited], [remade, old]]) {
    expect(mergePlanVersions(latest, messageWith(...other))).toBe(latest)
  }
  // Of many versions, the oldest are gone, but for the one that a room has.
  const full = messageWith(...[5, 4, 3, 2].map(refeitoTs => ({ ...old, refeitoTs })), { ...old, coopRoom: 'R' })
  expect(mergePlanVersions(full, messageWith({ ...old, refeitoTs: 1 }))).toBe(full)
})
