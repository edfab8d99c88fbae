import type { KnowledgeDocument, KnowledgeStatus } from '../../common/knowledge'
import { icon, rowAction } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { kbRemoveDoc } from './actions'
import type { Base } from './bases'
import { aboutDocument, documentRows } from './document-rows'
import { kbOpenDoc } from './viewer'

const documentRow = (base: Base, doc: KnowledgeDocument, question?: string) => {
  const { name, canChange } = doc
  const mark = html`<i role="img" title="Ver análise .md" aria-label="Ver análise .md">${icon('file-search')}</i>`
  return html`
    ${
      base.scope === 'device'
        ? html`<div class="grow row text" title=${name}>${aboutDocument(doc)}</div>`
        : html`<button class="grow row text" title="Abrir a análise em .md" @click=${() => kbOpenDoc(base, doc)}>${aboutDocument(doc)}${mark}</button>`
    }
    ${canChange ? rowAction('x', t('Remover da base'), name, () => kbRemoveDoc(base, doc, question)) : nothing}`
}

/** The list of a base's documents. `question` is what the person has to confirm before one is removed. */
export const documentList = (base: Base, { meta }: KnowledgeStatus, question?: string) =>
  meta?.docs.length ? documentRows(meta.docs, doc => documentRow(base, doc, question)) : nothing
