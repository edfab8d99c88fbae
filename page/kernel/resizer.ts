import './resizer.css'
import { forget, keep, kept } from './kept'
import { html, redraw } from './markup'
import { deviceState, state } from './state'

declare module './state' {
  interface State {
    /** How wide the person made the right panel, in px; null for the style's own width. */
    panelWidth: number | null
  }
}

const WIDTH = 'velmora-w-right'
const LEAST = 240
const MOST = 820
/** What the style gives it on most windows. */
const OWN = 368
const STEP = 16

const within = (width: number) => Math.round(Math.min(MOST, Math.max(LEAST, width)))

deviceState({ panelWidth: Number(kept(WIDTH)) ? within(Number(kept(WIDTH))) : null })
// Earlier versions let people resize the sidebar too.
forget('velmora-w-sidebar')

/** The panel's width for the frame's columns. */
export const panelStyle = () => (state.panelWidth ? `--right-width: ${state.panelWidth}px` : '')

const resize = (width: number | null) => {
  state.panelWidth = width && within(width)
  redraw()
}

const store = () => {
  if (state.panelWidth) keep(WIDTH, String(state.panelWidth))
  else forget(WIDTH)
}

const shownWidth = () => document.querySelector<HTMLElement>('.right')!.offsetWidth

let from = { x: 0, width: 0, scale: 1 }

/** The pointer stays the divider's own until it is released, also over the frame of a preview. */
const grab = (event: PointerEvent) => {
  const divider = event.currentTarget as HTMLElement
  divider.setPointerCapture(event.pointerId)
  from = {
    x: event.clientX,
    width: shownWidth(),
    scale: divider.getBoundingClientRect().width / divider.offsetWidth,
  }
}

const drag = (event: PointerEvent) => {
  if (!(event.currentTarget as HTMLElement).hasPointerCapture(event.pointerId)) return
  if (event.clientX !== from.x) resize(from.width - (event.clientX - from.x) / from.scale)
}

const press = ({ key }: KeyboardEvent) => {
  if (key !== 'ArrowLeft' && key !== 'ArrowRight') return
  resize(shownWidth() + (key === 'ArrowLeft' ? STEP : -STEP))
  store()
}

const reset = () => {
  resize(null)
  store()
}

/** Stands between the centre and the right panel. */
export const resizer = () => html`<div
  class="resizer"
  id="resizerRight"
  role="separator"
  tabindex="0"
  aria-orientation="vertical"
  aria-valuemin=${LEAST}
  aria-valuemax=${MOST}
  aria-valuenow=${state.panelWidth ?? OWN}
  aria-label="Arraste para redimensionar"
  title="Arraste para redimensionar"
  @pointerdown=${grab}
  @pointermove=${drag}
  @lostpointercapture=${store}
  @dblclick=${reset}
  @keydown=${press}
></div>`
