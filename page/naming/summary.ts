import { hashOf } from '../../common/hash'
import { SUMMARY_CHARS, SUMMARY_STEP_CHARS } from '../../common/side-jobs'
import { runSideJob } from '../chat/client'
import { askWithShorterText } from '../chat/history'
import { type ModelRequest, requestFor } from '../chat/request'
import { conversationForModel, messageText, summaryField, transcript } from '../chat/transcript'
import { now } from '../kernel/clock'
import { state } from '../kernel/state'
import { isEqual } from '../threads/changes'
import type { ChatMessage } from '../threads/message'
import { saveThread } from '../threads/store'
import type { Thread, ThreadSummary } from '../threads/thread'
import { maySideJobStart, sideJobSignal } from './side-jobs'

/** After how many new messages the summary is updated. */
const RESUMO_CADENCIA = 8

/** How many characters of a message are summed up. */
const MESSAGE_CHARS = 1500
/** How many characters such a message has at most, with the speaker's name. */
const LINE_CHARS = MESSAGE_CHARS + 20

/** How many earlier states a summary keeps. When messages are hidden, it can go back to one, instead of starting from nothing. */
const MAX_EARLIER = 3

/** The last version of a summary that the person wrote, and which messages it covered; undefined if there is none. */
export const handwritten = ({ manual, written, ...summary }: ThreadSummary) =>
  manual ? { ...summary, manual } : written

const stateOf = ({ written, earlier, ...state }: ThreadSummary) => state

/** Adds earlier states to a summary. Those from before the person's own version must not be among them. */
const withEarlier = (summary: ThreadSummary, earlier: ThreadSummary['earlier'] = []): ThreadSummary =>
  earlier.length ? { ...summary, earlier: earlier.slice(0, MAX_EARLIER) } : summary

/** A hash of which messages these are, and of which answer each has now. */
const versionsOf = (messages: ChatMessage[]) => hashOf(messages.map(({ mid, ts }) => [mid, ts]))

/**
 * Call it after messages were hidden or shown again, or another answer has taken the place of one. If the summary doesn't fit them
 * any more, it goes back to its last state that does, or is removed to be made anew. The person's own version stays as its
 * beginning.
 */
export const revertStaleSummary = (thread: Thread) => {
  const field = summaryField(thread)
  const summary = thread[field]
  const messages = conversationForModel(thread)
  const endsRight = ({ ate = 0, ultima, fala }: ThreadSummary) => {
    const last = messages[ate - 1]
    return !ate || (!!last && (!ultima || last.mid === ultima) && (!fala || hashOf(messageText(last)) === fala))
  }
  // What a person wrote isn't what an answer said.
  const fits = (one: ThreadSummary) =>
    endsRight(one) && (!one.falas || !!one.manual || versionsOf(messages.slice(0, one.ate)) === one.falas)
  if (!summary || fits(summary)) return
  const ownVersion = handwritten(summary)
  const beginning =
    ownVersion && (fits(ownVersion) ? ownVersion : { texto: ownVersion.texto, ate: 0, em: ownVersion.em, manual: true })
  // Because of one new answer, the model mustn't forget a long conversation, which only many requests could sum up again.
  const isLong = ({ ate }: ThreadSummary) =>
    transcript(messages.slice(beginning?.ate ?? 0, ate), MESSAGE_CHARS).length > SUMMARY_STEP_CHARS
  const { earlier = [] } = summary
  const last = earlier.find(fits) ?? [summary, ...earlier].find(one => endsRight(one) && isLong(one))
  if (last === summary) return
  thread[field] = last
    ? withEarlier({ ...last, ...(ownVersion && { written: ownVersion }) }, earlier.slice(earlier.indexOf(last) + 1))
    : beginning
}

/** How many messages the summary doesn't cover yet. */
const unsummarizedCount = (thread: Thread) =>
  conversationForModel(thread).length - (thread[summaryField(thread)]?.ate ?? 0)

/** Adds the next messages, of at most `maxChars` characters, to the summary. Returns whether that was possible. */
const extendSummary = async (thread: Thread, request: ModelRequest, maxChars: number) => {
  revertStaleSummary(thread)
  const field = summaryField(thread)
  const before = thread[field]
  const messages = conversationForModel(thread)
  const { ate: from = 0 } = before ?? {}
  let to = from
  let added = ''
  for (; to < messages.length; to++) {
    const line = `${transcript([messages[to]], MESSAGE_CHARS)}\n`
    if (added.length + line.length > maxChars) break
    added += line
  }
  if (to === from) return false
  const last = messages[to - 1]
  const falas = versionsOf(messages.slice(0, to))
  const covered = { ate: to, ultima: last.mid, fala: hashOf(messageText(last)), falas }
  const job = { job: 'summary', before: before?.texto.slice(0, SUMMARY_CHARS) ?? '', added } as const
  const texto = await runSideJob(job, request, sideJobSignal(request))
  // The person may have edited the summary meanwhile, or hidden messages that it covers.
  if (texto.length < 40 || !state.threads.includes(thread) || !isEqual(thread[field], before)) return false
  const written = before && handwritten(before)
  const next = { texto, ...covered, em: now(), ...(written && { written }) }
  thread[field] = withEarlier(next, before && !before.manual ? [stateOf(before), ...(before.earlier ?? [])] : [])
  void saveThread(thread)
  return true
}

/** The running update. A window has one at a time. */
let _resumoFlight: Promise<void> | null = null

const updateSummary = async (thread: Thread) => {
  try {
    // All parts use the channel and model that are selected at the beginning.
    const request = requestFor(thread)
    revertStaleSummary(thread)
    const messages = conversationForModel(thread)
    const coveredCount = () => thread[summaryField(thread)]?.ate ?? 0
    const added = `${transcript(messages.slice(coveredCount()), MESSAGE_CHARS)}\n`
    // Many local model servers silently cut off what is too long for them, which may be the question itself.
    const maxChars = request.channel === 'local' ? RESUMO_CADENCIA * LINE_CHARS : SUMMARY_STEP_CHARS
    await askWithShorterText(Math.min(maxChars, added.length), LINE_CHARS, async limit => {
      while ((await extendSummary(thread, request, limit)) && coveredCount() < messages.length);
    })
  } catch {
    // The summary stays as it is, and is tried again after the thread's next answer.
  }
  _resumoFlight = null
}

/**
 * Brings a thread's summary up to its last messages, unless that would delay an answer, or another thread's summary is being
 * updated. The thread's next answer then tries again.
 */
export const atualizarResumoThread = async (thread: Thread): Promise<void> => {
  if (maySideJobStart(thread)) await (_resumoFlight ??= updateSummary(thread))
}

export const maybeAtualizarResumoThread = (thread: Thread) => {
  revertStaleSummary(thread)
  if (unsummarizedCount(thread) >= RESUMO_CADENCIA) void atualizarResumoThread(thread)
}
