import { clearKnowledge, type KnowledgeDocument, removeDocument } from '../../common/knowledge'
import { ask } from '../account/ask'
import { mayAsk } from '../chat/kind-chooser'
import { addFiles } from '../documents/adding'
import { analyseFiles } from '../documents/analysis'
import { changeFile } from '../documents/files'
import { sure, tell } from '../kernel/dialog'
import { t } from '../kernel/language'
import type { Thread } from '../threads/thread'
import { analyse } from './analysis'
import { type Base, loadBase, ownBase, staysHere } from './bases'
import { drawsOn, forgetCards } from './card'
import { askKnowledgeDest } from './destination'
import { knowledgeDelete } from './device-graph'
import { pageName, whyNotTaken } from './files'
import type { Place, Source } from './source'
import { withVersions } from './versions'

/**
 * Asks where the knowledge of these files should go, and which documents they replace there. Null if the person cancels. A thread
 * whose knowledge stays on this device has only one place for it.
 */
const askPlace = async (thread: Thread, sources: Source[]): Promise<{ place: Place; sources: Source[] } | null> => {
  if (!mayAsk(thread)) return null
  const names = sources.map(({ name }) => name)
  const place: Place | null = staysHere(thread) ? { scope: 'thread' } : await askKnowledgeDest(thread, names)
  if (!place || place.scope === 'chat') return place && { place, sources }
  const known = await withVersions(thread, place, sources)
  return known && { place, sources: known }
}

/**
 * Has files that were just added to a thread, under these `ids`, analysed for the base that the person chooses. Resolves to the
 * ids of those that are left for the chat, or to null if the person cancels.
 */
export const takeDocuments = async (thread: Thread, ids: string[], files: File[]) => {
  const documents = files.flatMap((file, at) => (whyNotTaken(file) ? [] : { name: file.name, file, fid: ids[at] }))
  if (!documents.length) return ids
  const answer = await askPlace(thread, documents)
  if (!answer) return null
  const { place, sources } = answer
  if (place.scope === 'chat') return ids
  for (const source of sources) void analyse(thread, source, place)
  const taken = new Set(documents.map(({ fid }) => fid))
  const coming = new Set(sources.map(({ fid }) => fid))
  // `askPlace` leaves out documents that the base already has. If the thread doesn't use that base, the file can still be analysed.
  const analysisStatus = place.scope === 'project' && !drawsOn(thread, place) ? 'stored' : 'analyzed'
  for (const fid of taken) if (!coming.has(fid)) changeFile(thread, fid, { analysisStatus })
  return ids.filter(fid => !taken.has(fid))
}

/** Has documents analysed for the base that the person chooses. */
export const knowledgeHandleFiles = async (thread: Thread, files: File[]) => {
  for (const file of files) {
    const refusal = whyNotTaken(file)
    if (refusal) return tell(files.length > 1 ? `${refusal}\n\n${file.name}` : refusal)
  }
  if (!files.length) return
  const answer = await askPlace(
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
export const knowledgeAnalisarUrl = async (thread: Thread, url: string, wanted?: Place, signal?: AbortSignal) => {
  if (!mayAsk(thread)) return null
  const source = { name: pageName(url), url }
  if (!staysHere(thread)) {
    const place = wanted ?? (await askKnowledgeDest(thread, [url.length > 120 ? `${url.slice(0, 120)}…` : url]))
    return place && analyse(thread, source, place, signal)
  }
  const text = t(
    'Ler esta página fora deste aparelho?\n\n{url}\n\nO servidor da Velmora abre o endereço, e a IA na nuvem resume a página. Nada mais desta thread sai daqui, e nada fica guardado lá.',
    { url },
  )
  if (!(await sure(text, t('Ler a página'))) || signal?.aborted) return null
  return analyse(thread, { ...source, isAgreed: true }, { scope: 'chat' }, signal)
}

/** Removes a document from a base, or all of them, and loads the base again. If that fails, the person sees why. */
const takeOut = async (base: Base, work: () => Promise<unknown>, failure: string, document?: KnowledgeDocument) => {
  try {
    await work()
    await forgetCards(base, document)
  } catch (error) {
    await tell(failure + (error as Error).message)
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
  if (!(await sure(question, t('Remover'), true))) return
  const remove = () => ask(removeDocument, { ...base, docKey: document.key })
  await takeOut(base, remove, t('Não foi possível remover o documento: '), document)
}

/** Deletes all that a thread has learnt. */
export const knowledgeClearBase = async (thread: Thread) => {
  if (!(await sure(t('Remover todo o conhecimento desta thread?'), t('Limpar base'), true))) return
  const base = ownBase(thread)
  const clear = () => (base.scope === 'device' ? knowledgeDelete([base.threadId]) : ask(clearKnowledge, base))
  await takeOut(base, clear, t('Não foi possível limpar a base: '))
}
