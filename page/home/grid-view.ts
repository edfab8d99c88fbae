import './grid.css'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { icon, spinner, wordButton } from '../kernel/icon'
import { fmtDateTime, t } from '../kernel/language'
import { whenNear } from '../kernel/long-lists'
import { html, redraw } from '../kernel/markup'
import { screens } from '../kernel/screen'
import { services } from '../kernel/services'
import { deviceState, state } from '../kernel/state'
import { dateOf, type ListedThread, lastLogOf } from '../threads/cards'
import { continueThread, openNewThread } from '../threads/open'
import { logText } from '../threads/thread'
import { addBackEntry } from './back'
import { renderThreadCard } from './card'
import { cardsHeightStyle } from './card-lines'
import { derivedFromThreads } from './derived-from-threads'
import { getFilteredThreads, shownFilter } from './grid'
import { type Drawer, threadDrawers } from './grid-drawers'
import { gridScroll, gridTitle, gridViewTitle } from './grid-filter'
import { enterOpenChat, openChat } from './open-chat'
import { searchField } from './search-field'
import { renderTagsView } from './tags-cloud'
import { threadStats } from './thread-stats'

// Formatting the first date takes a browser as long as drawing a screen full of cards. This does it while threads are being read.
requestIdleCallback(() => fmtDateTime(Date.now()))

/** Drawers that the person closed, in every view, until the page reloads. */
const moduleState = deviceState({ collapsedDrawers: new Set<string>() })

const toggleDrawer = (key: string) => {
  if (!moduleState.collapsedDrawers.delete(key)) moduleState.collapsedDrawers.add(key)
  redraw()
}

/** How many cards a drawer without a name holds. */
const CARDS_PER_DRAWER = 120

/** The threads of the grid in their drawers. Search results, favourites and archived threads are in drawers without names. */
const currentDrawers = (): Drawer[] => {
  const threads = getFilteredThreads()
  if (!state.currentSearch && (state.currentFilter === 'active' || state.currentFilter === 'folder')) {
    return threadDrawers(threads)
  }
  const parts = Array.from({ length: Math.ceil(threads.length / CARDS_PER_DRAWER) }, (_, at) =>
    threads.slice(at * CARDS_PER_DRAWER, (at + 1) * CARDS_PER_DRAWER),
  )
  return parts.map((group, order) => ({ key: '', name: '', order, threads: group }))
}

const filterValues = () => [
  shownFilter(),
  state.currentFolder,
  state.currentSearch,
  state.currentSearch && state.searchScope,
]
const cachedDrawers = derivedFromThreads(currentDrawers, filterValues)

let lastDrawers: { drawers: Drawer[]; filterKey: string } | null = null

/** The drawers to show. They stay the same while somebody edits a card, so that no card moves. */
const drawersNow = () => {
  const edited = document.activeElement?.matches('.card :is(input, select, .tag-text)')
  const filterKey = JSON.stringify(filterValues())
  if (!edited || lastDrawers?.filterKey !== filterKey) lastDrawers = { drawers: cachedDrawers(), filterKey }
  return lastDrawers.drawers
}

/** How many cards are drawn together: whole rows, whether the grid has one, two, three or four columns. */
const CARDS_PER_BLOCK = 12

/** Roughly how many cards fit into the window. Only these are in the page's first drawing; others follow once they are near. */
let fittingCards = CARDS_PER_BLOCK
const countFittingCards = () => {
  const { clientWidth = 0, clientHeight = 0 } = document.querySelector('.main') ?? {}
  const columns = Math.min(4, Math.max(1, Math.floor(clientWidth / 343)))
  // The last thread and a drawer's name take some room above the cards.
  fittingCards = columns * Math.ceil(Math.max(1, clientHeight - 160) / 133)
}

const newThreadTile = () => html`<button class="card new" title="Nova thread" @click=${() => openNewThread()}>
  ${icon('plus')}Nova thread
</button>`

const blocks = (threads: ListedThread[], countBefore: number, tile: unknown) => {
  const rows = []
  for (let at = 0; at < threads.length; at += CARDS_PER_BLOCK) {
    const group = threads.slice(at, at + CARDS_PER_BLOCK)
    const isLast = at + CARDS_PER_BLOCK >= threads.length
    rows.push(
      html`<div
        class="cards"
        style=${cardsHeightStyle(group, isLast && !!tile)}
        ${whenNear(
          () => html`${repeat(group, thread => thread.id, renderThreadCard)}${isLast ? tile : ''}`,
          countBefore + at < fittingCards,
        )}
      ></div>`,
    )
  }
  return rows
}

const drawer = (group: Drawer, countBefore: number) => {
  const { key, threads } = group
  const open = !moduleState.collapsedDrawers.has(key)
  const head = () => html`<h2>
    <button class="row soft minor" aria-expanded=${open} @click=${() => toggleDrawer(key)}>
      ${icon(open ? 'chevron-down' : 'chevron-right')}${group.name} <span>${threads.length}</span>
    </button>
  </h2>`
  const tile = key && countBefore === 0 ? newThreadTile() : ''
  return html`<section
    class="drawer ${key ? 'dated' : ''}"
    style="--head: ${key ? 40 : 0}px; ${cardsHeightStyle(open ? threads : [], open && !!tile)}"
    ${whenNear(() => html`${key ? head() : ''} ${open ? blocks(threads, countBefore, tile) : ''}`, countBefore < fittingCards)}
  ></section>`
}

const EMPTY = {
  archived: ['archive', 'Nada arquivado por aqui', 'Quando você arquivar uma thread, ela aparece aqui.'],
  favorites: ['heart', 'Suas favoritas vão morar aqui', 'Toque no coração de uma thread pra guardá-la aqui.'],
  active: [
    'message-circle-more',
    'Bora começar sua primeira conversa?',
    'Crie uma thread pra conversar com a IA, gerar imagens ou brainstormar junto com o time.',
  ],
  search: ['search', 'Não achei nada com isso', ''],
} as const

const emptyState = () => {
  const { currentSearch: search } = state
  const filter = shownFilter()
  const isApart = filter === 'archived' || filter === 'favorites'
  const [picture, title, text] = isApart ? EMPTY[filter] : search ? EMPTY.search : EMPTY.active
  return html`<div class="empty">
    ${icon(picture)}
    <h2>${t(title)}</h2>
    <p>${search ? html`Nenhuma thread para <b>"${search}"</b>. Tenta outra busca?` : t(text)}</p>
    ${
      isApart || search
        ? ''
        : wordButton(
            filter === 'folder' ? t('Nova thread neste projeto') : t('Criar minha primeira thread'),
            () => openNewThread(),
            'go',
            'plus',
          )
    }
  </div>`
}

/** Shows while threads are being read or come from the cloud: the one that the person is looking for may be among them. */
const readingNotice = () => html`<p class="row muted" role="status">${spinner()}Lendo suas conversas…</p>`

const cards = () => {
  if (state.currentFilter === 'tags' && !state.currentSearch) return renderTagsView()
  const drawers = drawersNow()
  if (!document.querySelector('.cards > .card')) countFittingCards()
  if (state.currentSearch && state.cards.length)
    return html`${readingNotice()} ${drawers.map(group => drawer(group, 0))}`
  if (!drawers.length) return services.sync?.isArriving() ? readingNotice() : emptyState()
  let countBefore = 0
  // With keys, a new drawer doesn't take over the element of another one, in which `whenNear` may have drawn many more cards.
  return repeat(
    drawers,
    ({ key, order }) => key || order,
    group => {
      const view = drawer(group, countBefore)
      countBefore += group.threads.length
      return view
    },
  )
}

/** The thread with the newest message, with a button that leads back to it. */
const renderLastThreadSummary = () => {
  const thread = threadStats().recent[0]
  if (!thread) return html`<p class="ready">Tudo pronto pra começar! Que tal criar sua primeira thread?</p>`
  const last = lastLogOf(thread)
  return html`<section class="row continue" id="lastThreadSummary">
    ${icon('clock')}
    <div class="grow">
      <strong class="cut">${thread.title}</strong>
      <div class="muted">Última ação: ${last ? logText(last) : t('Nenhuma ação recente')} · ${fmtDateTime(dateOf(thread))}</div>
    </div>
    <button class="btn" aria-label="${t('Continuar')}: ${thread.title}" @click=${() => continueThread(thread.id)}>Continuar</button>
  </section>`
}

/** Restores the scroll position when the grid shows again. */
const restoreScroll = (element?: Element) => element && queueMicrotask(() => element.scrollTo(0, gridScroll.top))

screens.add({
  name: 'grid',
  enter: enterOpenChat,
  leave: addBackEntry,
  right: openChat,
  rightButton: { icon: 'message-circle', label: 'Chat aberto' },
  top: () => html`<h1 class="wide cut" id="gridTitle">${gridTitle()}</h1>${state.searchFloats ? '' : searchField()}`,
  main: () => html`<div
    class="scroller"
    ${ref(restoreScroll)}
    @scroll=${(event: Event) => {
      gridScroll.top = (event.currentTarget as Element).scrollTop
    }}
    @focusout=${() => redraw()}
    @click=${() => redraw()}
  >
    <div class="grid-view" id="gridView">
      ${renderLastThreadSummary()}
      <h1 class="mobile-only" id="gridViewTitle">${gridViewTitle()}</h1>
      <div id="threadGrid">${cards()}</div>
    </div>
  </div>`,
})
