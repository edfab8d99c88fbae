import type { IconName } from './icon'
import { redraw } from './markup'
import { deviceState, state } from './state'
import { newTable, type Row } from './table'

/** A screen of the main column, with what it puts into the rest of the frame. One shows at a time. */
interface Screen extends Row {
  /** What stands in the top bar between the menu button and the person's corner. */
  top: () => unknown
  main: () => unknown
  /** The right panel; a screen without one takes the whole width. */
  right?: () => unknown
  /** What the button that opens that panel says of it, if there is more to say. */
  opensRight?: { icon: IconName; label: string }
  /** A panel that the screen itself opens and closes in that place; nothing while it is closed. */
  beside?: () => unknown
  /** What stands in the place of the sidebar's own content. */
  side?: () => unknown
  /** The top bar has all that it needs: what features put into its corner stays away. */
  isWhole?: true
  /** A class of the whole frame. */
  look?: string
  /** Runs when it comes up, and when it goes. */
  enter?: () => void
  leave?: () => void
}

declare module './state' {
  interface State {
    /** The name of the screen that shows. */
    view: string
  }
}
deviceState({ view: 'grid' })

export const screens = newTable<Screen>()

/** Shows a screen. Which thread is open is another matter. */
export const showScreen = (name: string) => {
  if (name !== state.view) {
    const left = screens.get(state.view)
    state.view = name
    left?.leave?.()
    screens.get(name)?.enter?.()
  }
  redraw()
}
