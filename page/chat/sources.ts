import './sources.css'
import { openDialog } from '../kernel/dialog'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import type { ChatMessage } from '../threads/message'

/** Shows the web pages that a reply is based on. */
export const openSourcesView = ({ sources }: ChatMessage) => {
  if (!sources?.length) return
  openDialog({
    title: t('Fontes consultadas na web'),
    look: 'sources-modal',
    body: () => html`<ol class="sources-list">
        ${sources.map(
          ({ title, url = '' }, at) => html`<li>
            <a class="src-title" href=${/^https?:\/\//i.test(url) ? url : '#'} target="_blank" rel="noopener noreferrer"
              ><span class="src-num">[${at + 1}]</span> ${title || url || t('fonte')}</a
            >
            <div class="fine src-url cut">${url}</div>
          </li>`,
        )}
      </ol>
      <p class="fine sources-note">
        A IA consultou estas páginas para responder. Confira na fonte se a informação for crítica.
      </p>`,
  })
}
