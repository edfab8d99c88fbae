import { expect, test } from 'vitest'
import { newRecordEdit } from './record-edit'

test('what is typed after a save counts as unsaved again', () => {
  const edited = newRecordEdit<{ grants: Record<string, number> }>()
  const stored = { grants: { texto: 10 } }
  edited.fieldsFor(stored).grants.texto = 50
  edited.markSaved(structuredClone(edited.now), stored)
  expect(edited.fieldsFor(stored)).toEqual(stored)
  edited.fieldsFor(stored).grants.texto = 5
  expect(edited.hasChanges).toBe(true)
})
