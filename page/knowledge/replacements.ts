import { type KnowledgeDocument, removeDocument } from '../../common/knowledge'
import { sha256 } from '../../common/sha256'
import { callService } from '../account/call-service'
import { processAIContent } from '../content/content'
import { plainText } from '../content/plain'
import { openQuestion } from '../kernel/dialog'
import { wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/toast'
import type { Thread } from '../threads/thread'
import { analyse } from './analysis'
import { knownBase, loadBase, ownBase } from './bases'
import { hideRemovedCards, isBaseUsed } from './card'
import { aboutDocument, documentRows } from './document-rows'
import type { AnalysisSource, Destination } from './source'

/**
 * Asks which documents (`existing`) are replaced by new ones of the same names (`newer`). Null if the person cancels. If several
 * have one name, such as the contracts of two clients, only the person knows which of them is out of date.
 */
const askReplaced = (existing: KnowledgeDocument[], newer: string[]) =>
  openQuestion<Set<string>>(answer => {
    const namesakes = ({ name }: KnowledgeDocument) => existing.filter(one => one.name === name)
    const chosen = new Set(existing.filter(doc => namesakes(doc).length === 1).map(({ key }) => key))
    const choose = (doc: KnowledgeDocument) => {
      if (!chosen.delete(doc.key)) {
        const others = namesakes(doc).filter(({ key }) => chosen.has(key))
        // Each new document replaces at most one.
        if (others.length === newer.filter(name => name === doc.name).length) chosen.delete(others[0].key)
        chosen.add(doc.key)
      }
      redraw()
    }
    const row = (doc: KnowledgeDocument) => html`<label class="grow row text">
      <input type="checkbox" .checked=${chosen.has(doc.key)} @change=${() => choose(doc)} />
      <span class="grow">
        <span class="row">${aboutDocument(doc)}</span>
        <span class="says faint">${plainText(processAIContent(doc.resumo))}</span>
        ${doc.isRevised ? html`<span class="minor says-warn">Alguém editou a análise deste documento. Se ele for substituído, esse texto se perde.</span>` : ''}
      </span>
    </label>`
    return {
      title:
        existing.length > 1
          ? t('{n} documentos com estes nomes já estão na base', { n: existing.length })
          : t('Um documento com este nome já está na base'),
      isReadOut: true,
      body: () => html`<p class="muted">Marque o que dá lugar ao novo. Com os dois na base, as respostas podem usar o antigo.</p>
        ${documentRows(existing, row)}`,
      footer: () => html`
        ${wordButton(t('Manter os dois'), () => answer(new Set()), '', '', { autofocus: !chosen.size })}
        ${wordButton(t('Substituir'), () => answer(chosen), 'go', '', { autofocus: true, disabled: !chosen.size })}`,
    }
  })

/** The key that the service gives a document. It depends only on the name and the content. */
const keyOf = async ({ name, file }: AnalysisSource) =>
  sha256(new Uint8Array(await new Blob([`${name}\n`, file!]).arrayBuffer())).slice(0, 32)

/** Documents with comparable names. In those that a Mac wrote, the accents of "relatório" may be characters of their own. */
const withComposedNames = <Named extends { name: string }>(documents: Named[]) =>
  documents.map(one => ({ ...one, name: one.name.normalize() }))

/**
 * Adds to new documents which older ones they replace in the base. One question asks that for all; there is none if their names
 * are new. Documents that the base already has unchanged are left out. If the thread's answers don't use the base, though, they
 * are analysed again for their card, provided that the person may change them. Null if the person cancels.
 */
export const withReplacements = async (
  thread: Thread | null,
  place: Destination,
  given: AnalysisSource[],
): Promise<AnalysisSource[] | null> => {
  const sources = withComposedNames(given)
  const base = place.scope === 'project' ? place : ownBase(thread!)
  // In a graph on this device, single documents can't be replaced.
  if (base.scope === 'device') return sources
  await loadBase(base)
  const stored = knownBase(base).status?.meta?.docs ?? []
  const docs = withComposedNames(stored)
  const unchanged = new Map<AnalysisSource, KnowledgeDocument>()
  for (const source of sources) {
    // The base may have the name as a Mac wrote it, and the key is made from that.
    for (const name of new Set(stored.map(doc => doc.name).filter(name => name.normalize() === source.name))) {
      const key = await keyOf({ ...source, name })
      const doc = docs.find(one => one.key === key)
      // A document without a summary is analysed again, as nothing was learnt from it, but only by people who may change it.
      if (!doc || (!(doc.isLearnt ?? doc.resumo) && doc.canChange)) continue
      source.name = name
      unchanged.set(source, doc)
    }
  }
  const unchangedDocs = new Set(unchanged.values())
  const newer = sources.filter(one => !unchanged.has(one)).map(({ name }) => name)
  const replaceable = docs.filter(one => one.canChange && newer.includes(one.name) && !unchangedDocs.has(one))
  const replaced = replaceable.length ? await askReplaced(replaceable, newer) : new Set<string>()
  if (!replaced) return null
  const isUsed = !thread || isBaseUsed(thread, base)
  const isLeftOut = ({ canChange }: KnowledgeDocument) => isUsed || !canChange
  const n = [...unchangedDocs].filter(isLeftOut).length
  if (n) {
    const again = [...unchanged].filter(([, doc]) => isUsed && doc.canChange)
    if (again.length) {
      // With other skills or another model, a new analysis may find more.
      coopToast(
        t('Documentos que já estavam na base, sem mudanças: {n}. Toque aqui para analisar de novo.', { n }),
        () => {
          for (const [source] of again) void analyse(thread, source, place)
        },
      )
    } else coopToast(t('Documentos que já estavam na base, sem mudanças: {n}.', { n }))
  }
  return sources.flatMap(source => {
    const same = unchanged.get(source)
    if (same) return isLeftOut(same) ? [] : source
    const old = replaceable.find(({ name, key }) => name === source.name && replaced.delete(key))
    return old ? { ...source, replaces: [old.key] } : source
  })
}

/**
 * Copies documents to a project by `copy`, after asking which older ones of the same names they replace there. Resolves to null if
 * the person cancels.
 */
export const copyToProject = async <Result>(
  projectId: string,
  given: KnowledgeDocument[],
  copy: () => Promise<Result>,
): Promise<Result | null> => {
  const base = { scope: 'project', projectId } as const
  await loadBase(base)
  const copied = withComposedNames(given)
  const docs = () => withComposedNames(knownBase(base).status?.meta?.docs ?? [])
  const isIn = (list: KnowledgeDocument[], { key }: KnowledgeDocument) => list.some(one => one.key === key)
  const before = docs()
  const added = copied.filter(one => !isIn(before, one))
  // The project may have a newer version than the copied one.
  const isOlder = (old: KnowledgeDocument) => added.some(({ name, date }) => name === old.name && date > old.date)
  const replaceable = before.filter(one => one.canChange && isOlder(one) && !isIn(copied, one))
  const names = added.map(({ name }) => name)
  const replaced = replaceable.length ? await askReplaced(replaceable, names) : new Set<string>()
  if (!replaced) return null
  const result = await copy()
  if (replaced.size) await loadBase(base)
  // The newer one may have been removed while the question was open. Then the project keeps the old one.
  const after = docs()
  const hasNewer = ({ name }: KnowledgeDocument) => after.some(one => one.name === name && isIn(copied, one))
  for (const one of replaceable.filter(old => replaced.has(old.key) && hasNewer(old))) {
    await callService(removeDocument, { ...base, docKey: one.key })
    await hideRemovedCards(base, one)
  }
  return result
}
