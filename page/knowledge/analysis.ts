import type { UploadProgress, UploadResult } from '../../common/knowledge'
import { progressLine } from '../chat/progress'
import { fixRequest } from '../chat/request'
import { followEnd } from '../chat/shown'
import { showStatus } from '../chat/status'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { arrayBufferToBase64 } from '../kernel/storage'
import { addLog } from '../threads/log'
import { saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'
import { type Base, knowledgeId, loadBase, ownBase, staysHere } from './bases'
import { analysisMessage, partText } from './card'
import { learnHere } from './device-study'
import { isLong, phaseOf } from './phases'
import { loadProjects, projectById } from './projects'
import { upload } from './upload'

/** What is analysed: a file, or the page at an address. */
export interface Source {
  name: string
  file?: File
  url?: string
  /** The person agreed that this address leaves a thread of which nothing else does. */
  isAgreed?: boolean
  /** What people read in the place of its analysis, and the most parts that are analysed. */
  docMd?: string
  maxChunks?: number
  /** The title of the thread whose conversation it is. */
  conversation?: string
  /** Tells in its own way why nothing was found. */
  failed?(reason: string): void
}

/** Where the knowledge goes; "chat" keeps it nowhere. */
export type Place = { scope: 'thread' | 'chat' } | { scope: 'project'; projectId: string }

/** An analysis of this window. It goes on whatever the person looks at. */
interface Analysis {
  thread: Thread
  name: string
  began: number
  stop: AbortController
  /** What was last heard of it; nothing while others are before it. */
  progress?: UploadProgress
  /** The last estimate stays until a newer one comes, and so does the notice that the document is long. */
  eta?: number
  isLong?: boolean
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

export const analysesOf = (thread: Thread) => state.analyses.filter(analysis => analysis.thread === thread)

const leave = (analysis: Analysis) => {
  analysis.stop.abort()
  analysis.hide?.()
  state.analyses = state.analyses.filter(one => one !== analysis)
  redraw()
}

/** One that saves what it found can't be stopped any more. */
const mayStop = ({ progress }: Analysis) => progress?.fase !== 'salvando'

export const analysisLine = (analysis: Analysis) => {
  const { thread, name, result, failure, progress } = analysis
  const end = (
    label: string,
  ) => html`<button class="icon" title=${label} aria-label=${`${label}: ${name}`} @click=${() => leave(analysis)}>
    ${icon('x')}
  </button>`
  if (failure) {
    return html`<div class="kb-end says-bad" role="alert">
      ${icon('circle-alert')}<span class="grow"><strong>${name}</strong> — ${t('Erro: ')}${failure}</span>${end(t('Fechar'))}
    </div>`
  }
  if (result)
    return html`<div class="kb-end" role="status">${icon('circle-check')}<span class="grow">${result}</span></div>`
  const phase = phaseOf(progress)
  // Among others, it says which document it is about.
  const text = analysesOf(thread).length > 1 ? `${name} — ${phase.text}` : phase.text
  return progressLine({ ...analysis, ...phase, text }, mayStop(analysis) ? end(t('Parar')) : nothing)
}

let last: Promise<unknown> = Promise.resolve()

/** One analysis runs at a time in a window. One that fails makes way for the next. */
const inTurn = <T>(work: () => Promise<T>) => {
  const mine = last.then(work)
  last = mine.catch(() => {})
  return mine
}

const hear = (analysis: Analysis) => (progress: UploadProgress) => {
  analysis.progress = progress
  analysis.eta = progress.etaSeg || analysis.eta
  analysis.isLong = isLong(progress) ?? analysis.isLong
  redraw()
}

/** Has the service analyse it, and leaves what was found in the thread. */
const learnThere = async (
  analysis: Analysis,
  { name, file, isAgreed, conversation, failed, ...source }: Source,
  place: Place,
) => {
  const { thread, stop } = analysis
  const content = file && arrayBufferToBase64(await file.arrayBuffer())
  const where = { ...place, ...(place.scope === 'thread' && { threadId: knowledgeId(thread) }) }
  const body = { ...source, ...where, filename: name, mimeType: file?.type || 'application/octet-stream', content }
  // A request of a Vault thread is refused, and this one is the person's own.
  const found = await upload(body, fixRequest(isAgreed ? null : thread), { signal: stop.signal, tell: hear(analysis) })
  if (!state.threads.includes(thread)) return found
  const project = place.scope === 'project' && {
    projectId: place.projectId,
    project: projectById(place.projectId)?.name,
  }
  thread.messages.push(analysisMessage(found, { name, url: source.url, conversation, ...project }))
  if (place.scope !== 'chat') addLog(thread, 'file', 'Base de conhecimento: {nome}', { nome: name })
  void saveThread(thread)
  return found
}

/** What every analysis tells at its end. */
type Found = Pick<UploadResult, 'nodes' | 'edges' | 'scope' | 'charsTotal' | 'charsAnalyzed'>

const resultText = ({ nodes: n, edges: m, scope, charsTotal, charsAnalyzed }: Found) =>
  scope === 'chat'
    ? t('Pronto! Resumo publicado no chat.')
    : t('Pronto! {n} conceitos, {m} relações.', { n, m }) +
      (scope === 'project' ? t(' Compartilhado na base do projeto.') : '') +
      partText(charsAnalyzed, charsTotal)

const baseOf = (thread: Thread, place: Place): Base | null =>
  place.scope === 'project' ? place : place.scope === 'thread' ? ownBase(thread) : null

/**
 * Analyses a document or a page for a thread, whichever one is open by then. Answers what was found; null when nothing
 * was, which its line has told.
 */
export const analyse = async (thread: Thread, source: Source, place: Place): Promise<Found | null> => {
  const analysis: Analysis = { thread, name: source.name, began: Date.now(), stop: new AbortController() }
  const { signal } = analysis.stop
  state.analyses.push(analysis)
  followEnd(thread)
  analysis.hide = showStatus({ thread, view: () => analysisLine(analysis) })
  const work = inTurn<Found>(async () => {
    signal.throwIfAborted()
    return source.file && staysHere(thread)
      ? learnHere(thread, source.file, { signal, tell: hear(analysis) })
      : learnThere(analysis, source, place)
  })
  analysis.ended = work.catch((error: Error) => {
    analysis.failure = error.message
    return null
  })
  const found = await analysis.ended
  // Stopped, or its account has gone.
  if (!state.analyses.includes(analysis)) return null
  if (found) {
    analysis.result = resultText(found)
    // Its card says the same.
    if ('fim' in found) analysis.hide()
    setTimeout(leave, 3000, analysis)
    const base = baseOf(thread, place)
    if (base) void loadBase(base)
  } else if (source.failed) {
    source.failed(analysis.failure!)
    leave(analysis)
  } else if (place.scope === 'project') {
    // It may have been deleted elsewhere.
    void loadProjects()
  }
  redraw()
  return found
}

/** Ends what runs for a thread, or for all. What is being saved can't be stopped: its end is waited for. */
export const stopAnalyses = async (thread?: Thread) => {
  const mine = thread ? analysesOf(thread) : state.analyses
  await Promise.all(mine.map(one => (mayStop(one) ? leave(one) : one.ended)))
}
