import { onOverlayOpen } from '../kernel/dialog'
import { closeDrawers } from '../kernel/frame'
import { showScreen } from '../kernel/screen'
import { ownState, state } from '../kernel/state'
import { continueThread } from '../threads/open'
import { activeThread } from '../threads/thread'

/** The screen that the browser's Back has led away from, and its thread if it is about one. */
const moduleState = ownState('leftByBack', () => ({ screen: null as { view: string; thread?: number } | null }))

/**
 * The state of a history entry. Back leads from any screen to the grid instead of leaving the page: for that, the history has a
 * single entry after the grid's own, marked as `apart`, however many threads are opened.
 */
interface Entry {
  apart?: boolean
}

const isAwayFromGrid = () => !!(history.state as Entry | null)?.apart

/** Adds the entry that leads back to the grid. Called when another screen replaces the grid, or something opens over it. */
export const addBackEntry = () => {
  if (!isAwayFromGrid()) history.pushState({ apart: true } satisfies Entry, '')
}

onOverlayOpen(addBackEntry)

/** Closes the topmost dialog as Escape does. Returns whether there was one. */
const leaveDialog = () => {
  const dialog = [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1)
  if (dialog?.dispatchEvent(new Event('cancel', { cancelable: true }))) dialog.close()
  return !!dialog
}

const isCovered = () => !!state.drawer || !!document.querySelector('dialog:modal')

addEventListener('popstate', () => {
  const { view } = state
  const { screen: leftScreen } = moduleState
  if (isAwayFromGrid()) {
    // Forward returns to the screen that Back has left, unless the person has opened another one since.
    if (view !== 'grid' || !leftScreen || isCovered()) return
    return leftScreen.thread ? continueThread(leftScreen.thread) : showScreen(leftScreen.view)
  }
  moduleState.screen = null
  // Back first closes what is open over the screen.
  if (isCovered()) {
    if (!leaveDialog()) closeDrawers()
    if (view !== 'grid' || isCovered()) history.forward()
  }
  // The person was on the grid already, and wants to leave the page.
  else if (view === 'grid') history.back()
  else {
    moduleState.screen = { view, thread: view === 'chat' ? activeThread()?.id : undefined }
    showScreen('grid')
  }
})
