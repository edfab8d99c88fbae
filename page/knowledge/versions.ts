import type { KnowledgeDocument } from '../../common/knowledge'
import { sha256 } from '../../common/sha256'
import { processAIContent } from '../content/content'
import { plainText } from '../content/plain'
import { openQuestion } from '../kernel/dialog'
import { wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import type { Thread } from '../threads/thread'
import { analyse } from './analysis'
import { knownBase, loadBase, ownBase } from './bases'
import { drawsOn } from './card'
import { aboutDocument, documentRows } from './row'
import type { Place, Source } from './source'

/**
 * Asks which documents make way for new ones that have their names, of which there are so many; null when the person leaves. Where
 * several have one name, such as the contracts of two clients, only the person knows which of them is out of date.
 */
const askWhich = (there: KnowledgeDocument[], newer: string[]) =>
  openQuestion<Set<string>>(answer => {
    const namesakes = ({ name }: KnowledgeDocument) => there.filter(one => one.name === name)
    const chosen = new Set(there.filter(doc => namesakes(doc).length === 1).map(({ key }) => key))
    const choose = (doc: KnowledgeDocument) => {
      if (!chosen.delete(doc.key)) {
        const others = namesakes(doc).filter(({ key }) => chosen.has(key))
        // No new one takes two places.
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
      </span>
    </label>`
    return {
      title:
        there.length > 1
          ? t('{n} documentos com estes nomes já estão na base', { n: there.length })
          : t('Um documento com este nome já está na base'),
      body: () => html`<p class="muted">Marque o que dá lugar ao novo. Com os dois na base, as respostas podem usar o antigo.</p>
        ${documentRows(there, row)}`,
      footer: () => html`
        ${wordButton(t('Manter os dois'), () => answer(new Set()), '', '', { first: !chosen.size })}
        ${wordButton(t('Substituir'), () => answer(chosen), 'go', '', { first: true, disabled: !chosen.size })}`,
    }
  })

/** The key that the service gives a file: the same one as long as nothing in it changes. */
const keyOf = async ({ name, file }: Source) =>
  sha256(new Uint8Array(await new Blob([`${name}\n`, file!]).arrayBuffer())).slice(0, 32)

/**
 * Documents on their way into a base, each with the older one whose place it takes there: one question for all of them, and
 * none where their names are new. What the base has already is left out, unless the thread's answers don't draw on it and need
 * a card, which only whoever may change a document can have made. Null when the person leaves without an answer.
 */
export const withVersions = async (
  thread: Thread | null,
  place: Place,
  sources: Source[],
): Promise<Source[] | null> => {
  const base = place.scope === 'project' ? place : ownBase(thread!)
  // What a thread learnt on this device can't be taken apart again.
  if (base.scope === 'device') return sources
  await loadBase(base)
  const docs = knownBase(base).status?.meta?.docs ?? []
  const names = new Set(docs.map(({ name }) => name))
  const unchanged = new Map<Source, KnowledgeDocument>()
  for (const source of sources) {
    const key = names.has(source.name) ? await keyOf(source) : ''
    const doc = docs.find(one => one.key === key)
    // One that nothing was learnt of is learnt anew, by whoever may change it.
    if (doc && (doc.isLearnt || !doc.canChange)) unchanged.set(source, doc)
  }
  const stays = new Set(unchanged.values())
  const newer = sources.filter(one => !unchanged.has(one)).map(({ name }) => name)
  const there = docs.filter(one => one.canChange && newer.includes(one.name) && !stays.has(one))
  const replaced = there.length ? await askWhich(there, newer) : new Set<string>()
  if (!replaced) return null
  const isKnown = !thread || drawsOn(thread, base)
  const isLeftOut = ({ canChange }: KnowledgeDocument) => isKnown || !canChange
  const n = [...stays].filter(isLeftOut).length
  if (n) {
    const again = [...unchanged].filter(([, doc]) => isKnown && doc.canChange)
    if (again.length) {
      // Other skills or another model may find more in them.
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
    const old = there.find(({ name, key }) => name === source.name && replaced.delete(key))
    return old ? { ...source, replaces: [old.key] } : source
  })
}
