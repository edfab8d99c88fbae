import { beforeEach, expect, test, vi } from 'vitest'
import { type EngineEvent, FOLDER_GONE } from '../../common/coding'
import { setLanguage } from '../kernel/language'
import { applyEvent } from './apply-event'
import { noticeText } from './error'
import { type CodeProjectState, newProject } from './project'
import { contextBlock } from './prompt-text'
import { dropSession, handleTurnEnd, queuePrompt, steer, stopTurn } from './turn'

vi.mock('../kernel/markup', () => ({ redraw() {} }))
vi.mock('./stored-projects', () => ({ saveProjects: async () => {} }))
vi.mock('../kernel/announce', () => ({ announce() {} }))
vi.mock('./knowledge', () => ({
  contextFor: async (text: string) => ({
    nome: 'Marca',
    context: text === 'De que cor?' ? contextBlock('Marca', 'Azul.') : '',
  }),
}))

/** A fake engine, which accepts every prompt unless `refusal` is set. `asked` records the prompts and stops that it received. */
const asked: string[] = []
let sessions = [{ id: 's', running: false, turno: 0 }]
let turno = 0
let refusal: Error | null = null
beforeEach(() => {
  asked.length = 0
  turno = 0
  refusal = null
  sessions = [{ id: 's', running: false, turno: 0 }]
  const request = async (_method: string, route: string, body?: { prompt?: { text: string } }) => {
    if (route.endsWith('/interrupt')) return void asked.push('stop')
    if (refusal) throw refusal
    asked.push(body!.prompt!.text)
    return { ok: true, turno: ++turno }
  }
  vi.stubGlobal('window', { velmoraCode: { request, status: async () => ({ sessions }) } })
})

const open = () => Object.assign(newProject('/a'), { sessionId: 's' })
/** The text of the conversation's last entry, if it is a notice. */
const lastNoticeText = ({ mensagens }: CodeProjectState) => {
  const last = mensagens.at(-1)!
  return last.tipo === 'erro' || last.tipo === 'aviso' ? noticeText(last) : ''
}
/** Resolves once the pending requests are answered. */
const quiet = () => new Promise(done => setTimeout(done))

test('prompts sent during a turn are queued and go out one by one, even if the end of a turn is reported twice', async () => {
  const project = open()
  void queuePrompt(project, 'um')
  await quiet()
  for (const text of ['dois', 'três', 'quatro']) void queuePrompt(project, text)
  await quiet()
  expect(asked).toEqual(['um'])
  // A file that can't be saved is no failure of the turn.
  project.mensagens.push({ tipo: 'erro', texto: 'Erro ao salvar', isAside: true })
  handleTurnEnd(project, 1)
  handleTurnEnd(project, 1)
  await quiet()
  handleTurnEnd(project, 1)
  await quiet()
  expect(asked).toEqual(['um', 'dois'])
  handleTurnEnd(project, 2)
  await quiet()
  handleTurnEnd(project, 3)
  await quiet()
  handleTurnEnd(project, 4)
  expect(asked).toEqual(['um', 'dois', 'três', 'quatro'])
  expect(project).toMatchObject({ phase: 'idle', fila: [] })
})

test('a prompt that interrupts the agent is sent once the agent has stopped, before the queue', async () => {
  const project = open()
  void queuePrompt(project, 'um')
  await quiet()
  void queuePrompt(project, 'depois')
  void steer(project, 'já', false)
  void steer(project, 'e também', true)
  await quiet()
  expect(asked).toEqual(['um', 'stop'])
  for (const turno of [1, 2, 3]) {
    handleTurnEnd(project, turno)
    await quiet()
  }
  expect(asked.slice(2)).toEqual(['já', expect.stringMatching(/^Nova instrução: e também\n\n/), 'depois'])
  expect(project.mensagens).toContainEqual({ tipo: 'pedido', texto: 'e também' })
})

test('text from a knowledge base is put before the prompt, and marked as such', async () => {
  const project = open()
  void steer(project, 'De que cor?', true)
  await quiet()
  expect(asked[0]).toMatch(
    /^\[Contexto da base de conhecimento "Marca" — .+\]\nAzul\.\n\n\[Pedido\]\nNova instrução: De que cor\?\n\nConsidere isso em relação .+\.$/,
  )
  expect(lastNoticeText(project)).toBe('Base "Marca" consultada — contexto injetado no prompt.')
})

test('a prompt that is stopped before the engine has it becomes a draft, beside the text in the prompt box', async () => {
  const project = open()
  void queuePrompt(project, 'um')
  project.texto = 'dois'
  stopTurn(project)
  await quiet()
  expect(asked).toEqual([])
  expect(project).toMatchObject({ phase: 'idle', mensagens: [], texto: 'dois', rascunhos: ['um'] })
})

test('an agent that gets its prompt only after its project was closed is stopped, and the prompt stays in the queue', async () => {
  const project = open()
  const { request } = window.velmoraCode!
  vi.stubGlobal('window', {
    velmoraCode: {
      request(...call: Parameters<typeof request>) {
        dropSession(project)
        return request(...call)
      },
    },
  })
  void queuePrompt(project, 'um')
  await quiet()
  expect(asked).toEqual(['um', 'stop'])
  expect(project).toMatchObject({ phase: 'idle', mensagens: [], fila: [{ shown: 'um' }] })
})

test('a prompt for a folder that was renamed stays in the queue, and the status says that the folder is gone', async () => {
  const project = open()
  refusal = Object.assign(new Error(), { words: { text: FOLDER_GONE, values: { pasta: '/a' } } })
  await queuePrompt(project, 'um')
  expect(project).toMatchObject({ phase: 'idle', sessionId: null, mensagens: [], fila: [{ shown: 'um' }] })
  expect(project.status.isFolderGone).toBe(true)
})

test('after a failed turn, the queue waits for the person', async () => {
  const project = open()
  const fail = (turno: number) =>
    applyEvent(project, { type: 'session.error', data: { sessionID: 's', turno, error: { message: '429' } } })
  void queuePrompt(project, 'um')
  await quiet()
  for (const text of ['dois', 'três']) void queuePrompt(project, text)
  fail(1)
  handleTurnEnd(project, 1)
  await quiet()
  expect(asked).toEqual(['um'])
  // A new prompt starts the queue again, in its order. A turn that the person stops doesn't block it, even if it failed.
  void queuePrompt(project, 'quatro')
  await quiet()
  stopTurn(project)
  fail(2)
  handleTurnEnd(project, 2)
  await quiet()
  expect(asked).toEqual(['um', 'dois', 'stop', 'três'])
  expect(project.fila).toMatchObject([{ shown: 'quatro' }])
})

test('a prompt that the engine refuses shows the reason, and returns to the front of the queue', async () => {
  const project = Object.assign(open(), { texto: 'Rascunho' })
  refusal = new Error('O agente ainda está trabalhando.')
  await queuePrompt(project, 'um')
  expect(project).toMatchObject({ phase: 'idle', texto: 'Rascunho', fila: [{ shown: 'um' }] })
  expect(lastNoticeText(project)).toContain('ainda está')
  await quiet()
  expect(project.sessionId).toBe('s')

  sessions = []
  await queuePrompt(project, 'dois')
  await quiet()
  expect(project).toMatchObject({ sessionId: null, fila: [{ shown: 'um' }, { shown: 'dois' }] })

  // Texts that were shown before follow a change of language.
  vi.stubGlobal('document', { documentElement: {} })
  await setLanguage('en')
  expect([lastNoticeText(project), project.status.text()]).toEqual([
    'Failed: The agent is still working.',
    'Session not found.',
  ])
  await setLanguage('pt')
})

test('the end of a turn closes its open questions and tool calls', async () => {
  const project = open()
  void queuePrompt(project, 'um')
  await quiet()
  const turn = { sessionID: 's', turno: 1 }
  const events = [
    {
      type: 'session.next.tool.called',
      data: { ...turn, callID: 'c', tool: 'bash', title: '', input: { command: 'ls' }, args: {} },
    },
    {
      type: 'session.next.permission.asked',
      data: {
        ...turn,
        id: 'p',
        pattern: '',
        title: '',
        words: { text: '' },
        action: '',
        resources: [],
        source: 'native',
      },
    },
  ] satisfies EngineEvent[]
  for (const event of events) applyEvent(project, event)
  const questions = [{ header: '', question: 'Qual cor?', options: [], multiple: false, custom: true }]
  applyEvent(project, { type: 'question.v2.asked', data: { ...turn, id: 'q', questions } })
  // The person was writing an answer.
  Object.assign(project.mensagens.at(-1)!, { escritas: ['Azul'] })
  handleTurnEnd(project, 1)
  expect(project.texto).toBe('Azul')
  expect(project.mensagens).toMatchObject([
    { tipo: 'pedido' },
    { acao: 'Rodando', estado: 'falhou' },
    { expirou: true },
    { expirou: true },
  ])
})
