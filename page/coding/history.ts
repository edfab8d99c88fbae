import { type EngineMessage, STEP_TEXT, type TrajectoryEntry } from '../../common/coding'
import { state } from '../kernel/state'
import { askEngine } from './engine'
import { trouble } from './error'
import type { CodeMessage } from './message'
import { wordsIn } from './prompt-text'
import { newToolLine } from './tool-line'

/** The steps of a session, which only our own engine keeps. */
export const stepsOf = async (session: string): Promise<TrajectoryEntry[]> => {
  if (state.codeMotor?.id !== 'harness') return []
  return (await askEngine('GET /api/trajectory', { session }).catch(() => null))?.entradas ?? []
}

export const textOf = ({ content }: EngineMessage) => content.map(({ text }) => text).join('')

const said = (key: string | number, content: string): CodeMessage => ({
  tipo: 'fala',
  textID: `antes:${key}`,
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

/** The conversation as the engine has it. Only the trajectory knows the tools, and only the messages have all of a long text. */
export const historyOf = (messages: EngineMessage[], steps: TrajectoryEntry[], folder: string): CodeMessage[] => {
  const texts = messages.map(textOf)
  if (!steps.length) {
    return messages.flatMap(({ type, error }, at) => {
      const shown: CodeMessage[] = []
      if (texts[at].trim()) {
        shown.push(type === 'user' ? { tipo: 'pedido', texto: wordsIn(texts[at]) } : said(at, texts[at]))
      }
      if (error) shown.push(trouble(error))
      return shown
    })
  }
  const whole = newReading(texts)
  const shownOf = (step: TrajectoryEntry): CodeMessage[] => {
    if (step.tipo === 'input') return [{ tipo: 'pedido', texto: wordsIn(whole(step.texto)) }]
    if (step.tipo === 'assistant') return [said(step.n, whole(step.texto))]
    if (step.tipo !== 'tool') return []
    const input = (step.args ?? {}) as Record<string, unknown>
    const call = { callID: `antes:${step.n}`, tool: step.nome, title: '', input, args: input }
    return [{ ...newToolLine(call, folder), estado: step.status === 'ok' ? 'feito' : 'falhou' }]
  }
  // The last message of each turn says why it failed.
  const ends = messages.filter((_, at) => messages[at + 1]?.type !== 'assistant')
  return steps.flatMap((step, at) => {
    const error = steps[at + 1]?.turno !== step.turno && ends[step.turno - 1]?.error
    return [...shownOf(step), ...(error ? [trouble(error)] : [])]
  })
}
