import './documents.css'
import type { KnowledgeDocument, KnowledgeStatus } from '../../common/knowledge'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { kbRemoveDoc } from './actions'
import type { Base } from './bases'
import { sizeText } from './files'
import { kbOpenDoc } from './viewer'

const documentRow = (base: Base, doc: KnowledgeDocument) => {
  const { name, size, canChange } = doc
  const about = html`${icon('file-text')}<span class="cut">${name}</span><small>${sizeText(size)}</small>`
  return html`<li class="kb-doc">
    ${
      base.scope === 'device'
        ? html`<div class="text" title=${name}>${about}</div>`
        : html`<button class="text" title="Abrir a análise em .md" @click=${() => kbOpenDoc(base, doc)}>${about}</button>`
    }
    ${
      canChange
        ? html`<button
            class="icon"
            title="Remover da base"
            aria-label=${`${t('Remover da base')}: ${name}`}
            @click=${() => kbRemoveDoc(base, doc)}
          >${icon('x')}</button>`
        : nothing
    }
  </li>`
}

/** The documents of a base. */
export const documentList = (base: Base, { meta }: KnowledgeStatus) =>
  meta?.docs.length ? html`<ul class="kb-docs">${meta.docs.map(doc => documentRow(base, doc))}</ul>` : nothing
