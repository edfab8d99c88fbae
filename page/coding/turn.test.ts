import { beforeEach, expect, test, vi } from 'vitest'
import { type EngineEvent, NO_FOLDER } from '../../common/coding'
import { setLanguage } from '../kernel/language'
import { saidIn } from './error'
import { takeEvent } from './events'
import { type CodeProjectState, newProject } from './project'
import { contextBlock } from './prompt-text'
import { sendCode, steer, stopTurn, turnEnded } from './turn'

vi.mock('../kernel/markup', () => ({ redraw() {} }))
vi.mock('./record', () => ({ keepProjects: async () => {} }))
vi.mock('../kernel/announce', () => ({ announce() {} }))
vi.mock('./knowledge', () => ({
  contextFor: async (text: string) => ({
    nome: 'Marca',
    context: text === 'De que cor?' ? contextBlock('Marca', 'Azul.') : '',
  }),
}))

/** An engine that takes one prompt at a time, and says what was asked of it. */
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
/** The program's latest words in the conversation. */
const lastSaid = ({ mensagens }: CodeProjectState) => {
  const last = mensagens.at(-1)!
  return last.tipo === 'erro' || last.tipo === 'aviso' ? saidIn(last) : ''
}
/** All that was asked has been answered. */
const quiet = () => new Promise(done => setTimeout(done))

test('texts that are written during a turn go out one by one, however often an end is told', async () => {
  const project = open()
  void sendCode(project, 'um')
  await quiet()
  for (const text of ['dois', 'três', 'quatro']) void sendCode(project, text)
  await quiet()
  expect(asked).toEqual(['um'])
  // Meanwhile the person can't save a file of theirs.
  project.mensagens.push({ tipo: 'erro', texto: 'Erro ao salvar', isAside: true })
  turnEnded(project, 1)
  turnEnded(project, 1)
  await quiet()
  turnEnded(project, 1)
  await quiet()
  expect(asked).toEqual(['um', 'dois'])
  turnEnded(project, 2)
  await quiet()
  turnEnded(project, 3)
  await quiet()
  turnEnded(project, 4)
  expect(asked).toEqual(['um', 'dois', 'três', 'quatro'])
  expect(project).toMatchObject({ phase: 'idle', fila: [] })
})

test('what interrupts the agent waits until it is free, and comes before the queue', async () => {
  const project = open()
  void sendCode(project, 'um')
  await quiet()
  void sendCode(project, 'depois')
  void steer(project, 'já', false)
  void steer(project, 'e também', true)
  await quiet()
  expect(asked).toEqual(['um', 'stop'])
  for (const turno of [1, 2, 3]) {
    turnEnded(project, turno)
    await quiet()
  }
  expect(asked.slice(2)).toEqual(['já', expect.stringMatching(/^Nova instrução: e também\n\n/), 'depois'])
  expect(project.mensagens).toContainEqual({ tipo: 'pedido', texto: 'e também' })
})

test('what a knowledge base says stands before the person’s words, which can be told from it', async () => {
  const project = open()
  void steer(project, 'De que cor?', true)
  await quiet()
  expect(asked[0]).toMatch(
    /^\[Contexto da base de conhecimento "Marca" — .+\]\nAzul\.\n\n\[Pedido\]\nNova instrução: De que cor\?\n\nConsidere isso em relação .+\.$/,
  )
  expect(lastSaid(project)).toBe('Base "Marca" consultada — contexto injetado no prompt.')
})

test('a prompt that was stopped before the engine had it stands by itself beside what is being written', async () => {
  const project = open()
  void sendCode(project, 'um')
  project.texto = 'dois'
  stopTurn(project)
  await quiet()
  expect(asked).toEqual([])
  expect(project).toMatchObject({ phase: 'idle', mensagens: [], texto: 'dois', rascunhos: ['um'] })
})

test('a prompt for a folder that has another name by now waits until the person shows where it is', async () => {
  const project = open()
  refusal = Object.assign(new Error(), { words: { text: NO_FOLDER, values: { pasta: '/a' } } })
  await sendCode(project, 'um')
  expect(project).toMatchObject({ phase: 'idle', sessionId: null, mensagens: [], fila: [{ shown: 'um' }] })
  expect(project.status.isGone).toBe(true)
})

test('after a turn that failed, what waits waits for the person', async () => {
  const project = open()
  const fail = (turno: number) =>
    takeEvent(project, { type: 'session.error', data: { sessionID: 's', turno, error: { message: '429' } } })
  void sendCode(project, 'um')
  await quiet()
  for (const text of ['dois', 'três']) void sendCode(project, text)
  fail(1)
  turnEnded(project, 1)
  await quiet()
  expect(asked).toEqual(['um'])
  // It still comes before what they write now, and one that they stop holds nothing up.
  void sendCode(project, 'quatro')
  await quiet()
  stopTurn(project)
  fail(2)
  turnEnded(project, 2)
  await quiet()
  expect(asked).toEqual(['um', 'dois', 'stop', 'três'])
  expect(project.fila).toMatchObject([{ shown: 'quatro' }])
})

test('a refused prompt says why, leaves nothing running, and comes first again', async () => {
  const project = Object.assign(open(), { texto: 'Rascunho' })
  refusal = new Error('O agente ainda está trabalhando.')
  await sendCode(project, 'um')
  expect(project).toMatchObject({ phase: 'idle', texto: 'Rascunho', fila: [{ shown: 'um' }] })
  expect(lastSaid(project)).toContain('ainda está')
  await quiet()
  expect(project.sessionId).toBe('s')

  sessions = []
  await sendCode(project, 'dois')
  await quiet()
  expect(project).toMatchObject({ sessionId: null, fila: [{ shown: 'um' }, { shown: 'dois' }] })

  // Whoever changes the language reads all of it in the new one.
  vi.stubGlobal('document', { documentElement: {} })
  await setLanguage('en')
  expect([lastSaid(project), project.status.text()]).toEqual([
    'Failed: The agent is still working.',
    'Session not found.',
  ])
  await setLanguage('pt')
})

test('questions and tools of a turn end with it', async () => {
  const project = open()
  void sendCode(project, 'um')
  await quiet()
  const of = { sessionID: 's', turno: 1 }
  const events = [
    {
      type: 'session.next.tool.called',
      data: { ...of, callID: 'c', tool: 'bash', title: '', input: { command: 'ls' }, args: {} },
    },
    {
      type: 'session.next.permission.asked',
      data: {
        ...of,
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
  for (const event of events) takeEvent(project, event)
  const questions = [{ header: '', question: 'Qual cor?', options: [], multiple: false, custom: true }]
  takeEvent(project, { type: 'question.v2.asked', data: { ...of, id: 'q', questions } })
  // Somebody was about to answer.
  Object.assign(project.mensagens.at(-1)!, { escritas: ['Azul'] })
  turnEnded(project, 1)
  expect(project.texto).toBe('Azul')
  expect(project.mensagens).toMatchObject([
    { tipo: 'pedido' },
    { acao: 'Rodando', estado: 'falhou' },
    { expirou: true },
    { expirou: true },
  ])
})
