import './resizer.css'
import { readLocal, removeLocal, writeLocal } from './local-storage'
import { html, redraw } from './markup'
import { deviceState } from './state'

/** The widths that the person gave to right panels, in px, by their `key`; null for the default. */
const { panelWidths } = deviceState({ panelWidths: {} as Record<string, number | null> })

/** A panel at the right edge that people make wider or narrower. */
interface Resizable {
  /** Where local storage keeps its width. */
  key: string
  /** Its selector. */
  panel: string
  /** The CSS property that sets its width. */
  property: string
  /** Its default width in most windows, in px. */
  defaultWidth: number
  least: number
  most: number
}
const STEP = 16

/** Creates the divider at the left edge of a panel, for dragging. */
export const newResizer = ({ key, panel, property, defaultWidth, least, most }: Resizable) => {
  const clamp = (width: number) => Math.round(Math.min(most, Math.max(least, width)))
  const saved = Number(readLocal(key))
  panelWidths[key] = saved ? clamp(saved) : null

  const resize = (width: number | null) => {
    panelWidths[key] = width && clamp(width)
    redraw()
  }
  const store = () => {
    const width = panelWidths[key]
    if (width) writeLocal(key, `${width}`)
    else removeLocal(key)
  }
  const shownWidth = () => document.querySelector<HTMLElement>(panel)!.offsetWidth

  let from = { x: 0, width: 0, scale: 1 }

  /** Captures the pointer: an iframe below it, such as a preview, would take its events. */
  const grab = (event: PointerEvent) => {
    const divider = event.currentTarget as HTMLElement
    divider.setPointerCapture(event.pointerId)
    from = {
      x: event.clientX,
      width: shownWidth(),
      scale: divider.getBoundingClientRect().width / divider.offsetWidth,
    }
  }
  /** Keeps Safari from selecting the text that the pointer passes. */
  const preventSelection = (event: MouseEvent) => {
    event.preventDefault()
    ;(event.currentTarget as HTMLElement).focus()
  }
  const drag = (event: PointerEvent) => {
    if (!(event.currentTarget as HTMLElement).hasPointerCapture(event.pointerId)) return
    if (event.clientX !== from.x) resize(from.width - (event.clientX - from.x) / from.scale)
  }
  const resizeByKey = ({ key }: KeyboardEvent) => {
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return
    resize(shownWidth() + (key === 'ArrowLeft' ? STEP : -STEP))
    store()
  }
  const reset = () => {
    resize(null)
    store()
  }

  return {
    /** The width as a style, for an element around the panel. */
    style: () => (panelWidths[key] ? `${property}: ${panelWidths[key]}px` : ''),
    view: () => html`<div
      class="resizer"
      role="separator"
      tabindex="0"
      aria-orientation="vertical"
      aria-valuemin=${least}
      aria-valuemax=${most}
      aria-valuenow=${panelWidths[key] ?? defaultWidth}
      aria-label="Arraste para redimensionar"
      title="Arraste para redimensionar"
      @pointerdown=${grab}
      @mousedown=${preventSelection}
      @pointermove=${drag}
      @lostpointercapture=${store}
      @dblclick=${reset}
      @keydown=${resizeByKey}
    ></div>`,
  }
}
