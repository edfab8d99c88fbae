import { expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import { saveLocalLlmUrl } from '../models/local-server'
import { isOnPrivateChannel } from './engine-choices'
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

test('an engine uses the address of the person’s model server that was saved while it was starting', async () => {
  vi.stubGlobal('addEventListener', () => {})
  const { codeIniciarSessao } = await import('./session')
  const project = newProject('/casa')
  const starts: (string | undefined)[] = []
  // The person saves an address while the server at the old one lists its models, and another while the engine starts.
  const saves = ['http://b', 'http://c']
  const save = () => saves.length && saveLocalLlmUrl(saves.shift()!)
  vi.stubGlobal('fetch', async (url: string) => {
    if (url === 'http://a/api/tags') save()
    return Response.json({ models: [{ name: 'm' }] })
  })
  const velmoraCode = {
    async start({ localUrl }: { localUrl?: string }) {
      starts.push(localUrl)
      if (localUrl === 'http://b') save()
    },
    status: async () => ({ local: true, localUrl: starts.at(-1) }),
    subscribe: async () => {},
    stop: async () => {},
    request: async () => ({ id: 's' }),
  }
  vi.stubGlobal('window', { velmoraCode })
  Object.assign(state, { codeProjetos: new Map([['/casa', project]]), codeMotor: null, codeUsandoLocal: true })
  state.LOCAL_LLM_URL = 'http://a'
  expect(await codeIniciarSessao(project)).toBe(true)
  expect([state.LOCAL_LLM_URL, starts.at(-1)]).toEqual(['http://c', 'http://c'])
})

test('a channel that was chosen after a starting project was closed is the one for the next folder', async () => {
  vi.stubGlobal('addEventListener', () => {})
  const { codeIniciarSessao } = await import('./session')
  const project = newProject('/rua')
  vi.stubGlobal('fetch', async () => Response.json({ models: [{ name: 'm' }] }))
  const velmoraCode = {
    async start() {
      state.codeProjetos.clear()
      state.codeUsandoLocal = false
    },
    status: async () => ({ local: true, localUrl: 'http://a' }),
    subscribe: async () => {},
    stop: vi.fn(async () => {}),
  }
  vi.stubGlobal('window', { velmoraCode })
  Object.assign(state, { codeProjetos: new Map([['/rua', project]]), codeMotor: null, codeUsandoLocal: true })
  state.LOCAL_LLM_URL = 'http://a'
  expect(await codeIniciarSessao(project)).toBe(false)
  expect(isOnPrivateChannel('/nova')).toBe(false)
  expect(velmoraCode.stop).toHaveBeenCalled()
})
