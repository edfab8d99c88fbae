import { expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import { newProject } from './project'
import { sessionStarts } from './project-events'

vi.mock('../kernel/markup', () => ({ redraw() {} }))
vi.mock('./stored-projects', () => ({}))

test('a project that is closed while its session is being created gets none, and no feature is told of one', async () => {
  vi.stubGlobal('addEventListener', () => {})
  const { codeIniciarSessao } = await import('./session')
  const project = newProject('/loja')
  state.codeProjetos = new Map([['/loja', project]])
  state.codeMotor = { id: 'opencode', provedor: { id: 'a', label: 'A', models: ['m'] } }
  const request = async () => {
    state.codeProjetos.clear()
    return { id: 's' }
  }
  vi.stubGlobal('window', { velmoraCode: { request } })
  const heard = vi.fn()
  sessionStarts.on(heard)
  expect(await codeIniciarSessao(project)).toBe(false)
  expect(heard).not.toHaveBeenCalled()
})
