import { expect, test, vi } from 'vitest'
import type { EngineEvent } from '../../common/coding'
import { newEventLog } from '../../desktop/code/event-log'
import { state } from '../kernel/state'
import { applyEvent } from './apply-event'
import { newProject } from './project'

vi.mock('../kernel/markup', () => ({ redraw() {} }))
vi.mock('./handle-event', () => ({ codeAoEvento: applyEvent }))
vi.mock('./turn', () => ({ checkSession() {} }))

const turn = { sessionID: 's', turno: 1 }
const piece = (textID: string, delta: string): EngineEvent => ({
  type: 'session.next.text.delta',
  data: { ...turn, assistantMessageID: 'm', textID, delta },
})
const call = (callID: string): EngineEvent[] => [
  { type: 'session.next.tool.called', data: { ...turn, callID, tool: 'bash', title: '', input: {}, args: {} } },
  { type: 'session.next.tool.success', data: { ...turn, callID } },
]
const events: EngineEvent[] = [
  piece('1', 'Pinto '),
  piece('1', 'a porta '),
  piece('1', 'de azul.'),
  {
    type: 'session.next.text.ended',
    data: { ...turn, assistantMessageID: 'm', textID: '1', text: 'Pinto a porta de azul.' },
  },
  ...call('a'),
  ...call('b'),
  { type: 'session.error', data: { ...turn, error: { message: '402' } } },
  // This part is still being written.
  ...['E ', 'a ', 'janela'].map(text => piece('2', text)),
]

test('a page that missed any stretch of events gets each of them once and in order', async () => {
  let log = newEventLog()
  let deliver = (_: EngineEvent) => {}
  let partial = ''
  const request = async () =>
    log.since({ id: 's', waiting: [], saying: partial ? [piece('2', partial)] : [] }, project.heard)
  const onEvent = (listen: typeof deliver) => void (deliver = listen)
  vi.stubGlobal('window', { velmoraCode: { request, onEvent } })
  vi.stubGlobal('addEventListener', () => {})
  vi.stubGlobal('document', { addEventListener() {} })
  const { codeReconciliar } = await import('./catch-up')

  let project = newProject('/loja')
  const messagesWithout = async (from: number, to: number) => {
    log = newEventLog()
    partial = ''
    project = Object.assign(newProject('/loja'), { sessionId: 's' })
    state.codeProjetos = new Map([['/loja', project]])
    for (const [at, event] of events.entries()) {
      const numbered = log.add(event)
      if ('delta' in event.data && 'textID' in event.data && event.data.textID === '2') partial += event.data.delta
      if (at < from || at >= to) deliver(numbered)
    }
    void codeReconciliar(project)
    // Let the pending requests finish.
    await new Promise(done => setTimeout(done))
    return project.mensagens
  }
  const whole = await messagesWithout(0, 0)
  expect(whole).toMatchObject([
    { content: 'Pinto a porta de azul.' },
    { callId: 'a', estado: 'feito' },
    { callId: 'b', estado: 'feito' },
    { tipo: 'erro' },
    { content: 'E a janela' },
  ])
  for (let from = 0; from < events.length; from++) {
    for (let to = from + 1; to <= events.length; to++) expect(await messagesWithout(from, to)).toEqual(whole)
  }
})
