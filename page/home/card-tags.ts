import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { EDITABLE } from '../kernel/old-browsers'
import { ownState } from '../kernel/state'
import { tagThread } from '../threads/actions'
import type { ListedThread } from '../threads/cards'
import { editableText } from './card-fields'
import { focusAlongRow } from './card-keys'

/** The thread whose card has an extra chip for a new tag, until the person leaves the chip. */
const moduleState = ownState('cardTags', () => ({ tagAddedTo: null as number | null }))

/** The tags that each card shows. While somebody edits one of them, changes from elsewhere have to wait. */
const shown = new WeakMap<ListedThread, string[]>()

const tagsOn = (thread: ListedThread) => {
  const edited = shown.get(thread)
  if (edited && document.activeElement?.matches(`#cardTags-${thread.id} .tag-text`)) return edited
  const tags = [...thread.tags]
  shown.set(thread, tags)
  return tags
}

const rowOf = (event: Event) => (event.target as Element).closest<HTMLElement>('.tags-container')!

/** Stores what the chips of a row say as the tags of the thread. */
const syncTagsFromCard = (thread: ListedThread, row: HTMLElement, without?: Element | null) => {
  const before = shown.get(thread)!
  const chips = [...row.querySelectorAll('.tag-text')].filter(chip => chip !== without)
  const tags = chips.map(chip => chip.textContent!.trim().replace(/\s+/g, ' ')).filter(Boolean)
  moduleState.tagAddedTo = null
  redraw()
  if (tags.join('\n') === before.join('\n')) return
  shown.set(thread, tags)
  void tagThread(thread.id, tags, before)
}

const addTagToCard = ({ id }: ListedThread, row: HTMLElement) => {
  moduleState.tagAddedTo = id
  redraw(() => {
    const chip = [...row.querySelectorAll<HTMLElement>('.tag-text')].at(-1)
    chip?.focus()
  })
}

/** Scrolls a row back to its first tag, once neither the pointer nor the focus is in it. */
const backToFirst = (event: Event) => {
  const row = event.currentTarget as HTMLElement
  if (!row.matches(':hover, :focus-within')) row.querySelector('.tag-list')!.scrollLeft = 0
}

/** Enter saves the tag and adds a new one. Escape restores it, or removes it if it is new. */
const handleTagKey = (thread: ListedThread, tag: string | undefined, event: KeyboardEvent) => {
  if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
  event.preventDefault()
  const row = rowOf(event)
  const chip = event.target as HTMLElement
  if (event.key === 'Escape') chip.textContent = tag ?? ''
  chip.blur()
  if (event.key === 'Enter') addTagToCard(thread, row)
}

/** The chip of a tag; `tag` is undefined for a new one. By keyboard, a tag is removed by clearing its text. */
const chip = (
  thread: ListedThread,
  tag: string | undefined,
  isTabStop: boolean,
) => html`<span class="tag chip" data-thread-id=${thread.id}>
  <span
    class="tag-text"
    role="textbox"
    aria-label="Tag"
    tabindex=${isTabStop ? 0 : -1}
    contenteditable=${EDITABLE}
    .textContent=${editableText(tag ?? t('nova tag'))}
    @focus=${(event: Event) => getSelection()!.selectAllChildren(event.target as Element)}
    @keydown=${(event: KeyboardEvent) => handleTagKey(thread, tag, event)}
    @blur=${(event: Event) => syncTagsFromCard(thread, rowOf(event))}
  ></span>
  <button
    class="delete-tag"
    tabindex="-1"
    title="Remover tag"
    aria-label="${t('Remover tag')}: ${tag ?? t('nova tag')}"
    @click=${(event: MouseEvent) => {
      // At the second click of a double click, the next tag is in this place.
      if (event.detail > 1) return
      syncTagsFromCard(thread, rowOf(event), (event.currentTarget as Element).previousElementSibling)
    }}
  >–</button>
</span>`

/** The tags of a card, edited in place, behind the chip `first`, if there is one. The Tab key stops only at the first chip. */
export const cardTags = (thread: ListedThread, first: unknown) => {
  const { id } = thread
  const tags: (string | undefined)[] = tagsOn(thread)
  // In one list with the others, the new chip keeps its element when it becomes a tag, perhaps in the middle of a click.
  const chips = moduleState.tagAddedTo === id ? [...tags, undefined] : tags
  return html`<div
    class="row tags-container"
    id="cardTags-${id}"
    @keydown=${focusAlongRow}
    @focusout=${backToFirst}
    @mouseleave=${backToFirst}
  >
    <div class="tag-list" tabindex="-1">${first} ${chips.map((tag, at) => chip(thread, tag, !first && !at))}</div>
    <button
      class="chip add add-tag-btn"
      tabindex=${first || chips.length ? -1 : 0}
      title="Adicionar tag"
      aria-label="${t('Adicionar tag')}: ${thread.title}"
      @click=${(event: Event) => addTagToCard(thread, rowOf(event))}
    >${icon('plus')}</button>
  </div>`
}
