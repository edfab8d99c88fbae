import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { EDITABLE } from '../kernel/old-browsers'
import { ownState } from '../kernel/state'
import { tagThread } from '../threads/actions'
import type { Listed } from '../threads/cards'
import { typed } from './card-fields'
import { alongRow } from './card-ways'

/** The thread whose card has one chip more than tags: the new one, until the person leaves it. */
const own = ownState('cardTags', () => ({ tagAddedTo: null as number | null }))

/** The tags that each card shows. Those that come while somebody types in one of them wait until they have left it. */
const shown = new WeakMap<Listed, string[]>()

const tagsOn = (thread: Listed) => {
  const known = shown.get(thread)
  if (known && document.activeElement?.matches(`#cardTags-${thread.id} .tag-text`)) return known
  const tags = [...thread.tags]
  shown.set(thread, tags)
  return tags
}

const rowOf = (event: Event) => (event.target as Element).closest<HTMLElement>('.tags-container')!

/** The row's chips, as they read now, become the thread's tags. */
const syncTagsFromCard = (thread: Listed, row: HTMLElement, without?: Element | null) => {
  const known = shown.get(thread)!
  const chips = [...row.querySelectorAll('.tag-text')].filter(chip => chip !== without)
  const tags = chips.map(chip => chip.textContent!.trim().replace(/\s+/g, ' ')).filter(Boolean)
  own.tagAddedTo = null
  redraw()
  if (tags.join('\n') === known.join('\n')) return
  shown.set(thread, tags)
  void tagThread(thread.id, tags, known)
}

const addTagToCard = ({ id }: Listed, row: HTMLElement) => {
  own.tagAddedTo = id
  redraw(() => {
    const chip = [...row.querySelectorAll<HTMLElement>('.tag-text')].at(-1)
    chip?.focus()
  })
}

/** A row that nobody is at begins with its first tag, however far it was moved. */
const backToFirst = (event: Event) => {
  const row = event.currentTarget as HTMLElement
  if (!row.matches(':hover, :focus-within')) row.querySelector('.tag-list')!.scrollLeft = 0
}

/** Enter goes on to the next tag; Escape leaves this one as it was, or takes it away when it is new. */
const handleTagKey = (thread: Listed, tag: string | undefined, event: KeyboardEvent) => {
  if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
  event.preventDefault()
  const row = rowOf(event)
  const chip = event.target as HTMLElement
  if (event.key === 'Escape') chip.textContent = tag ?? ''
  chip.blur()
  if (event.key === 'Enter') addTagToCard(thread, row)
}

/** `tag` is undefined for the new one. Whoever uses the keyboard takes a tag away by emptying it. */
const chip = (
  thread: Listed,
  tag: string | undefined,
  isStop: boolean,
) => html`<span class="tag chip" data-thread-id=${thread.id}>
  <span
    class="tag-text"
    role="textbox"
    aria-label="Tag"
    tabindex=${isStop ? 0 : -1}
    contenteditable=${EDITABLE}
    .textContent=${typed(tag ?? t('nova tag'))}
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
      // By the second click of a double one, the next tag stands here.
      if (event.detail > 1) return
      syncTagsFromCard(thread, rowOf(event), (event.currentTarget as Element).previousElementSibling)
    }}
  >–</button>
</span>`

/** The tags of a card, edited where they stand, behind what else stands in their row. The first of all is a stop of the Tab key. */
export const cardTags = (thread: Listed, first: unknown) => {
  const { id } = thread
  const tags: (string | undefined)[] = tagsOn(thread)
  // In one list, the new chip stays the same element as it becomes a tag, which happens in the middle of a click on its button.
  const chips = own.tagAddedTo === id ? [...tags, undefined] : tags
  return html`<div
    class="row tags-container"
    id="cardTags-${id}"
    @keydown=${alongRow}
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
