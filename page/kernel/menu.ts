import { redraw } from './markup'

/** A small menu at its button. Escape closes it, and so does clicking or focusing anything else. */
interface Menu {
  open: boolean
  toggle(to?: boolean): void
}

/** `selector` finds the element that holds both the button and its menu. */
export const newMenu = (selector: string): Menu => {
  const menu: Menu = {
    open: false,
    toggle(to = !menu.open) {
      if (menu.open === to) return
      // Move the focus back to the button, before the focused entry disappears.
      if (!to) document.activeElement?.closest(selector)?.querySelector<HTMLElement>('[aria-expanded]')?.focus()
      menu.open = to
      redraw()
    },
  }
  const closeUnlessInside = ({ target }: Event) => {
    if (menu.open && !(target as Element).closest?.(selector)) menu.toggle(false)
  }
  addEventListener('click', closeUnlessInside)
  addEventListener('focusin', closeUnlessInside)
  addEventListener('keydown', event => {
    if (event.key === 'Escape') menu.toggle(false)
  })
  return menu
}
