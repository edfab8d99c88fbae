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

/** An analysis of this window. It goes on whatever the person looks at. */
interface Analysis {
  /** Null for a document that comes from the console, where no thread hears of it. */
  thread: Thread | null
  source: Source
  place: Place
  began: number
  /** The room that was to hear of it then. */
  room?: string | null
  stop: AbortController
  /** Its key among those that this device keeps until they are done. */
  kept: Promise<string | null>
  /** What was last heard of it; nothing while others are before it. What a line leaves out stays as it was. */
  progress?: Progress
  /** How it ended, in words. A failure stands there until the person has seen it. */
  result?: string
  failure?: string
  ended?: Promise<Found | null>
  /** Takes its line out of the conversation. */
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

/** What can be done next with the thread's file that it is about. */
const markFile = ({ thread, source }: Pick<Analysis, 'thread' | 'source'>, analysisStatus: 'analyzed' | 'stored') =>
  thread && source.fid && changeFile(thread, source.fid, { analysisStatus })

/** Whoever stops it, or has read why it failed, doesn't find it again at the next start. */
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

/** One that saves what it found can't be stopped any more. */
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
  // Among others, it says which document it is about.
  const text = !thread || analysesOf(thread).length > 1 ? `${name} — ${phase.text}` : phase.text
  return html`${progressLine({ began, ...phase, text }, mayStop(analysis) ? end(t('Parar')) : nothing)}
    ${thread && linesOf(thread).at(-1) === analysis ? restLine(thread) : nothing}`
}

/** What is left of more documents than show. */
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

/** Runs behind others that began before it. What this device learns goes one by one: its graph is joined and written again. */
const inTurn = <T>(isHere: boolean, work: () => Promise<T>) => lanes[isHere ? 0 : next++ % LANES](work)

const hear = (analysis: Analysis) => (progress: UploadProgress) => {
  const etaSeg = progress.etaSeg || analysis.progress?.etaSeg
  analysis.progress = { ...analysis.progress, ...progress, etaSeg }
  redraw()
}

/**
 * Has the service analyse it, as soon as there is a connection, and leaves what was found in the thread. Each try asks the model
 * anew: one that is cut off without having come further than the one `before` is the last.
 */
const learnThere = async (analysis: Analysis, before = -1): Promise<UploadResult> => {
  const { thread, stop, place, room } = analysis
  const { name, file, url, docMd, maxChunks, isAgreed, conversation, replaces } = analysis.source
  const content = file && arrayBufferToBase64(await file.arrayBuffer())
  const where = { ...place, ...(place.scope === 'thread' && { threadId: knowledgeId(thread!) }) }
  const mimeType = file?.type || 'application/octet-stream'
  const body = { url, docMd, maxChunks, replaces, ...where, filename: name, mimeType, content }
  // A request of a Vault thread is refused, and this one is the person's own.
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

/** What every analysis tells at its end. */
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

/** Asks what a base holds by now, once for a whole drop of files. */
const review = (analysis: Analysis) => {
  const base = baseOf(analysis)
  if (base && !analysesOf(analysis.thread).some(isUnderWay)) void loadBase(base)
}

type Begun = Pick<Analysis, 'thread' | 'source' | 'place' | 'kept'>

const showLine = (analysis: Analysis) => {
  const { thread } = analysis
  if (!thread || analysis.hide) return
  analysis.hide = showStatus({ thread, view: () => analysisLine(analysis) })
  // It stands below those that showed before, wherever they are listed.
  state.analyses = [...state.analyses.filter(one => one !== analysis), analysis]
}

/** Of hundreds of documents, those show that are being read. A thread where all wait shows the first one. */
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
    // Another window has done it, or somebody gave it up there.
    if (key && !(await isWaiting(key))) leave(analysis)
    const found = await inTurn(isHere, async () => {
      stop.signal.throwIfAborted()
      showLine(analysis)
      return isHere
        ? learnHere(thread, source.file!, { signal: stop.signal, tell: hear(analysis) })
        : learnThere(analysis)
    })
    markFile(analysis, 'analyzed')
    // What stays there is learnt once more at the next start, unless the thread tells of it.
    if (!thread || (await storeThread(thread)))
      await forget(analysis).catch(error => console.warn('[Velmora] Restou uma análise feita:', error))
    return found
  })
}

const run = async (analysis: Analysis): Promise<Found | null> => {
  analysis.ended = learn(analysis).catch(async (error: Error) => {
    // The next start goes on with it.
    if (!analysis.stop.signal.aborted) await unlessClosing()
    analysis.failure = error.message
    return null
  })
  const found = await analysis.ended
  // Stopped, or its account has gone.
  if (!state.analyses.includes(analysis)) return null
  const { thread, source, place } = analysis
  if (found) {
    analysis.result = resultText(found)
    announce(analysis.result)
    // Its card says the same.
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
    // It may have been deleted elsewhere.
    if (place.scope === 'project') void loadProjects()
  }
  review(analysis)
  redraw()
  return found
}

/**
 * Analyses a document or a page for a thread, whichever one is open by then. Answers what was found; null when nothing
 * was, which its line has told. When the page closes meanwhile, its next start goes on; `signal` ends it for good.
 */
export const analyse = (thread: Thread | null, source: Source, place: Place, signal?: AbortSignal) => {
  if (thread) followEnd(thread)
  const kept = keepWaiting({ threadId: thread && knowledgeId(thread), source, place })
  const analysis = begin({ thread, source, place, kept })
  signal?.addEventListener('abort', () => state.analyses.includes(analysis) && mayStop(analysis) && giveUp(analysis))
  return run(analysis)
}

const goOn = async (key: string, user: typeof state.currentUser) => {
  // Another window may be at it, and may close before it is done.
  const waiting = await alone(key, () => readWaiting(key))
  // Whoever signed out meanwhile finds it at their next start.
  if (!waiting || state.currentUser !== user) return
  const { threadId, failure } = waiting
  const thread = state.threads.find(one => knowledgeId(one) === threadId) ?? null
  if (threadId !== null && !thread) return forgetWaiting(key)
  // The page closed when all was told: only what another thread had learnt itself may be missing.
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

/** Goes on with what was being analysed when the page closed. What had failed says so again. */
export const goOnAnalysing = async () => {
  const { currentUser: user } = state
  if (await allRead()) for (const key of await waitingKeys()) void goOn(key, user)
}

/** Lets go of all that runs, until the account's next start. What is being saved can't be stopped: its end is waited for. */
export const pauseAnalyses = async () => {
  await Promise.all(state.analyses.map(one => (mayStop(one) ? leave(one) : one.ended)))
}

/** Ends what runs for a thread, for good. */
export const stopAnalyses = async (thread: Thread) => {
  await Promise.all(analysesOf(thread).map(one => (mayStop(one) ? giveUp(one) : one.ended)))
}

/** Ends everything for good, also what waits for other windows. */
export const forgetAnalyses = async () => {
  await pauseAnalyses()
  await Promise.all((await waitingKeys()).map(forgetWaiting))
}
