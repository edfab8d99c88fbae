import type { UploadProgress, UploadResult } from '../../common/knowledge'
import { newLine } from '../../common/line'
import { orStopped } from '../../common/pause'
import { nextChance } from '../account/session'
import { type RequestError, unlessClosing } from '../chat/errors'
import { progressLine } from '../chat/progress'
import { fixRequest } from '../chat/request'
import { followEnd } from '../chat/shown'
import { showStatus } from '../chat/status'
import { changeFile } from '../documents/files'
import { announce } from '../kernel/announce'
import { arrayBufferToBase64 } from '../kernel/files'
import { icon, rowAction, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { allRead } from '../threads/load'
import { sayIn } from '../threads/say'
import { storeThread } from '../threads/store'
import { addLog, type Thread } from '../threads/thread'
import { type Base, knowledgeId, loadBase, noteDocument, ownBase, staysHere } from './bases'
import { analysisMessage, forgetIn, partText } from './card'
import { learnHere } from './device-study'
import { type Progress, phaseOf } from './phases'
import { loadProjects, projectById } from './projects'
import type { Place, Source } from './source'
import { takeBase, tellImport } from './transfer'
import { upload } from './upload'
import {
  alone,
  forgetWaiting,
  isWaiting,
  keepWaiting,
  messageOf,
  noteFailure,
  readWaiting,
  waitingKeys,
} from './waiting'

/** An analysis that runs in this window, whichever thread is open. */
interface Analysis {
  /** Null for a document from the console, which belongs to no thread. */
  thread: Thread | null
  source: Source
  place: Place
  began: number
  /** The room that the thread was in when the analysis began. It gets the result. */
  room?: string | null
  stop: AbortController
  /** The key under which this device stores the analysis until it is done. */
  kept: Promise<string | null>
  /** The progress so far. Each report updates the fields that it has. Absent while the analysis waits for others. */
  progress?: Progress
  /** How it ended, as people read it. A failure shows until the person closes it. */
  result?: string
  failure?: string
  ended?: Promise<Found | null>
  /** Removes the progress line from the conversation. */
  hide?: () => void
}

declare module '../kernel/state' {
  interface State {
    analyses: Analysis[]
  }
}
accountState(() => ({ analyses: [] }))

export const analysesOf = (thread: Thread | null) => state.analyses.filter(analysis => analysis.thread === thread)

const leave = (analysis: Analysis) => {
  analysis.stop.abort()
  analysis.hide?.()
  state.analyses = state.analyses.filter(one => one !== analysis)
  redraw()
}

const forget = async ({ kept }: Analysis) => {
  const key = await kept
  if (key) await forgetWaiting(key)
}

/** Marks the thread's file as analysed or not, if the document is one. */
const markFile = ({ thread, source }: Pick<Analysis, 'thread' | 'source'>, analysisStatus: 'analyzed' | 'stored') =>
  thread && source.fid && changeFile(thread, source.fid, { analysisStatus })

/** Ends an analysis for good, after the person has stopped it or read why it failed. */
const giveUp = (analysis: Analysis) => {
  leave(analysis)
  markFile(analysis, 'stored')
  review(analysis)
  return forget(analysis)
}

const again = async (analysis: Analysis) => {
  leave(analysis)
  const anew = begin(analysis)
  const key = await analysis.kept
  if (key) void noteFailure(key)
  void run(anew)
}

/** An analysis that is already saving its result can't be stopped. */
const mayStop = ({ progress }: Analysis) => progress?.fase !== 'salvando'

export const analysisLine = (analysis: Analysis) => {
  const { thread, source, result, failure, progress, began } = analysis
  const { name } = source
  const end = (label: string) => rowAction('x', label, name, () => giveUp(analysis))
  if (failure) {
    return html`<div class="row kb-end says-bad" role="alert">
      ${icon('circle-alert')}<span class="grow"><strong>${name}</strong> — ${source.url ? t('Falha ao analisar a URL: ') : t('Erro: ')}${failure}</span>
      ${wordButton(t('Tentar novamente'), () => again(analysis), 'small')}${end(t('Fechar'))}
    </div>`
  }
  if (result) return html`<div class="row kb-end">${icon('circle-check')}<span class="grow">${result}</span></div>`
  const phase = phaseOf(progress)
  // With several analyses, each line names its document.
  const text = !thread || analysesOf(thread).length > 1 ? `${name} — ${phase.text}` : phase.text
  return html`${progressLine({ began, ...phase, text }, mayStop(analysis) ? end(t('Parar')) : nothing)}
    ${thread && linesOf(thread).at(-1) === analysis ? restLine(thread) : nothing}`
}

/** Says how many documents are left, if some of them don't show. */
const restLine = (thread: Thread) => {
  const n = analysesOf(thread).filter(isUnderWay).length
  if (n <= LANES) return nothing
  return html`<div class="row kb-end">
    ${icon('file-text')}<span class="grow">${t('Faltam {n} documentos', { n })}</span>
    ${wordButton(t('Parar todos'), () => stopAnalyses(thread), 'small')}
  </div>`
}

/** Analyses that run at a time in a window. */
const LANES = 3
const lanes = Array.from({ length: LANES }, newLine)
let next = 0

/** Runs `work` after the earlier analyses of its lane. Those on this device share one lane: each changes the thread's graph. */
const inTurn = <T>(isHere: boolean, work: () => Promise<T>) => lanes[isHere ? 0 : next++ % LANES](work)

const hear = (analysis: Analysis) => (progress: UploadProgress) => {
  const etaSeg = progress.etaSeg || analysis.progress?.etaSeg
  analysis.progress = { ...analysis.progress, ...progress, etaSeg }
  redraw()
}

/**
 * Has the service analyse the document, and adds the result to the thread. After a lost connection it starts over, which costs
 * model requests: it gives up if an attempt broke off without getting further than the one `before`.
 */
const learnThere = async (analysis: Analysis, before = -1): Promise<UploadResult> => {
  const { thread, stop, place, room } = analysis
  const { name, file, url, docMd, maxChunks, isAgreed, conversation, replaces } = analysis.source
  const content = file && arrayBufferToBase64(await file.arrayBuffer())
  const where = { ...place, ...(place.scope === 'thread' && { threadId: knowledgeId(thread!) }) }
  const mimeType = file?.type || 'application/octet-stream'
  const body = { url, docMd, maxChunks, replaces, ...where, filename: name, mimeType, content }
  // Requests from a Vault thread are refused, but the person has agreed to this one.
  const request = fixRequest(isAgreed ? null : thread)
  let done = before
  const found = await upload(body, request, { signal: stop.signal, tell: hear(analysis) }).catch(
    async (error: RequestError) => {
      const { progress } = analysis
      const isCutOff = !!progress && progress.fase !== 'offline'
      if (isCutOff) done = progress.feito ?? 0
      if (!error.isOffline || (isCutOff && done <= before)) throw error
      analysis.progress = { fase: 'offline' }
      redraw()
      await orStopped(nextChance(), stop.signal)
    },
  )
  if (!found) return learnThere(analysis, done)
  const base = baseOf(analysis)
  if (base) noteDocument(base, found.key)
  if (!thread || !state.threads.includes(thread)) return found
  const project = place.scope === 'project' && {
    projectId: place.projectId,
    project: projectById(place.projectId)?.name,
  }
  const message = analysisMessage(found, { name, url, conversation: conversation?.title, ...project })
  const key = await analysis.kept
  if (place.scope !== 'chat') {
    const destino = project ? (project.project ?? place.scope) : place.scope
    addLog(thread, 'file', 'Base de conhecimento ({destino}): {nome}', { destino, nome: name })
  }
  forgetIn(thread, card => card.key !== found.key && !!replaces?.includes(card.key!))
  if (key) message.mid = messageOf(key)
  sayIn(thread, message, room)
  if (conversation) await takeBase(thread, conversation.from, room)
  return found
}

/** The part of a result that analyses on this device have too. */
type Found = Pick<UploadResult, 'nodes' | 'edges' | 'scope' | 'charsTotal' | 'charsAnalyzed'>

const resultText = ({ nodes: n, edges: m, scope, charsTotal, charsAnalyzed }: Found) =>
  scope === 'chat'
    ? t('Pronto! Resumo da URL publicado no chat.')
    : t('Pronto! {n} conceitos, {m} relações.', { n, m }) +
      (scope === 'project' ? t(' Compartilhado na base do projeto.') : '') +
      partText(charsAnalyzed, charsTotal)

const baseOf = ({ thread, place }: Analysis): Base | null =>
  place.scope === 'project' ? place : place.scope === 'thread' ? ownBase(thread!) : null

const isUnderWay = ({ result, failure }: Analysis) => !result && !failure

/** Loads the base again, once the last of the thread's analyses has ended. */
const review = (analysis: Analysis) => {
  const base = baseOf(analysis)
  if (base && !analysesOf(analysis.thread).some(isUnderWay)) void loadBase(base)
}

type Begun = Pick<Analysis, 'thread' | 'source' | 'place' | 'kept'>

const showLine = (analysis: Analysis) => {
  const { thread } = analysis
  if (!thread || analysis.hide) return
  analysis.hide = showStatus({ thread, view: () => analysisLine(analysis) })
  // In every list, the new line comes below those that showed before.
  state.analyses = [...state.analyses.filter(one => one !== analysis), analysis]
}

/** The analyses that show a line: of hundreds, only those that are running, or the first one if all wait. */
export const linesOf = (thread: Thread) => analysesOf(thread).filter(({ hide }) => hide)

const begin = ({ thread, source, place, kept }: Begun) => {
  const room = services.coop?.roomOf(thread)
  const analysis: Analysis = { thread, source, place, kept, began: Date.now(), room, stop: new AbortController() }
  state.analyses.push(analysis)
  if (thread && !linesOf(thread).length) showLine(analysis)
  redraw()
  return analysis
}

const learn = async (analysis: Analysis): Promise<Found> => {
  const { thread, source, stop } = analysis
  const isHere = !!thread && !!source.file && staysHere(thread)
  const key = await analysis.kept
  return alone(key, async () => {
    // Another window has completed the analysis, or the person has ended it there.
    if (key && !(await isWaiting(key))) leave(analysis)
    const found = await inTurn(isHere, async () => {
      stop.signal.throwIfAborted()
      showLine(analysis)
      return isHere
        ? learnHere(thread, source.file!, { signal: stop.signal, tell: hear(analysis) })
        : learnThere(analysis)
    })
    markFile(analysis, 'analyzed')
    // If the thread with the result couldn't be stored, the next start repeats the analysis.
    if (!thread || (await storeThread(thread)))
      await forget(analysis).catch(error => console.warn('[Velmora] Restou uma análise feita:', error))
    return found
  })
}

const run = async (analysis: Analysis): Promise<Found | null> => {
  analysis.ended = learn(analysis).catch(async (error: Error) => {
    // No failure shows while the page is closing: the next start resumes the analysis.
    if (!analysis.stop.signal.aborted) await unlessClosing()
    analysis.failure = error.message
    return null
  })
  const found = await analysis.ended
  // The person has stopped the analysis or signed out.
  if (!state.analyses.includes(analysis)) return null
  const { thread, source, place } = analysis
  if (found) {
    analysis.result = resultText(found)
    announce(analysis.result)
    // The card in the thread says the same.
    if ('fim' in found) analysis.hide?.()
    setTimeout(leave, 3000, analysis)
  } else if (thread && source.conversation) {
    tellImport(
      thread,
      { text: 'Erro ao importar a thread: {erro}', values: { erro: analysis.failure! } },
      analysis.room,
    )
    void giveUp(analysis)
  } else {
    markFile(analysis, 'stored')
    const key = await analysis.kept
    if (key) void noteFailure(key, analysis.failure)
    // The project may have been deleted elsewhere.
    if (place.scope === 'project') void loadProjects()
  }
  review(analysis)
  redraw()
  return found
}

/**
 * Analyses a document or a web page. Resolves to the result, or to null if it failed, which the thread shows, or was stopped. If
 * the page closes meanwhile, its next start resumes the analysis; `signal` ends it for good.
 */
export const analyse = (thread: Thread | null, source: Source, place: Place, signal?: AbortSignal) => {
  if (thread) followEnd(thread)
  const kept = keepWaiting({ threadId: thread && knowledgeId(thread), source, place })
  const analysis = begin({ thread, source, place, kept })
  signal?.addEventListener('abort', () => state.analyses.includes(analysis) && mayStop(analysis) && giveUp(analysis))
  return run(analysis)
}

const goOn = async (key: string, user: typeof state.currentUser) => {
  // If another window is working on the analysis, this waits until that window is done or closes.
  const waiting = await alone(key, () => readWaiting(key))
  // If the person has signed out, their next start resumes the analysis.
  if (!waiting || state.currentUser !== user) return
  const { threadId, failure } = waiting
  const thread = state.threads.find(one => knowledgeId(one) === threadId) ?? null
  if (threadId !== null && !thread) return forgetWaiting(key)
  // The thread has the result already. Only the knowledge of an imported thread may still be missing.
  if (thread?.messages.some(({ mid }) => mid === messageOf(key))) {
    markFile({ ...waiting, thread }, 'analyzed')
    if (waiting.source.conversation) await takeBase(thread, waiting.source.conversation.from)
    return forgetWaiting(key)
  }
  const analysis = begin({ ...waiting, thread, kept: Promise.resolve(key) })
  if (failure) {
    analysis.failure = failure
    showLine(analysis)
  } else void run(analysis)
}

/** Resumes the analyses that were unfinished when the page closed, and shows those that had failed. */
export const goOnAnalysing = async () => {
  const { currentUser: user } = state
  if (await allRead()) for (const key of await waitingKeys()) void goOn(key, user)
}

/** Stops all analyses until the account's next start. Those that are already saving are awaited. */
export const pauseAnalyses = async () => {
  await Promise.all(state.analyses.map(one => (mayStop(one) ? leave(one) : one.ended)))
}

/** Ends a thread's analyses for good. Those that are already saving are awaited. */
export const stopAnalyses = async (thread: Thread) => {
  await Promise.all(analysesOf(thread).map(one => (mayStop(one) ? giveUp(one) : one.ended)))
}

/** Ends all analyses of the account for good, also those of other windows. */
export const forgetAnalyses = async () => {
  await pauseAnalyses()
  await Promise.all((await waitingKeys()).map(forgetWaiting))
}
