import { untilAborted } from '../../common/delay'
import type { UploadProgress, UploadResult } from '../../common/knowledge'
import { newQueue } from '../../common/queue'
import { waitForNetwork } from '../account/session'
import { type RequestError, waitIfClosing } from '../chat/errors'
import { followEnd } from '../chat/message-lists'
import { progressLine } from '../chat/progress'
import { requestFor } from '../chat/request'
import { showStatus } from '../chat/status'
import { changeFile } from '../documents/files'
import { announce } from '../kernel/announce'
import { arrayBufferToBase64 } from '../kernel/files'
import { icon, rowAction, wordButton } from '../kernel/icon'
import { i18nLocale, t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { loadAllThreads } from '../threads/load'
import { putMessage } from '../threads/put-message'
import { storeThread } from '../threads/store'
import { addLog, type Thread } from '../threads/thread'
import { analyseOnDevice } from './analyse-on-device'
import { type Base, isKnowledgeLocal, knowledgeId, loadBase, noteDocument, ownBase } from './bases'
import { analysisMessage, hideCards, partialAnalysisText } from './card'
import { copyKnowledge, reportImport } from './copy-knowledge'
import { type Progress, phaseOf } from './phases'
import { loadProjects, projectById } from './projects'
import type { AnalysisSource, Destination } from './source'
import {
  forgetUnfinished,
  isUnfinished,
  messageIdOf,
  noteFailure,
  readUnfinished,
  storeUnfinished,
  unfinishedKeys,
  withAnalysisLock,
} from './unfinished-analyses'
import { upload } from './upload'

/** An analysis that runs in this window, whichever thread is open. */
interface Analysis {
  /** Null for a document from the console, which belongs to no thread. */
  thread: Thread | null
  source: AnalysisSource
  place: Destination
  began: number
  /** The room that the thread was in when the analysis began. It gets the result, unless that goes into a base. */
  room?: string | null
  stop: AbortController
  /** The key under which this device stores the analysis until it is done. */
  storageKey: Promise<string | null>
  /** The progress so far. Each report updates the fields that it has. Absent while the analysis waits for others. */
  progress?: Progress
  /** How it ended, as people read it. A failure shows until the person closes it. */
  result?: string
  failure?: string
  /** Resolves when the analysis has ended: to null if it failed. */
  end?: Promise<AnalysisResult | null>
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

const removeAnalysis = (analysis: Analysis) => {
  analysis.stop.abort()
  analysis.hide?.()
  state.analyses = state.analyses.filter(one => one !== analysis)
  redraw()
}

const forget = async ({ storageKey }: Analysis) => {
  const key = await storageKey
  if (key) await forgetUnfinished(key)
}

/** Marks the thread's file as analysed or not, if the document is one. */
const markFile = ({ thread, source }: Pick<Analysis, 'thread' | 'source'>, analysisStatus: 'analyzed' | 'stored') =>
  thread && source.fid && changeFile(thread, source.fid, { analysisStatus })

/** Ends an analysis for good, after the person has stopped it or read why it failed. */
const giveUp = (analysis: Analysis) => {
  removeAnalysis(analysis)
  markFile(analysis, 'stored')
  reloadBaseWhenDone(analysis)
  return forget(analysis)
}

const retryAnalysis = async (analysis: Analysis) => {
  removeAnalysis(analysis)
  const retry = addAnalysis(analysis)
  const key = await analysis.storageKey
  if (key) void noteFailure(key)
  void run(retry)
}

/** An analysis that is already saving its result can't be stopped. */
const mayStop = ({ progress }: Analysis) => progress?.fase !== 'salvando'

export const analysisLine = (analysis: Analysis) => {
  const { thread, source, result, failure, progress, began } = analysis
  const { name } = source
  const endButton = (label: string) => rowAction('x', label, name, () => giveUp(analysis))
  if (failure) {
    return html`<div class="row kb-end says-bad" role="alert">
      ${icon('circle-alert')}<span class="grow"><strong>${name}</strong> — ${source.url ? t('Falha ao analisar a URL: ') : t('Erro: ')}${failure}</span>
      ${wordButton(t('Tentar novamente'), () => retryAnalysis(analysis), 'small')}${endButton(t('Fechar'))}
    </div>`
  }
  if (result) return html`<div class="row kb-end">${icon('circle-check')}<span class="grow">${result}</span></div>`
  const phase = phaseOf(progress)
  // With several analyses, each line names its document.
  const text = !thread || analysesOf(thread).length > 1 ? `${name} — ${phase.text}` : phase.text
  return html`${progressLine({ began, ...phase, text }, mayStop(analysis) ? endButton(t('Parar')) : nothing)}
    ${thread && shownAnalyses(thread).at(-1) === analysis ? remainingLine(thread) : nothing}`
}

/** Says how many documents are left, if some of them don't show. */
const remainingLine = (thread: Thread) => {
  const n = analysesOf(thread).filter(isUnderWay).length
  if (n <= ANALYSES_AT_ONCE) return nothing
  return html`<div class="row kb-end">
    ${icon('file-text')}<span class="grow">${t('Faltam {n} documentos', { n })}</span>
    ${wordButton(t('Parar todos'), () => stopAnalyses(thread), 'small')}
  </div>`
}

/** Analyses that run at a time in a window. */
const ANALYSES_AT_ONCE = 3
const queues = Array.from({ length: ANALYSES_AT_ONCE }, newQueue)
let nextQueue = 0

/** Runs `work` after the earlier analyses of its queue. Those on this device share one: each changes the thread's graph. */
const enqueue = <T>(isOnDevice: boolean, work: () => Promise<T>) =>
  queues[isOnDevice ? 0 : nextQueue++ % ANALYSES_AT_ONCE](work)

const progressUpdater = (analysis: Analysis) => (progress: UploadProgress) => {
  const etaSeg = progress.etaSeg || analysis.progress?.etaSeg
  analysis.progress = { ...analysis.progress, ...progress, etaSeg }
  redraw()
}

/**
 * Has the service analyse the document, and adds the result to the thread. After a lost connection it starts over, which costs
 * model requests: it gives up if an attempt broke off without getting further than the last one, which had done `before` parts.
 */
const analyseAtService = async (analysis: Analysis, before = -1): Promise<UploadResult> => {
  const { thread, stop, place, room } = analysis
  const { name, file, url, docMd, maxChunks, isAgreed, conversation, replaces } = analysis.source
  const content = file && arrayBufferToBase64(await file.arrayBuffer())
  const target = { ...place, ...(place.scope === 'thread' && { threadId: knowledgeId(thread!) }) }
  const mimeType = file?.type || 'application/octet-stream'
  const body = {
    url,
    docMd,
    maxChunks,
    replaces,
    ...target,
    filename: name,
    mimeType,
    content,
    locale: file && i18nLocale(),
  }
  // Requests from a Vault thread are refused, but the person has agreed to this one.
  const request = requestFor(isAgreed ? null : thread)
  let done = before
  const result = await upload(body, request, { signal: stop.signal, onProgress: progressUpdater(analysis) }).catch(
    async (error: RequestError) => {
      const { progress } = analysis
      const isCutOff = !!progress && progress.fase !== 'offline'
      if (isCutOff) done = progress.feito ?? 0
      if (!error.isOffline || (isCutOff && done <= before)) throw error
      analysis.progress = { fase: 'offline' }
      redraw()
      await untilAborted(waitForNetwork(), stop.signal)
    },
  )
  if (!result) return analyseAtService(analysis, done)
  const base = baseOf(analysis)
  if (base) noteDocument(base, result.key)
  if (!thread || !state.threads.includes(thread)) return result
  const project = place.scope === 'project' && {
    projectId: place.projectId,
    project: projectById(place.projectId)?.name,
  }
  const { title, from } = conversation ?? {}
  const message = analysisMessage(result, { name, url, conversation: title, from, ...project })
  const key = await analysis.storageKey
  if (place.scope !== 'chat') {
    const destino = project ? (project.project ?? place.scope) : place.scope
    addLog(thread, 'file', 'Base de conhecimento ({destino}): {nome}', { destino, nome: name })
  }
  hideCards(thread, card => card.key !== result.key && !!replaces?.includes(card.key!))
  if (key) message.mid = messageIdOf(key)
  putMessage(thread, message, room)
  if (conversation) await copyKnowledge(thread, conversation.from, room)
  return result
}

/** The part of a result that analyses on this device have too. */
type AnalysisResult = Pick<UploadResult, 'nodes' | 'edges' | 'scope' | 'charsTotal' | 'charsAnalyzed' | 'missing'>

const resultText = ({ nodes: n, edges: m, scope, ...text }: AnalysisResult) =>
  scope === 'chat'
    ? t('Pronto! Resumo da URL publicado no chat.')
    : t('Pronto! {n} conceitos, {m} relações.', { n, m }) +
      (scope === 'project' ? t(' Compartilhado na base do projeto.') : '') +
      partialAnalysisText(text)

const baseOf = ({ thread, place }: Analysis): Base | null =>
  place.scope === 'project' ? place : place.scope === 'thread' ? ownBase(thread!) : null

const isUnderWay = ({ result, failure }: Analysis) => !result && !failure

/** The most names of documents in a note for a model. */
const MAX_NAMED = 20

/** Tells a model which documents it can't use yet. Otherwise it takes an earlier one for the one that was just sent. */
export const waitingText = (thread: Thread) => {
  const names = analysesOf(thread)
    .filter(isUnderWay)
    .map(({ source }) => `"${source.name}"`)
  if (!names.length || services.coop?.isReadByOthers(thread)) return undefined
  const listed = names.slice(0, MAX_NAMED).join(', ') + (names.length > MAX_NAMED ? '…' : '')
  return `[Ainda em análise: ${listed}. Se a pergunta for sobre um destes documentos, e ele não estiver anexado na conversa, diga que ele ainda está sendo lido, e não responda com base em outro.]`
}

/** Loads the base again, once the last of the thread's analyses has ended. */
const reloadBaseWhenDone = (analysis: Analysis) => {
  const base = baseOf(analysis)
  if (base && !analysesOf(analysis.thread).some(isUnderWay)) void loadBase(base)
}

type AnalysisStart = Pick<Analysis, 'thread' | 'source' | 'place' | 'storageKey'>

const showLine = (analysis: Analysis) => {
  const { thread } = analysis
  if (!thread || analysis.hide) return
  analysis.hide = showStatus({ thread, view: () => analysisLine(analysis) })
  // In every list, the new line comes below those that showed before.
  state.analyses = [...state.analyses.filter(one => one !== analysis), analysis]
}

/** The analyses that show a line: of hundreds, only those that are running, or the first one if all wait. */
export const shownAnalyses = (thread: Thread) => analysesOf(thread).filter(({ hide }) => hide)

const addAnalysis = ({ thread, source, place, storageKey }: AnalysisStart) => {
  const room = services.coop?.roomOf(thread)
  const analysis: Analysis = { thread, source, place, storageKey, began: Date.now(), room, stop: new AbortController() }
  state.analyses.push(analysis)
  if (thread && !shownAnalyses(thread).length) showLine(analysis)
  redraw()
  return analysis
}

const analyseInTurn = async (analysis: Analysis): Promise<AnalysisResult> => {
  const { thread, source, stop } = analysis
  const isOnDevice = !!thread && !!source.file && isKnowledgeLocal(thread)
  const key = await analysis.storageKey
  return withAnalysisLock(key, async () => {
    // Another window has completed the analysis, or the person has ended it there.
    if (key && !(await isUnfinished(key))) removeAnalysis(analysis)
    const result = await enqueue(isOnDevice, async () => {
      stop.signal.throwIfAborted()
      showLine(analysis)
      return isOnDevice
        ? analyseOnDevice(thread, source.file!, { signal: stop.signal, onProgress: progressUpdater(analysis) })
        : analyseAtService(analysis)
    })
    markFile(analysis, 'analyzed')
    // If the thread with the result couldn't be stored, the next start repeats the analysis.
    if (!thread || (await storeThread(thread)))
      await forget(analysis).catch(error => console.warn('[Velmora] Restou uma análise feita:', error))
    return result
  })
}

const run = async (analysis: Analysis): Promise<AnalysisResult | null> => {
  analysis.end = analyseInTurn(analysis).catch(async (error: Error) => {
    // No failure shows while the page is closing: the next start resumes the analysis.
    if (!analysis.stop.signal.aborted) await waitIfClosing()
    analysis.failure = error.message
    return null
  })
  const result = await analysis.end
  // The person has stopped the analysis or signed out.
  if (!state.analyses.includes(analysis)) return null
  const { thread, source, place } = analysis
  if (result) {
    analysis.result = resultText(result)
    announce(analysis.result)
    // The card in the thread says the same.
    if ('fim' in result) analysis.hide?.()
    setTimeout(removeAnalysis, 3000, analysis)
  } else if (thread && source.conversation) {
    reportImport(
      thread,
      { text: 'Erro ao importar a thread: {erro}', values: { erro: analysis.failure! } },
      analysis.room,
    )
    void giveUp(analysis)
  } else {
    markFile(analysis, 'stored')
    const key = await analysis.storageKey
    if (key) void noteFailure(key, analysis.failure)
    // The project may have been deleted elsewhere.
    if (place.scope === 'project') void loadProjects()
  }
  reloadBaseWhenDone(analysis)
  redraw()
  return result
}

/**
 * Analyses a document or a web page. Resolves to the result, or to null if it failed, which the thread shows, or was stopped. If
 * the page closes meanwhile, its next start resumes the analysis; `signal` ends it for good.
 */
export const analyse = (thread: Thread | null, source: AnalysisSource, place: Destination, signal?: AbortSignal) => {
  if (thread) followEnd(thread)
  const storageKey = storeUnfinished({ threadId: thread && knowledgeId(thread), source, place })
  const analysis = addAnalysis({ thread, source, place, storageKey })
  signal?.addEventListener('abort', () => state.analyses.includes(analysis) && mayStop(analysis) && giveUp(analysis))
  return run(analysis)
}

const resumeAnalysis = async (key: string, user: typeof state.currentUser) => {
  // If another window is working on the analysis, this waits until that window is done or closes.
  const unfinished = await withAnalysisLock(key, () => readUnfinished(key))
  // If the person has signed out, their next start resumes the analysis.
  if (!unfinished || state.currentUser !== user) return
  const { threadId, failure } = unfinished
  const thread = state.threads.find(one => knowledgeId(one) === threadId) ?? null
  if (threadId !== null && !thread) return forgetUnfinished(key)
  // The thread has the result already. Only the knowledge of an imported thread may still be missing.
  if (thread?.messages.some(({ mid }) => mid === messageIdOf(key))) {
    markFile({ ...unfinished, thread }, 'analyzed')
    if (unfinished.source.conversation) await copyKnowledge(thread, unfinished.source.conversation.from)
    return forgetUnfinished(key)
  }
  const analysis = addAnalysis({ ...unfinished, thread, storageKey: Promise.resolve(key) })
  if (failure) {
    analysis.failure = failure
    showLine(analysis)
  } else void run(analysis)
}

/** Resumes the analyses that were unfinished when the page closed, and shows those that had failed. */
export const resumeAnalyses = async () => {
  const { currentUser: user } = state
  if (await loadAllThreads()) for (const key of await unfinishedKeys()) void resumeAnalysis(key, user)
}

/** Stops all analyses until the account's next start. Those that are already saving are awaited. */
export const pauseAnalyses = async () => {
  await Promise.all(state.analyses.map(one => (mayStop(one) ? removeAnalysis(one) : one.end)))
}

/** Ends a thread's analyses for good. Those that are already saving are awaited. */
export const stopAnalyses = async (thread: Thread) => {
  await Promise.all(analysesOf(thread).map(one => (mayStop(one) ? giveUp(one) : one.end)))
}

/**
 * Ends this window's analyses for good, and has no window resume any of the account's. Those that other windows are working on go
 * on until their threads are deleted.
 */
export const forgetAnalyses = async () => {
  await pauseAnalyses()
  await Promise.all((await unfinishedKeys()).map(forgetUnfinished))
}
