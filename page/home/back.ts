import { closeDrawers, onDrawer } from '../kernel/frame'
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

/** Called when the grid goes, or something slides over it. */
export const keepWayBack = () => {
  if (!isApart()) history.pushState({ apart: true } satisfies Entry, '')
}

onDrawer(keepWayBack)

/** Leaves the uppermost dialog, as Escape does. Answers whether there was one. */
const leaveDialog = () => {
  const dialog = [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1)
  if (dialog?.dispatchEvent(new Event('cancel', { cancelable: true }))) dialog.close()
  return !!dialog
}

addEventListener('popstate', () => {
  if (isApart()) return
  // What lies over a screen goes first.
  const isLeft = leaveDialog()
  if (isLeft || state.drawer) {
    if (!isLeft) closeDrawers()
    if (state.view !== 'grid') history.forward()
  }
  // The person had come back to the grid by themselves: now they want to leave.
  else if (state.view === 'grid') history.back()
  else showScreen('grid')
})
