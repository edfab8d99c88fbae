import { closeDrawers, isMobileLayout, openLeftDrawer, openRightDrawer } from './frame'
import { state } from './state'

/** How close to the edge of the window a swipe has to start to open a drawer, in px. */
const EDGE = 28
const MIN_SWIPE_PX = 60
/** From this much vertical movement on, in px, a swipe may be meant as scrolling. */
const MAX_DRIFT_PX = 40

let from: { x: number; y: number; edge: '' | 'left' | 'right' } | null = null

const edgeAt = (x: number) => (x <= EDGE ? 'left' : innerWidth - x <= EDGE ? 'right' : '')

addEventListener(
  'touchstart',
  ({ touches: [{ clientX: x, clientY: y }] }) => {
    const isBlocked = document.querySelector('dialog[open], .app[inert]')
    from = isMobileLayout() && !isBlocked ? { x, y, edge: state.drawer ? '' : edgeAt(x) } : null
  },
  { passive: true },
)

addEventListener(
  'touchend',
  ({ changedTouches: [{ clientX, clientY }] }) => {
    if (!from || !isMobileLayout()) return
    const { x, y, edge } = from
    from = null
    const [dx, dy] = [clientX - x, Math.abs(clientY - y)]
    if (Math.abs(dx) <= MIN_SWIPE_PX || (dy > MAX_DRIFT_PX && dy > Math.abs(dx))) return
    const direction = dx < 0 ? 'left' : 'right'
    if (state.drawer === direction) closeDrawers()
    else if (edge === 'left' && direction === 'right') openLeftDrawer()
    else if (edge === 'right' && direction === 'left' && document.querySelector('.right')) openRightDrawer()
  },
  { passive: true },
)
