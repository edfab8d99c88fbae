import './tags-cloud.css'
import { icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { listedThreads } from '../threads/cards'
import { derivedFromThreads } from './derived-from-threads'
import { searchByTag } from './grid-filter'
import { tagCounts } from './tags'

const counts = derivedFromThreads(() => tagCounts(listedThreads()))

/** Every tag with how often it is used; one click searches it. */
export const renderTagsView = () => {
  const tags = counts()
  if (!tags.length) {
    return html`<div class="empty">
      ${icon('tag')}
      <h2>Nenhuma tag ainda.</h2>
      <p>Adicione tags às suas threads para organizá-las.</p>
    </div>`
  }
  return html`<div class="wraps tag-cloud">
    ${tags.map(
      ([tag, count]) =>
        html`<button class="chip" @click=${() => searchByTag(tag)}>${icon('tag')}<span class="cut">${tag}</span><small>${count}</small></button>`,
    )}
  </div>`
}
