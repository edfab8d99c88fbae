import type { IconName } from './icon'
import { redraw } from './markup'
import { deviceState, state } from './state'
import { newTable, type Row } from './table'

/** A screen of the main column, with what it puts into the rest of the frame. One shows at a time. */
interface Screen extends Row {
  /** The content of the top bar, between the menu button and the corner. */
  top: () => unknown
  main: () => unknown
  /** The right panel; a screen without one takes the whole width. */
  right?: () => unknown
  /** The icon and label of the button that opens the right panel, where the usual ones don't fit. */
  rightButton?: { icon: IconName; label: string }
  /** Another panel, which takes the place of `right` while that is closed. Returns nothing while the screen has closed it. */
  beside?: () => unknown
  /** Replaces the usual content of the sidebar. */
  side?: () => unknown
  /** Hides what features add to the corner of the top bar. */
  isCornerHidden?: true
  /** A class of the whole frame. */
  look?: string
  /** Called when the screen is shown, and `leave` when another one replaces it. */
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

/** Switches to a screen. It doesn't change which thread is open. */
export const showScreen = (name: string) => {
  if (name !== state.view) {
    const previous = screens.get(state.view)
    state.view = name
    previous?.leave?.()
    screens.get(name)?.enter?.()
  }
  redraw()
}
