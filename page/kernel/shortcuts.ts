import { newTable, type Row } from './table'

/** What letters do that are pressed with Ctrl, or with ⌘ on a Mac, wherever the focus is. */
export const shortcuts = newTable<
  Row & {
    key: string
    shift?: true
    /** Otherwise the browser does what the keys mean to it. */
    when: () => boolean
    act: () => void
  }
>()

const isMac = /Mac|iP/.test(navigator.platform)

/** How the keys read on a button. */
export const keysOf = (key: string) => `${isMac ? '⌘' : 'Ctrl+'}${key.toUpperCase()}`

addEventListener('keydown', event => {
  const { key, ctrlKey, metaKey, shiftKey, altKey } = event
  // On a Mac, Ctrl and a letter move in a text.
  const isHeld = shiftKey ? ctrlKey || metaKey : isMac ? metaKey : ctrlKey
  if (!isHeld || altKey) return
  const shortcut = shortcuts.rows.find(one => one.key === key.toLowerCase() && !!one.shift === shiftKey && one.when())
  if (!shortcut) return
  event.preventDefault()
  shortcut.act()
})
