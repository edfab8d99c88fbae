import { clearKnowledge, type KnowledgeDocument, removeDocument } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { mayAsk } from '../chat/kind-chooser'
import { addFiles } from '../documents/adding'
import { analyseFiles, keepFiles } from '../documents/analysis'
import { changeFile, isPicture } from '../documents/files'
import { askConfirmation, showAlert } from '../kernel/dialog'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { coopToast } from '../kernel/toast'
import type { Thread } from '../threads/thread'
import { analyse } from './analysis'
import { type Base, isKnowledgeLocal, loadBase, ownBase } from './bases'
import { hideRemovedCards, isBaseUsed } from './card'
import { askKnowledgeDest } from './destination'
import { knowledgeDelete } from './device-graph'
import { pageName, whyNotTaken } from './files'
import { withReplacements } from './replacements'
import type { AnalysisSource, Destination } from './source'

/**
 * Asks where the knowledge of these files should go, and which documents they replace there. Null if the person cancels. A thread
 * whose knowledge stays on this device has only one place for it.
 */
const askDestination = async (
  thread: Thread,
  sources: AnalysisSource[],
): Promise<{ place: Destination; sources: AnalysisSource[] } | null> => {
  if (!mayAsk(thread)) return null
  const names = sources.map(({ name }) => name)
  const place: Destination | null = isKnowledgeLocal(thread)
    ? { scope: 'thread' }
    : await askKnowledgeDest(thread, names)
  if (!place || place.scope === 'chat') return place && { place, sources }
  const toAnalyse = await withReplacements(thread, place, sources)
  return toAnalyse && { place, sources: toAnalyse }
}

/** Tells which files a base doesn't take, since they would seem to be in it. Pictures aren't named: nobody expects them there. */
const tellRefused = (files: File[]) => {
  const refused = files.filter(file => whyNotTaken(file) && !isPicture(file))
  if (refused.length > 1) {
    const reasons = [...new Set(refused.map(file => whyNotTaken(file)))]
    const names = (reason: string) =>
      refused.filter(file => whyNotTaken(file) === reason).map(({ name }) => `• ${name}`)
    const parts = reasons.map(reason => [reason, ...names(reason)].join('\n'))
    return void showAlert([t('Não entraram na base de conhecimento'), ...parts].join('\n\n'))
  }
  for (const file of refused) {
    coopToast(t('{nome} não entrou na base de conhecimento. {motivo}', { nome: file.name, motivo: whyNotTaken(file) }))
  }
}

/**
 * Tells which files a base doesn't take, and returns the `ids` that are left for the chat: all of them, but none in a room. There,
 * the others would read what the person meant for the base, so the thread only stores these files.
 */
const leaveForChat = (thread: Thread, ids: string[], files: File[]) => {
  const isOnlyStored = !!ids.length && !!services.coop?.isInRoom(thread)
  if (isOnlyStored) keepFiles(thread, ids)
  // This has to come last: only one notice shows at a time, and `keepFiles` has its own.
  tellRefused(files)
  return isOnlyStored ? [] : ids
}

/**
 * Has files that were just added to a thread, under these `ids`, analysed for the base that the person chooses. Resolves to the
 * ids of those that are left for the chat, or to null if the person cancels.
 */
export const analyseAddedFiles = async (thread: Thread, ids: string[], files: File[]) => {
  const documents = files.flatMap((file, at) => (whyNotTaken(file) ? [] : { name: file.name, file, fid: ids[at] }))
  if (!documents.length) return leaveForChat(thread, ids, files)
  const answer = await askDestination(thread, documents)
  if (!answer) return null
  const { place, sources } = answer
  if (place.scope === 'chat') return ids
  for (const source of sources) void analyse(thread, source, place)
  const taken = new Set(documents.map(({ fid }) => fid))
  const analysed = new Set(sources.map(({ fid }) => fid))
  // The base already has the documents that `sources` lacks. If the thread doesn't use that base, they count as not analysed, and
  // the person can still have them analysed for the chat.
  const analysisStatus = place.scope === 'project' && !isBaseUsed(thread, place) ? 'stored' : 'analyzed'
  for (const fid of taken) if (!analysed.has(fid)) changeFile(thread, fid, { analysisStatus })
  const others = ids.filter(fid => !taken.has(fid))
  return leaveForChat(thread, others, files)
}

/** Has documents analysed for the base that the person chooses. */
export const knowledgeHandleFiles = async (thread: Thread, files: File[]) => {
  for (const file of files) {
    const refusal = whyNotTaken(file)
    if (refusal) return showAlert(files.length > 1 ? `${refusal}\n\n${file.name}` : refusal)
  }
  if (!files.length) return
  const answer = await askDestination(
    thread,
    files.map(file => ({ name: file.name, file })),
  )
  if (answer?.place.scope === 'chat') return analyseFiles(thread, addFiles(thread, files))
  if (answer) await Promise.all(answer.sources.map(source => analyse(thread, source, answer.place)))
}

/**
 * Has a web page analysed, for `wanted` or for the place that the person chooses. If the thread's knowledge stays on this device,
 * only the address leaves it, after the person has agreed. Resolves to null if nothing was analysed.
 */
export const knowledgeAnalisarUrl = async (thread: Thread, url: string, wanted?: Destination, signal?: AbortSignal) => {
  if (!mayAsk(thread)) return null
  const source = { name: pageName(url), url }
  if (!isKnowledgeLocal(thread)) {
    const place = wanted ?? (await askKnowledgeDest(thread, [url.length > 120 ? `${url.slice(0, 120)}…` : url]))
    return place && analyse(thread, source, place, signal)
  }
  const text = t(
    'Ler esta página fora deste aparelho?\n\n{url}\n\nO servidor do Velmora abre o endereço, e a IA na nuvem resume a página. Nada mais desta thread sai daqui, e nada fica guardado lá.',
    { url },
  )
  if (!(await askConfirmation(text, t('Ler a página'))) || signal?.aborted) return null
  return analyse(thread, { ...source, isAgreed: true }, { scope: 'chat' }, signal)
}

/** Removes a document from a base, or all of them, and loads the base again. If that fails, the person sees why. */
const removeAndReload = async (
  base: Base,
  work: () => Promise<unknown>,
  failure: string,
  document?: KnowledgeDocument,
) => {
  try {
    await work()
    await hideRemovedCards(base, document)
  } catch (error) {
    await showAlert(failure + (error as Error).message)
  }
  await loadBase(base)
}

/** Removes a document and its knowledge from a base. */
export const kbRemoveDoc = async (
  base: Base,
  document: KnowledgeDocument,
  question = t('Remover este documento e o conhecimento extraído dele da base?'),
) => {
  if (base.scope === 'device') return
  if (!(await askConfirmation(question, t('Remover'), true))) return
  const remove = () => callService(removeDocument, { ...base, docKey: document.key })
  await removeAndReload(base, remove, t('Não foi possível remover o documento: '), document)
}

/** Deletes all that a thread has learnt. */
export const knowledgeClearBase = async (thread: Thread) => {
  if (!(await askConfirmation(t('Remover todo o conhecimento desta thread?'), t('Limpar base'), true))) return
  const base = ownBase(thread)
  const clear = () => (base.scope === 'device' ? knowledgeDelete([base.threadId]) : callService(clearKnowledge, base))
  await removeAndReload(base, clear, t('Não foi possível limpar a base: '))
}
