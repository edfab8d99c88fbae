import { beforeEach, expect, test, vi } from 'vitest'
import type { EngineEvent } from '../../../common/coding'
import { newEventLog } from '../../../desktop/code/event-log'
import type { Room } from '../../coop/room/room'
import { state } from '../../kernel/state'
import { applyEvent } from '../apply-event'
import { type CodeProjectState, newProject } from '../project'
import { engineEvents } from '../project-events'
import { eventFrom } from './event'
import { showAgents, showInThread } from './share'
import { showEvent } from './show-event'

const leave = vi.hoisted(() => {
  const listeners: Record<string, () => void> = {}
  vi.stubGlobal('addEventListener', (name: string, listener: () => void) => void (listeners[name] = listener))
  const kept: Record<string, string> = {}
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => kept[key] ?? null,
    setItem: (key: string, value: string) => void (kept[key] = value),
    removeItem: (key: string) => void delete kept[key],
  })
  return () => listeners.pagehide()
})
vi.mock('../../kernel/markup', () => ({ redraw() {} }))
vi.mock('../../kernel/toast', () => ({ coopToast() {} }))
vi.mock('../../kernel/screen', () => ({ showScreen() {} }))
vi.mock('../composer', () => ({ setPromptText() {} }))
vi.mock('../../coop/room/session', () => ({ coopIsHost: () => true }))

/** A fake room: everything that was ever written there as JSON, the events that were sent, and those that are still there. */
let written = ''
let sentEvents: EngineEvent[] = []
let storedEvents = new Map<string, EngineEvent>()

const newRoom = () => {
  const write = async (_: string, value: unknown) => void (written += JSON.stringify(value))
  const live = {
    serverTimestamp: () => 0,
    set: write,
    remove: async () => storedEvents.clear(),
    update(place: string, values: Record<string, unknown>) {
      if (place === 'code/events') for (const key of Object.keys(values)) storedEvents.delete(key)
      if (values.events === null) storedEvents.clear()
      return write(place, values)
    },
    push(place: string, event: EngineEvent) {
      const key = `e${sentEvents.push(event)}`
      storedEvents.set(key, event)
      return Object.assign(write(place, event), { key })
    },
  }
  return { code: 'ABCD2345', selfId: 'u_a', live, at: (path: string) => path, onEnd: [] } as unknown as Room
}

const open = (folder: string, sessionId: string) => {
  const project = Object.assign(newProject(folder), { sessionId })
  state.codeProjetos.set(folder, project)
  return project
}

/** The log of the engines, from which the page can fetch events. */
const log = newEventLog()
const request = async (_: string, route: string) => {
  const [, id, since] = route.match(/session\/(.+)\/events\?since=(.+)/)!
  return log.since({ id, waiting: [], saying: [] }, Number(since))
}
vi.stubGlobal('window', { velmoraCode: { request } })
/** Resolves once the pending requests are answered. */
const quiet = () => new Promise(done => setTimeout(done))

const begin = (project: CodeProjectState) => {
  project.phase = 'running'
  project.turno++
  project.mensagens.push({ tipo: 'pedido', texto: 'Oi' })
}

const say = (project: CodeProjectState, type: string, data: object = {}) => {
  const { sessionId: sessionID, turno } = project
  const event = log.add({ type, data: { sessionID, turno, ...data } } as EngineEvent)
  applyEvent(project, event)
  if (type === 'session.idle') Object.assign(project, { phase: 'idle', ended: turno })
  engineEvents.tell(project, event)
}
const speak = (project: CodeProjectState, text: string) =>
  say(project, 'session.next.text.ended', { assistantMessageID: `m-${text}`, textID: 't', text })

/** What a colleague sees after receiving these events. */
const seen = (events: EngineEvent[]) => {
  const watched = newProject('')
  for (const event of events) showEvent(watched, eventFrom(JSON.parse(JSON.stringify(event)))!, true)
  return watched.mensagens.map(one =>
    'content' in one ? one.content : one.tipo === 'ferramenta' ? `${one.acao} ${one.alvo} ${one.estado}` : one.tipo,
  )
}

beforeEach(() => {
  written = ''
  sentEvents = []
  storedEvents = new Map()
  state.codeProjetos.clear()
  state.codeUsandoLocal = false
  const room = newRoom()
  state.coopSession = { room, thread: null } as unknown as typeof state.coopSession
  showAgents(room)
})

test('colleagues get the events of running turns in the engine’s format, which every version of the program reads', () => {
  const [shop, school] = [open('/casa/loja', 's1'), open('/casa/escola', 's2')]
  begin(shop)
  begin(school)
  const permission = { id: 'p', title: 'Rodar o comando: ls', action: 'run_command', resources: ['ls'] }
  const events: [string, object][] = [
    ['session.next.reasoning.started', {}],
    ['session.next.reasoning.ended', { assistantMessageID: 'm1', reasoningID: 'r0', text: 'Hm.' }],
    ['session.next.text.ended', { assistantMessageID: 'm1', textID: 't0', text: 'Vou ver.' }],
    ['session.next.tool.called', { callID: 'c', tool: 'run_command', input: { command: 'ls' } }],
    ['session.next.permission.asked', permission],
    ['session.next.tool.success', { callID: 'c' }],
    ['session.next.tool.called', { callID: 'd', tool: 'read_file', input: { path: 'a.ts' } }],
    ['session.next.tool.failed', { callID: 'd', error: { message: 'x' } }],
    ['question.v2.asked', { id: 'q', questions: [{ question: 'Qual?', options: [{ label: 'A' }] }] }],
    ['session.error', { error: { message: 'x' } }],
    ['session.next.step.failed', { error: { message: 'x' } }],
  ]
  for (const [type, data] of events) {
    say(shop, type, data)
    const { error, ...shared } = data as { error?: unknown }
    expect(sentEvents.at(-1)).toMatchObject({ type, data: { sessionID: 's1', ...shared } })
  }
  expect(sentEvents).toHaveLength(events.length)
  speak(school, 'Pronto.')
  say(shop, 'session.idle')
  expect(sentEvents.at(-1)).toMatchObject({ type: 'session.idle', data: { sessionID: 's1' } })
  // The turn of the other project is still running.
  expect([...storedEvents.values()]).toMatchObject([{ type: 'session.next.text.ended', data: { sessionID: 's2' } }])
  say(school, 'session.idle')
  expect(storedEvents.size).toBe(0)
})

test('events from the time of the host’s reload are sent afterwards, once and in order', async () => {
  const project = open('/casa/loja', 'away')
  begin(project)
  speak(project, 'antes')
  say(project, 'session.idle')
  begin(project)
  speak(project, 'a')
  say(project, 'session.next.tool.called', { callID: 'c', tool: 'read_file', input: { path: 'a.ts' } })
  const first = sentEvents.slice(2)
  leave()
  sentEvents = []
  state.coopSession = null
  say(project, 'session.next.tool.success', { callID: 'c' })
  speak(project, 'b')
  say(project, 'session.idle')
  const room = newRoom()
  state.coopSession = { room, thread: null } as unknown as typeof state.coopSession
  // The next page is also left, before it has sent anything.
  showAgents(room)
  leave()
  showAgents(room)
  await quiet()
  const expected = ['a', 'Lendo a.ts feito', 'b']
  expect(seen(sentEvents)).toEqual(expected)
  expect(seen([...first, ...sentEvents])).toEqual(expected)
  expect(sentEvents.at(-1)!.type).toBe('session.idle')
  expect(storedEvents.size).toBe(0)
})

test('colleagues get nothing from the private channel, nor from idle projects', async () => {
  const project = open('/casa/loja', 'seen')
  open('/casa/diario', 'quiet')
  const turn = async (text: string) => {
    begin(project)
    speak(project, text)
    say(project, 'session.idle')
    await quiet()
  }
  await turn('um')
  state.codeUsandoLocal = true
  await turn('segredo')
  state.codeUsandoLocal = false
  await turn('dois')
  for (const text of ['um', 'dois', 'loja']) expect(written).toContain(`"${text}"`)
  for (const text of ['segredo', 'casa', 'diario', 'Oi']) expect(written).not.toContain(text)
})

test('a host who gets a thread’s room back shows no agents until they choose to, and on leaving removes all events', async () => {
  let tellHost = (_: string) => {}
  const write = vi.fn(async () => {})
  const room = newRoom()
  const follow = (_: string, callback: typeof tellHost) => {
    tellHost = callback
  }
  Object.assign(room.live, { onChildAdded: () => () => {} })
  const session = { room: Object.assign(room, { write, follow }), selfId: 'u_a', thread: {}, meta: {} }
  state.coopSession = session as unknown as typeof state.coopSession
  const project = open('/casa/loja', 'led')
  begin(project)
  const startShowing = () => showInThread(state.coopSession!, true)
  startShowing()
  speak(project, 'um')
  tellHost('u_b')
  // Another host showed their own agents meanwhile.
  tellHost('u_a')
  speak(project, 'dois')
  await quiet()
  expect(seen(sentEvents)).toEqual(['um'])
  written = ''
  startShowing()
  await quiet()
  expect(seen(sentEvents).at(-1)).toBe('dois')
  expect(written).toContain('"name":"loja"')
  for (const end of room.onEnd) end()
  expect(write).toHaveBeenLastCalledWith({ 'code/session': null, 'code/events': null, 'meta/code': null })
})
