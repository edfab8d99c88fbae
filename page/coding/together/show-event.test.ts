import { expect, test, vi } from 'vitest'
import { newProject } from '../project'
import { eventFrom } from './event'
import { removeClosed, showEvent } from './show-event'

vi.mock('../../kernel/markup', () => ({ redraw() {} }))

const newColleague = (hasOpenList: boolean) => {
  const project = newProject('')
  const hear = (type: string, data: object) => showEvent(project, eventFrom({ type, data })!, hasOpenList)
  const seen = () =>
    project.mensagens.map(one => {
      if (one.tipo === 'permissao') return one.pedido.title
      if (one.tipo === 'pergunta') return one.pedido.questions[0].question
      if (one.tipo === 'ferramenta') return `${one.acao} ${one.alvo} ${one.estado}`
      return 'content' in one ? one.content : one.tipo
    })
  return { project, hear, seen }
}

test('a host whose version of the program sends only events can be watched', () => {
  const { project, seen } = newColleague(false)
  const [a, b] = [{ sessionID: 'a' }, { sessionID: 'b' }]
  const text = { assistantMessageID: 'hmsg-1', textID: 't0' }
  const title = 'Rodar o comando: ls'
  const steps: [object, string[]][] = [
    [{ type: 'session.next.text.ended', data: { ...a, ...text, text: 'um' } }, ['um']],
    // The ids of texts are only unique within a session.
    [{ type: 'session.next.text.ended', data: { ...b, ...text, text: 'dois' } }, ['um', 'dois']],
    [{ type: 'session.next.permission.asked', data: { ...a, id: 'p', title } }, ['um', 'dois', title]],
    [{ type: 'session.idle', data: b }, ['um', 'dois', title]],
    [{ type: 'session.next.tool.success', data: { ...a, callID: 'unheard' } }, ['um', 'dois']],
    // Events as `opencode` sends them.
    [{ event: 'permission.asked', properties: { ...a, requestID: 'r', title } }, ['um', 'dois', title]],
    [
      { type: 'session.next.shell.started', data: { ...a, shellID: 's', command: 'ls' } },
      ['um', 'dois', 'Rodando ls rodando'],
    ],
    [{ type: 'session.next.shell.ended', data: { ...a, shellID: 's' } }, ['um', 'dois', 'Rodando ls feito']],
    [
      { type: 'question.asked', data: { ...a, id: 'q', questions: [{ question: 'Qual?' }] } },
      ['um', 'dois', 'Rodando ls feito', 'Qual?'],
    ],
    [{ type: 'provider.error', data: { ...a, message: 'x' } }, ['um', 'dois', 'Rodando ls feito', 'erro']],
  ]
  for (const [received, shown] of steps) {
    showEvent(project, eventFrom(received)!, false)
    expect(seen()).toEqual(shown)
  }
})

test('open cards and running tools stay until the host no longer lists them', () => {
  const { project, hear, seen } = newColleague(true)
  for (const id of ['p', 'q']) hear('session.next.permission.asked', { id, title: id })
  hear('session.next.tool.called', { callID: 'c', tool: 'read', input: { path: 'a.ts' } })
  hear('session.next.text.ended', { assistantMessageID: 'm', textID: 't', text: 'um' })
  expect(seen()).toEqual(['p', 'q', 'Lendo a.ts rodando', 'um'])
  removeClosed(project, ['q', 'c'])
  expect(seen()).toEqual(['q', 'Lendo a.ts rodando', 'um'])
  removeClosed(project, [])
  expect(seen()).toEqual(['um'])
})

test('an error that is received twice shows once', () => {
  const { hear, seen } = newColleague(true)
  for (const id of ['1', '1', '2']) hear('session.error', { id, error: { message: 'x' } })
  expect(seen()).toEqual(['erro', 'erro'])
})
