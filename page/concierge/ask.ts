import { askConcierge, type ConciergeEntry, type ConciergeLine, limitPictures } from '../../common/concierge'
import { parseJson } from '../../common/json'
import { eventDataOf } from '../../common/lines'
import { withoutThoughts } from '../../common/thoughts'
import { fetchRoute, refusalText } from '../account/call-service'
import { newIdleTimeout } from '../account/idle-timeout'
import { aiServerError } from '../chat/errors'
import { updateStreamingBubble } from '../chat/growing-text'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { responseLines } from '../knowledge/upload'
import { isAction } from './catalogue'
import { extrairAcoes } from './markers'
import { snapshotContexto } from './snapshot'
import type { ActionCard, Answer, Talk, UserRequest } from './talk'

/** How many pictures are sent with a question, the newest ones: requests have a size limit. */
const MAX_PICTURES = 10

/** Reads a streamed answer. Calls `alive` for each line, and `grew` for each piece of text. */
export const lerStreamConcierge = async (
  body: ReadableStream<Uint8Array>,
  alive: () => void,
  grew: (piece: string) => void,
) => {
  for await (const line of responseLines(body)) {
    alive()
    const event = parseJson<ConciergeLine>(eventDataOf(line))
    if (event?.t === 'erro') throw new Error(refusalText(event) ?? event.msg)
    if (event?.t === 'done') return
    if (event?.t === 'delta' && event.txt) grew(event.txt)
  }
}

const show = (answer: Answer, afterOthers: boolean, raw: string, isWhole = false) => {
  const { texto, acoes, abertas } = extrairAcoes(withoutThoughts(raw), isWhole)
  answer.impossible = [
    ...acoes.filter(({ id }) => !isAction(id)).map(({ id }) => `${id} — esta ação não existe`),
    ...abertas.map(id => `${id} — falta "]]" no fim do marcador`),
  ]
  const requested = acoes.filter(({ id }) => isAction(id)) as Pick<ActionCard, 'id' | 'args'>[]
  // An action that was already shown may turn out to be a part of the model's thoughts.
  const firstChanged = answer.actions.findIndex(
    ({ id, args }, at) => `${[id, args]}` !== `${[requested[at]?.id, requested[at]?.args]}`,
  )
  if (firstChanged >= 0) answer.actions.splice(firstChanged)
  for (const action of requested.slice(answer.actions.length)) {
    answer.actions.push({ ...action, status: 'proposta', afterOthers })
    redraw()
  }
  updateStreamingBubble(answer, texto)
}

/**
 * Asks the model for the next answer. If the person stops it, the text that has arrived stays. If it fails, the answer offers to
 * try again. A request without an answer is removed from the history. If `promised` is set, the answer only appears if it acts or
 * fails.
 */
export const pedirAoBackend = async (talk: Talk, request: UserRequest, stop: AbortSignal): Promise<Answer> => {
  const entry: ConciergeEntry = { role: 'user', content: request.content }
  talk.historico.push(entry)
  const answer: Answer = { role: 'ai', content: '', isStreaming: true, actions: [], impossible: [] }
  const appear = () => void (talk.lines.includes(answer) || talk.lines.push(answer))
  if (!request.promised) appear()
  redraw()
  // Taken now: text by others that arrives later can't have led to this answer.
  const { hasReadOthers } = talk
  const epoch = state.featuresEpoch
  const timeout = newIdleTimeout()
  timeout.restart()
  let raw = ''
  try {
    const body = {
      historico: limitPictures(talk.historico, MAX_PICTURES),
      contexto: snapshotContexto(request.aim.thread, talk),
    }
    const signal = AbortSignal.any([stop, timeout.signal])
    const response = await fetchRoute(askConcierge, body, { signal })
    if (!response.ok) throw await aiServerError(response.status, await response.text(), epoch)
    await lerStreamConcierge(
      response.body!,
      () => timeout.restart(),
      piece => {
        raw += piece
        show(answer, hasReadOthers, raw)
        if (answer.actions.length) appear()
      },
    )
    show(answer, hasReadOthers, raw, true)
    if (!withoutThoughts(raw).trim()) throw new Error('')
  } catch (error) {
    if (stop.aborted) {
      if (!withoutThoughts(raw).trim()) talk.lines = talk.lines.filter(line => line !== answer)
    } else {
      const tooLong = timeout.signal.aborted && t('A resposta demorou demais e foi interrompida. Tente novamente.')
      answer.failure = tooLong || (error as Error).message
      answer.again = request
      answer.actions = answer.impossible = []
      raw = ''
      appear()
    }
  }
  timeout.end()
  answer.isStreaming = false
  if (withoutThoughts(raw).trim()) talk.historico.push({ role: 'assistant', content: withoutThoughts(raw) })
  else talk.historico = talk.historico.filter(one => one !== entry)
  redraw()
  return answer
}
