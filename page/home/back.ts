import { closeDrawers } from '../kernel/frame'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'

/**
 * The browser's Back, and a phone's gesture, lead from any screen to the grid instead of out of the page. For that the
 * history has one entry more than the grid's own, however many threads are opened.
 */
interface Entry {
  apart?: boolean
}

const isApart = () => !!(history.state as Entry | null)?.apart

/** Called when the grid goes. */
export const keepWayBack = () => {
  if (!isApart()) history.pushState({ apart: true } satisfies Entry, '')
}

addEventListener('popstate', () => {
  if (isApart()) return
  // The person had come back to the grid by themselves: now they want to leave.
  if (state.view === 'grid') history.back()
  else if (state.drawer) {
    // What lies over the screen goes first.
    closeDrawers()
    history.forward()
  } else showScreen('grid')
})
