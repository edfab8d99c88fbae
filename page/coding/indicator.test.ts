import { expect, test, vi } from 'vitest'
import { codeTextoIndicador } from './indicator'
import { newProject } from './project'

vi.mock('./stored-projects', () => ({}))

test.each([
  [42, 0, 'trabalhando…  42s'],
  [59.6, 0, 'trabalhando…  1m00s'],
  [125, 89, 'trabalhando…  2m05s'],
  [125, 91, 'trabalhando…  2m05s  · sem sinal há 1m31s'],
])('a turn of %d s with the last %d s in silence is described as "%s"', (length, silence, text) => {
  const now = 1_000_000
  const project = { turnoInicio: now - length * 1000, ultimoEvento: now - silence * 1000 }
  expect(codeTextoIndicador(Object.assign(newProject('/a'), project), now)).toBe(text)
})
