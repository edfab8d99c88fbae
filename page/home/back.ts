import { onOverlay } from '../kernel/dialog'
import { closeDrawers } from '../kernel/frame'
import { showScreen } from '../kernel/screen'
import { ownState, state } from '../kernel/state'
import { continueThread } from '../threads/open'
import { activeThread } from '../threads/thread'

/** The screen that the browser's Back has led away from, and its thread if it is about one. */
const own = ownState('leftByBack', () => ({ screen: null as { view: string; thread?: number } | null }))

/**
 * The browser's Back, and a phone's gesture, lead from any screen to the grid instead of out of the page. For that the
 * history has one entry more than the grid's own, however many threads are opened.
 */
interface Entry {
  apart?: boolean
}

const isApart = () => !!(history.state as Entry | null)?.apart

/** Called when the grid goes, or something slides over it. */
export const keepWayBack = () => {
  if (!isApart()) history.pushState({ apart: true } satisfies Entry, '')
}

onOverlay(keepWayBack)

/** Leaves the uppermost dialog, as Escape does. Answers whether there was one. */
const leaveDialog = () => {
  const dialog = [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1)
  if (dialog?.dispatchEvent(new Event('cancel', { cancelable: true }))) dialog.close()
  return !!dialog
}

const isCovered = () => !!state.drawer || !!document.querySelector('dialog:modal')

addEventListener('popstate', () => {
  const { view } = state
  const { screen: left } = own
  if (isApart()) {
    // Forward leads to the screen that Back has left, and nowhere from one that the person has opened since.
    if (view !== 'grid' || !left || isCovered()) return
    return left.thread ? continueThread(left.thread) : showScreen(left.view)
  }
  own.screen = null
  // What lies over a screen goes first.
  if (isCovered()) {
    if (!leaveDialog()) closeDrawers()
    if (view !== 'grid' || isCovered()) history.forward()
  }
  // The person had come back to the grid by themselves: now they want to leave.
  else if (view === 'grid') history.back()
  else {
    own.screen = { view, thread: view === 'chat' ? activeThread()?.id : undefined }
    showScreen('grid')
  }
})
