/** Turning the wheel over a focused number field scrolls the page. Browsers would change the number. */
addEventListener(
  'wheel',
  ({ target }) => {
    if (target instanceof HTMLInputElement && target.type === 'number') target.blur()
  },
  { capture: true, passive: true },
)
