import { expect, test } from 'vitest'
import { newEdited } from './edited'

test('what is typed after a save counts as unsaved again', () => {
  const edited = newEdited<{ grants: Record<string, number> }>()
  const stored = { grants: { texto: 10 } }
  edited.over(stored).grants.texto = 50
  edited.settle(structuredClone(edited.now), stored)
  expect(edited.over(stored)).toEqual(stored)
  edited.over(stored).grants.texto = 5
  expect(edited.isTyped).toBe(true)
})
