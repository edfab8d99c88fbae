import { expect, test, vi } from 'vitest'
import type { Room } from '../../coop/room/room'
import { state } from '../../kernel/state'
import type { CodeMessage } from '../message'
import { engineSays } from '../moments'
import { newProject } from '../project'
import { showAgents } from './share'

vi.hoisted(() => vi.stubGlobal('addEventListener', () => {}))
vi.mock('../../kernel/markup', () => ({ redraw() {} }))
vi.mock('../../kernel/notice', () => ({ coopToast() {} }))
vi.mock('../../kernel/screen', () => ({ showScreen() {} }))
vi.mock('../composer', () => ({ fillCode() {} }))
vi.mock('../../coop/room/session', () => ({ coopIsHost: () => true }))

test('colleagues hear nothing of the private channel, of the time before their room, or of where nothing happens', () => {
  const heard: string[] = []
  const live = {
    serverTimestamp: () => 0,
    set: async () => {},
    remove: async () => {},
    update: async (_: unknown, values: object) => void heard.push(JSON.stringify(values)),
  }
  const room = { code: 'ABCD2345', selfId: 'u_a', live, at: (path: string) => path, onEnd: [] } as unknown as Room
  const project = newProject('/casa/loja')
  for (const one of [project, newProject('/casa/diario')]) state.codeProjetos.set(one.pasta, one)
  const turn = (text: string) => {
    project.phase = 'running'
    project.mensagens.push({ tipo: 'pedido', texto: 'Oi' }, says(text))
    tell()
    project.phase = 'idle'
    tell()
  }
  const says = (content: string): CodeMessage => ({ tipo: 'fala', textID: content, content, isStreaming: false })
  const tell = () => {
    const event = { type: 'session.idle', data: { sessionID: 's', turno: 1 } } as const
    for (const { follow } of engineSays.rows) void follow(project, event)
  }
  turn('antes')
  state.coopSession = { room, thread: null } as unknown as typeof state.coopSession
  showAgents(room)
  turn('um')
  state.codeUsandoLocal = true
  turn('segredo')
  state.codeUsandoLocal = false
  turn('dois')
  const all = heard.join()
  for (const text of ['um', 'dois', 'loja']) expect(all).toContain(`"${text}"`)
  for (const text of ['antes', 'segredo', 'casa', 'diario', 'Oi']) expect(all).not.toContain(text)
})
