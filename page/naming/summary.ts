import { STRETCH, SUMMARY } from '../../common/asides'
import { askAside } from '../chat/client'
import { askOfLess } from '../chat/history'
import { fixRequest, type ModelRequest } from '../chat/request'
import { heardIn, memoryIn, transcript } from '../chat/transcript'
import { now } from '../kernel/clock'
import { state } from '../kernel/state'
import { same } from '../threads/changes'
import { saveThread } from '../threads/store'
import type { Thread, ThreadSummary } from '../threads/thread'
import { endOf, hasTime } from './aside'

/** After how many new messages the summary is updated. */
const RESUMO_CADENCIA = 8

/** How many characters of a message are summed up. */
const WORDS = 1500
/** How many characters such a message has at most, with the speaker's name. */
const LINE = WORDS + 20

/** How many earlier states a summary keeps. When messages are hidden, it can go back to one, instead of starting from nothing. */
const EARLIER = 3

/** The person's last own version of a summary, with the state of that time; undefined if there is none. */
const handwritten = ({ manual, written, ...summary }: ThreadSummary) => (manual ? { ...summary, manual } : written)

const stateOf = ({ written, earlier, ...state }: ThreadSummary) => state

/** Adds earlier states to a summary. Those from before the person's own version must not be among them. */
const withEarlier = (summary: ThreadSummary, earlier: ThreadSummary['earlier'] = []): ThreadSummary =>
  earlier.length ? { ...summary, earlier: earlier.slice(0, EARLIER) } : summary

/**
 * Call it after messages were hidden or shown again. If the summary doesn't fit them any more, it goes back to its last state
 * that does, or is removed to be made anew. The person's own version stays as its beginning.
 */
export const forgetWithdrawn = (thread: Thread) => {
  const memory = memoryIn(thread)
  const said = heardIn(thread)
  const fits = ({ ate = 0, ultima }: ThreadSummary) => {
    const last = said[ate - 1]
    return !ate || (!!last && (!ultima || last.mid === ultima))
  }
  if (!thread[memory] || fits(thread[memory])) return
  const mine = handwritten(thread[memory])
  const { earlier = [] } = thread[memory]
  const fitting = earlier.findIndex(fits)
  if (fitting >= 0) {
    const last = { ...earlier[fitting], ...(mine && { written: mine }) }
    thread[memory] = withEarlier(last, earlier.slice(fitting + 1))
    return
  }
  thread[memory] = mine && (fits(mine) ? mine : { texto: mine.texto, ate: 0, em: mine.em, manual: true })
}

/** How many messages the summary doesn't cover yet. */
const missing = (thread: Thread) => heardIn(thread).length - (thread[memoryIn(thread)]?.ate ?? 0)

/** Adds the next messages, of at most `longest` characters, to the summary. Returns whether that was possible. */
const goOn = async (thread: Thread, request: ModelRequest, longest: number) => {
  forgetWithdrawn(thread)
  const memory = memoryIn(thread)
  const before = thread[memory]
  const said = heardIn(thread)
  const { ate: from = 0 } = before ?? {}
  let to = from
  let added = ''
  for (; to < said.length; to++) {
    const line = `${transcript([said[to]], WORDS)}\n`
    if (added.length + line.length > longest) break
    added += line
  }
  if (to === from) return false
  const told = { job: 'summary', before: before?.texto.slice(0, SUMMARY) ?? '', added } as const
  const texto = await askAside(told, request, endOf(request))
  // The person may have edited the summary meanwhile, or hidden messages that it covers.
  if (texto.length < 40 || !state.threads.includes(thread) || !same(thread[memory], before)) return false
  const written = before && handwritten(before)
  const next = { texto, ate: to, ultima: said[to - 1].mid, em: now(), ...(written && { written }) }
  thread[memory] = withEarlier(next, before && !before.manual ? [stateOf(before), ...(before.earlier ?? [])] : [])
  void saveThread(thread)
  return true
}

/** The running update. A window has one at a time. */
let _resumoFlight: Promise<void> | null = null

const catchUp = async (thread: Thread) => {
  try {
    // All parts use the channel and model that are selected at the beginning.
    const request = fixRequest(thread)
    forgetWithdrawn(thread)
    const said = heardIn(thread)
    const known = () => thread[memoryIn(thread)]?.ate ?? 0
    const added = `${transcript(said.slice(known()), WORDS)}\n`
    // Many local model servers silently cut off what is too long for them, which may be the question itself.
    const most = request.channel === 'local' ? RESUMO_CADENCIA * LINE : STRETCH
    await askOfLess(Math.min(most, added.length), LINE, async longest => {
      while ((await goOn(thread, request, longest)) && known() < said.length);
    })
  } catch {
    // The summary stays as it is, and is tried again after the thread's next answer.
  }
  _resumoFlight = null
}

/** Brings a thread's summary up to its last messages. */
export const atualizarResumoThread = async (thread: Thread): Promise<void> => {
  if (hasTime(thread)) await (_resumoFlight ??= catchUp(thread))
}

export const maybeAtualizarResumoThread = (thread: Thread) => {
  forgetWithdrawn(thread)
  if (missing(thread) >= RESUMO_CADENCIA) void atualizarResumoThread(thread)
}
