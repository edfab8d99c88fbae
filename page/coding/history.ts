import { type EngineMessage, type EngineSession, STEP_TEXT, type TrajectoryEntry } from '../../common/coding'
import { state } from '../kernel/state'
import { askEngine } from './engine'
import { saidIn, trouble } from './error'
import { keyOf } from './events'
import type { CodeMessage } from './message'
import { endOf, newToolLine } from './tool-line'

/** The steps of a session, which only our own engine keeps. */
export const stepsOf = async (session: string): Promise<TrajectoryEntry[]> => {
  if (state.codeMotor?.id !== 'harness') return []
  return (await askEngine('GET /api/trajectory', { session }).catch(() => null))?.entradas ?? []
}

const textOf = ({ content }: EngineMessage) => content.map(({ text }) => text).join('')

const said = (content: string): CodeMessage => ({
  tipo: 'fala',
  textID: crypto.randomUUID(),
  content,
  isStreaming: false,
})

/** Gives steps their whole texts, one after the other: they stand in the order of the messages. */
const newReading = (texts: string[]) => {
  let next = 0
  return (text: string) => {
    // It was never longer. Of a longer one, the last sign may have gone as the half of an emoji.
    if (text.length < STEP_TEXT - 1) return text
    const at = texts.findIndex((one, at) => at >= next && one.startsWith(text))
    if (at < 0) return text
    next = at + 1
    return texts[at]
  }
}

/** What the agent is saying just now: it comes by itself. */
const sayingOf = ({ saying }: EngineSession) =>
  saying.flatMap(({ data }) => ('textID' in data && 'delta' in data ? data : []))

/** What the latest turn has come to. Only the trajectory knows the tools, and only the messages have all of a long text. */
const latestOf = (session: EngineSession, messages: EngineMessage[], steps: TrajectoryEntry[]): CodeMessage[] => {
  const texts = messages.slice(messages.findLastIndex(({ type }) => type === 'user') + 1).map(textOf)
  const whole = newReading(texts)
  const shownOf = (step: TrajectoryEntry): CodeMessage[] => {
    if (step.tipo === 'assistant') return [said(whole(step.texto))]
    if (step.tipo !== 'tool') return []
    const input = (step.args ?? {}) as Record<string, unknown>
    const call = { callID: crypto.randomUUID(), tool: step.nome, title: '', input, args: input }
    const { code, status, resumo: message, words } = step
    const end = endOf({ code, error: status === 'ok' ? undefined : { message, words } })
    return [{ ...newToolLine(call, session.dir), ...end }]
  }
  const isOver = (text: string) => text.trim() && !sayingOf(session).some(({ delta }) => delta.startsWith(text))
  const done = steps.length
    ? steps.filter(({ turno }) => turno === steps.at(-1)!.turno).flatMap(shownOf)
    : texts.filter(isOver).map(said)
  const { error } = messages.at(-1) ?? {}
  return error ? [...done, trouble(error)] : done
}

/** What an engine has of a conversation. The rest of it, only the page has heard. */
const isEngines = ({ tipo }: CodeMessage) => tipo === 'fala' || tipo === 'ferramenta' || tipo === 'erro'

const isSame = (one: CodeMessage, done: CodeMessage) => {
  // One that has ended without the page's hearing so may lack any part of its text.
  if (one.tipo === 'fala' && done.tipo === 'fala') return one.isStreaming || one.content.trim() === done.content.trim()
  if (one.tipo === 'ferramenta' && done.tipo === 'ferramenta') return one.acao === done.acao && one.alvo === done.alvo
  return one.tipo === 'erro' && done.tipo === 'erro' && saidIn(one) === saidIn(done)
}

/** Adds to a conversation what the page missed of its latest turn. All that it has heard stays. */
export const addMissed = (
  mensagens: CodeMessage[],
  session: EngineSession,
  messages: EngineMessage[],
  steps: TrajectoryEntry[],
) => {
  const saying = new Set(sayingOf(session).map(keyOf))
  let at = mensagens.findLastIndex(({ tipo }) => tipo === 'pedido') + 1
  for (const done of latestOf(session, messages, steps)) {
    const found = mensagens.findIndex(
      (one, place) => place >= at && isSame(one, done) && !('textID' in one && saying.has(one.textID)),
    )
    if (found < 0) {
      while (mensagens[at] && !isEngines(mensagens[at])) at++
      mensagens.splice(at, 0, done)
    } else {
      at = found
      const one = mensagens[at]
      if (one.tipo === 'ferramenta') Object.assign(one, done, { callId: one.callId })
      if (one.tipo === 'fala') Object.assign(one, done, { textID: one.textID })
    }
    at++
  }
}
