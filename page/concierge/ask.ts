import { askConcierge, type ConciergeEntry, type ConciergeLine, withPictures } from '../../common/concierge'
import { parsed } from '../../common/json'
import { dataOf } from '../../common/lines'
import { withoutThoughts as spoken } from '../../common/thoughts'
import { fetchRoute, refusalText } from '../account/ask'
import { newSilence } from '../account/silence'
import { aiServerError } from '../chat/errors'
import { updateStreamingBubble } from '../chat/live'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { linesOf } from '../knowledge/upload'
import { isAction } from './catalogue'
import { extrairAcoes } from './markers'
import { snapshotContexto } from './snapshot'
import type { ActionCard, Answer, Request, Talk } from './talk'

/** How many pictures are sent with a question, the newest ones: requests have a size limit. */
const MOST_PICTURES = 10

/** Reads a streamed answer. Calls `alive` for each line, and `grew` for each piece of text. */
export const lerStreamConcierge = async (
  body: ReadableStream<Uint8Array>,
  alive: () => void,
  grew: (piece: string) => void,
) => {
  for await (const line of linesOf(body)) {
    alive()
    const said = parsed<ConciergeLine>(dataOf(line))
    if (said?.t === 'erro') throw new Error(refusalText(said) ?? said.msg)
    if (said?.t === 'done') return
    if (said?.t === 'delta' && said.txt) grew(said.txt)
  }
}

const show = (answer: Answer, afterOthers: boolean, raw: string, isWhole = false) => {
  const { texto, acoes, abertas } = extrairAcoes(spoken(raw), isWhole)
  answer.impossible = [
    ...acoes.filter(({ id }) => !isAction(id)).map(({ id }) => `${id} — esta ação não existe`),
    ...abertas.map(id => `${id} — falta "]]" no fim do marcador`),
  ]
  const asked = acoes.filter(({ id }) => isAction(id)) as Pick<ActionCard, 'id' | 'args'>[]
  // An earlier action may turn out to be one that the model had only been thinking of.
  const firstChanged = answer.actions.findIndex(
    ({ id, args }, at) => `${[id, args]}` !== `${[asked[at]?.id, asked[at]?.args]}`,
  )
  if (firstChanged >= 0) answer.actions.splice(firstChanged)
  for (const one of asked.slice(answer.actions.length)) {
    answer.actions.push({ ...one, status: 'proposta', afterOthers })
    redraw()
  }
  updateStreamingBubble(answer, texto)
}

/**
 * Asks the model for the next answer. If the person stops it, the text that has arrived stays. If it fails, the answer offers to
 * try again. A request without an answer is removed from the history. If `promised` is set, the answer only appears if it acts or
 * fails.
 */
export const pedirAoBackend = async (talk: Talk, request: Request, stop: AbortSignal): Promise<Answer> => {
  const asked: ConciergeEntry = { role: 'user', content: request.content }
  talk.historico.push(asked)
  const answer: Answer = { role: 'ai', content: '', isStreaming: true, actions: [], impossible: [] }
  const appear = () => void (talk.lines.includes(answer) || talk.lines.push(answer))
  if (!request.promised) appear()
  redraw()
  // Taken now: text by others that arrives later can't have led to this answer.
  const { hasReadOthers } = talk
  const epoch = state.featuresEpoch
  const silence = newSilence()
  silence.heard()
  let raw = ''
  try {
    const body = {
      historico: withPictures(talk.historico, MOST_PICTURES),
      contexto: snapshotContexto(request.aim.thread, talk),
    }
    const signal = AbortSignal.any([stop, silence.signal])
    const response = await fetchRoute(askConcierge, body, { signal })
    if (!response.ok) throw await aiServerError(response.status, await response.text(), epoch)
    await lerStreamConcierge(
      response.body!,
      () => silence.heard(),
      piece => {
        raw += piece
        show(answer, hasReadOthers, raw)
        if (answer.actions.length) appear()
      },
    )
    show(answer, hasReadOthers, raw, true)
    if (!spoken(raw).trim()) throw new Error('')
  } catch (error) {
    if (stop.aborted) {
      if (!spoken(raw).trim()) talk.lines = talk.lines.filter(line => line !== answer)
    } else {
      const tooLate = silence.signal.aborted && t('A resposta demorou demais e foi interrompida. Tente novamente.')
      answer.failure = tooLate || (error as Error).message
      answer.again = request
      answer.actions = answer.impossible = []
      raw = ''
      appear()
    }
  }
  silence.end()
  answer.isStreaming = false
  if (spoken(raw).trim()) talk.historico.push({ role: 'assistant', content: spoken(raw) })
  else talk.historico = talk.historico.filter(one => one !== asked)
  redraw()
  return answer
}
