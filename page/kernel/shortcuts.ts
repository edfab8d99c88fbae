import { newTable, type Row } from './table'

/** Shortcuts that work wherever the focus is: a letter pressed with Ctrl, or with ⌘ on a Mac. */
export const shortcuts = newTable<
  Row & {
    key: string
    shift?: true
    /** If it returns false, the browser handles the keys as usual. */
    when: () => boolean
    act: () => void
  }
>()

const isMac = /Mac|iP/.test(navigator.platform)

/** The shortcut as people read it, such as "Ctrl+K". */
export const shortcutText = (key: string) => `${isMac ? '⌘' : 'Ctrl+'}${key.toUpperCase()}`

addEventListener('keydown', event => {
  const { key, ctrlKey, metaKey, shiftKey, altKey } = event
  // On a Mac, Ctrl with a letter moves the caret.
  const isHeld = shiftKey ? ctrlKey || metaKey : isMac ? metaKey : ctrlKey
  if (!isHeld || altKey) return
  const shortcut = shortcuts.rows.find(one => one.key === key.toLowerCase() && !!one.shift === shiftKey && one.when())
  if (!shortcut) return
  event.preventDefault()
  shortcut.act()
})
