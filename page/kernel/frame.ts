import './frame.css'
import { dialogs, emitOverlayOpen } from './dialog'
import { icon, iconButton } from './icon'
import { t } from './language'
import { readLocal, removeLocal, writeLocal } from './local-storage'
import { html, redraw } from './markup'
import { newResizer } from './resizer'
import { screens } from './screen'
import { deviceState, state } from './state'
import { newTable, type Piece, pieces } from './table'

declare module './state' {
  interface State {
    /** In the narrow layout: which side panel is open over the centre. */
    drawer: '' | 'left' | 'right'
  }
}
const PANEL = 'velmora-right-panel'
/** `panel` is 'closed' if the person has closed the right panel of a wide window. */
const moduleState = deviceState({ drawer: '', panel: readLocal(PANEL) })

/** Parts of the frame that several features fill. */
export const frame = {
  side: newTable<Piece>(),
  sideFoot: newTable<Piece>(),
  corner: newTable<Piece>(),
  /** Marks on the menu button, which opens the sidebar in the narrow layout: something in there needs attention. */
  menu: newTable<Piece>(),
  /** Covers the whole window, as the sign-in does. While one of these draws something, the frame behind it is inert. */
  cover: newTable<Piece>(),
  /** Floats over the frame, as a notice does. The frame stays usable. */
  float: newTable<Piece>(),
  /** Like `float`, but usable while a dialog is open, too. */
  beside: newTable<Piece>(),
}

const rightEdge = newResizer({
  key: 'velmora-w-right',
  panel: '.right',
  property: '--right-width',
  defaultWidth: 420,
  least: 240,
  most: 820,
})
// Earlier versions let people resize the sidebar too.
removeLocal('velmora-w-sidebar')

const showsPanel = () => moduleState.panel !== 'closed'

const togglePanel = () => {
  if (isMobileLayout()) return openRightDrawer()
  moduleState.panel = showsPanel() ? 'closed' : 'open'
  writeLocal(PANEL, moduleState.panel)
  redraw()
}

const narrow = matchMedia('(max-width: 1024px)')
export const isMobileLayout = () => narrow.matches
const phone = matchMedia('(max-width: 560px)')
export const isPhone = () => phone.matches
// Turning a device can change its layout.
for (const layout of [narrow, phone]) {
  layout.addEventListener('change', () => {
    state.drawer = ''
    redraw()
  })
}

/** Where the focus was when a drawer opened. */
let opener: HTMLElement | null = null

const openDrawer = (side: 'left' | 'right') => {
  if (!isMobileLayout()) return
  opener = document.activeElement as HTMLElement | null
  state.drawer = side
  emitOverlayOpen()
  redraw(() => document.querySelector<HTMLElement>(side === 'left' ? '.side' : '.right')?.focus())
}
export const openLeftDrawer = () => openDrawer('left')
export const openRightDrawer = () => openDrawer('right')
export const closeDrawers = () => {
  if (!state.drawer) return
  state.drawer = ''
  redraw()
}
const leaveDrawer = () => {
  closeDrawers()
  redraw(() => opener?.focus())
}
addEventListener('keydown', event => {
  if (event.key === 'Escape' && state.drawer && !document.querySelector('dialog[open]')) leaveDrawer()
})

export const brand = (size = '', version?: string) =>
  html`<div class="row logo ${size}">
    <i>${icon('message-circle')}</i><span>Vel<b>mora</b></span>
    ${version && html`<small class="faint" id="appVersaoLabel">${`v${version}`}</small>`}
  </div>`

/** The page as a whole. */
export const page = () => {
  const screen = screens.get(state.view)
  const right = screen?.right && (isMobileLayout() || showsPanel()) ? screen.right : undefined
  const beside = screen?.beside?.()
  const panel = right || beside
  const panelLabel = t(screen?.rightButton?.label ?? (isMobileLayout() ? 'Abrir painel' : 'Painel da direita'))
  // Empty pieces stay in the list: without them, lit-html would recreate the others whenever one comes or goes.
  const cover = pieces(frame.cover)
  return html`
    <div class="app ${screen?.look ?? ''} ${panel ? '' : 'two'} ${state.drawer && `${state.drawer}-open`}" style=${rightEdge.style()} ?inert=${cover.some(Boolean)}>
      <nav
        class="side"
        tabindex="-1"
        aria-label="Velmora"
        @click=${(event: Event) => (event.target as Element).closest('.nav:not(.stays), .folder-item') && closeDrawers()}
      >
        ${
          screen?.side?.() ??
          html`${brand('', window.velmoraDesktop?.version)} ${pieces(frame.side)}
            <div class="grow"></div>
            ${pieces(frame.sideFoot)}`
        }
      </nav>
      <header class="row top" ?inert=${!!state.drawer}>
        <button class="icon mobile-only" title="Abrir menu" aria-label="Abrir menu" @click=${openLeftDrawer}>
          ${icon('menu')}${pieces(frame.menu)}
        </button>
        ${screen?.top()}
        <div class="row corner">
          ${
            screen?.right &&
            iconButton(screen.rightButton?.icon ?? 'panel-right', panelLabel, togglePanel, {
              expanded: !!right && !isMobileLayout(),
            })
          }
          ${screen?.isCornerHidden ? '' : pieces(frame.corner)}
        </div>
      </header>
      <main class="main" ?inert=${!!state.drawer}>${screen?.main()}</main>
      ${panel && html`${right && rightEdge.view()}<aside class="right" tabindex="-1">${right ? right() : beside}</aside>`}
      ${state.drawer && html`<div class="dim" @click=${leaveDrawer}></div>`}
    </div>
    ${pieces(frame.float)} ${cover} ${dialogs(pieces(frame.beside))}`
}
