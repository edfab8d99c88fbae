import { redraw } from './markup'

/** Something small that opens at its button. Escape closes it, and whatever the person goes on with elsewhere. */
interface Menu {
  open: boolean
  toggle(to?: boolean): void
}

/** `place` selects the button with its menu. */
export const newMenu = (place: string): Menu => {
  const menu: Menu = {
    open: false,
    toggle(to = !menu.open) {
      if (menu.open === to) return
      // The focus goes back to the button before the entry that has it goes away.
      if (!to) document.activeElement?.closest(place)?.querySelector<HTMLElement>('[aria-expanded]')?.focus()
      menu.open = to
      redraw()
    },
  }
  const elsewhere = ({ target }: Event) => {
    if (menu.open && !(target as Element).closest?.(place)) menu.toggle(false)
  }
  addEventListener('click', elsewhere)
  addEventListener('focusin', elsewhere)
  addEventListener('keydown', event => {
    if (event.key === 'Escape') menu.toggle(false)
  })
  return menu
}
