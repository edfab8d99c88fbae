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

/** How many new messages make an update. */
const RESUMO_CADENCIA = 8

/** Characters of a message that are summed up. */
const WORDS = 1500
/** The same with who speaks. */
const LINE = WORDS + 20

/** How many earlier states a summary keeps: so many updates can be taken back without summing up the whole conversation. */
const EARLIER = 3

/** What a person wrote last of a summary, as it was then. */
const handwritten = ({ manual, written, ...summary }: ThreadSummary) => (manual ? { ...summary, manual } : written)

const stateOf = ({ written, earlier, ...state }: ThreadSummary) => state

/** Adds the states that a summary leaves behind. Those from before a person's own words count no more. */
const withEarlier = (summary: ThreadSummary, earlier: ThreadSummary['earlier'] = []): ThreadSummary =>
  earlier.length ? { ...summary, earlier: earlier.slice(0, EARLIER) } : summary

/**
 * Takes a summary that knows messages which were withdrawn, or misses some that came back, to its last state that doesn't.
 * Without one it is built anew. What a person wrote stays as its beginning.
 */
export const forgetWithdrawn = (thread: Thread) => {
  const memory = memoryIn(thread)
  const said = heardIn(thread)
  const stands = ({ ate = 0, ultima }: ThreadSummary) => {
    const last = said[ate - 1]
    return !ate || (!!last && (!ultima || last.mid === ultima))
  }
  if (!thread[memory] || stands(thread[memory])) return
  const mine = handwritten(thread[memory])
  const { earlier = [] } = thread[memory]
  const standing = earlier.findIndex(stands)
  if (standing >= 0) {
    const last = { ...earlier[standing], ...(mine && { written: mine }) }
    thread[memory] = withEarlier(last, earlier.slice(standing + 1))
    return
  }
  thread[memory] = mine && (stands(mine) ? mine : { texto: mine.texto, ate: 0, em: mine.em, manual: true })
}

/** How many messages the summary doesn't know yet. */
const missing = (thread: Thread) => heardIn(thread).length - (thread[memoryIn(thread)]?.ate ?? 0)

/** Takes the next stretch, of so many characters at most, into the summary, and answers whether that was possible. */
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
  // Meanwhile the person may have written it, or withdrawn what it is about.
  if (texto.length < 40 || !state.threads.includes(thread) || !same(thread[memory], before)) return false
  const written = before && handwritten(before)
  const next = { texto, ate: to, ultima: said[to - 1].mid, em: now(), ...(written && { written }) }
  thread[memory] = withEarlier(next, before && !before.manual ? [stateOf(before), ...(before.earlier ?? [])] : [])
  void saveThread(thread)
  return true
}

/** The one update of this window. */
let _resumoFlight: Promise<void> | null = null

const catchUp = async (thread: Thread) => {
  try {
    // The channel and the model are those of now, however many stretches there are.
    const request = fixRequest(thread)
    forgetWithdrawn(thread)
    const said = heardIn(thread)
    const known = () => thread[memoryIn(thread)]?.ate ?? 0
    const added = `${transcript(said.slice(known()), WORDS)}\n`
    // Many own servers leave out what is too long for them without a word, be it the question.
    const most = request.channel === 'local' ? RESUMO_CADENCIA * LINE : STRETCH
    await askOfLess(Math.min(most, added.length), LINE, async longest => {
      while ((await goOn(thread, request, longest)) && known() < said.length);
    })
  } catch {
    // What there is stays, and the thread's next answer tries again.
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
