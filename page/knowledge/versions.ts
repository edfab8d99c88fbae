import type { KnowledgeDocument } from '../../common/knowledge'
import { openQuestion } from '../kernel/dialog'
import { wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { type Base, knownBase, loadBase } from './bases'
import { aboutDocument, documentRows } from './row'
import type { Source } from './source'

/** Asks whether new documents take the place of those that have their names; null when the person leaves. */
const askWhether = (there: KnowledgeDocument[]) =>
  openQuestion<boolean>(answer => ({
    title:
      there.length > 1
        ? t('{n} documentos com estes nomes já estão na base', { n: there.length })
        : t('Um documento com este nome já está na base'),
    body: () => html`<p class="muted">Com os dois na base, as respostas podem usar o antigo.</p>
        ${documentRows(there, doc => html`<div class="grow row text" title=${doc.name}>${aboutDocument(doc)}</div>`)}`,
    footer: () => html`
        ${wordButton(t('Manter os dois'), () => answer(false))}
        <button class="btn go" autofocus @click=${() => answer(true)}>Substituir</button>`,
  }))

/**
 * Documents on their way into a base, with the older ones that they replace there: one question for all of them, and none
 * where their names are new. Null when the person leaves without an answer.
 */
export const withVersions = async (base: Base, sources: Source[]): Promise<Source[] | null> => {
  // What a thread learnt on this device can't be taken apart again.
  if (base.scope === 'device') return sources
  await loadBase(base)
  const names = new Set(sources.map(({ name }) => name))
  const there = knownBase(base).status?.meta?.docs.filter(({ name, canChange }) => canChange && names.has(name)) ?? []
  const replaces = there.length > 0 && (await askWhether(there))
  if (replaces === null) return null
  if (!replaces) return sources
  return sources.map(source => ({
    ...source,
    replaces: there.filter(({ name }) => name === source.name).map(({ key }) => key),
  }))
}
