import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'
import { typed } from './card-field'

/** The thread that has one chip more than tags: the new one, until the person leaves it. */
let adding: Thread | null = null

const rowOf = (event: Event) => (event.target as Element).closest<HTMLElement>('.tags-container')!

/** The row's chips, as they read now, become the thread's tags. */
const syncTagsFromCard = (thread: Thread, row: HTMLElement, without?: Element | null) => {
  const chips = [...row.querySelectorAll('.tag-text')].filter(chip => chip !== without)
  const tags = chips.map(chip => chip.textContent!.trim().replace(/\s+/g, ' ')).filter(Boolean)
  adding = null
  redraw()
  if (tags.join('\n') === thread.tags.join('\n')) return
  thread.tags = tags
  void saveThread(thread)
}

const addTagToCard = (thread: Thread, row: HTMLElement) => {
  adding = thread
  redraw(() => {
    const chip = [...row.querySelectorAll<HTMLElement>('.tag-text')].at(-1)
    if (!chip) return
    chip.focus()
    getSelection()?.selectAllChildren(chip)
  })
}

const handleTagKey = (thread: Thread, event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.isComposing) return
  event.preventDefault()
  const row = rowOf(event)
  ;(event.target as HTMLElement).blur()
  addTagToCard(thread, row)
}

/** The tags of a card, edited where they stand. */
export const cardTags = (thread: Thread) => html`<div class="tags-container" id="cardTags-${thread.id}">
  ${(adding === thread ? [...thread.tags, t('nova tag')] : thread.tags).map(
    tag => html`<span class="tag chip" data-thread-id=${thread.id}>
      <span
        class="tag-text"
        role="textbox"
        aria-label="Tag"
        contenteditable="plaintext-only"
        .textContent=${typed(tag)}
        @keydown=${(event: KeyboardEvent) => handleTagKey(thread, event)}
        @blur=${(event: Event) => syncTagsFromCard(thread, rowOf(event))}
      ></span>
      <button
        class="delete-tag"
        title="Remover tag"
        aria-label="Remover tag"
        @click=${(event: MouseEvent) => {
          // By the second click of a double one, the next tag stands here.
          if (event.detail > 1) return
          syncTagsFromCard(thread, rowOf(event), (event.currentTarget as Element).previousElementSibling)
        }}
      >–</button>
    </span>`,
  )}
  <button
    class="chip add add-tag-btn"
    title="Adicionar tag"
    aria-label="Adicionar tag"
    @click=${(event: Event) => addTagToCard(thread, rowOf(event))}
  >${icon('plus')}</button>
</div>`
