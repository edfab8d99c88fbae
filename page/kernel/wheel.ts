/** Whoever turns the wheel over a number that they have typed means the page. Browsers would change the number. */
addEventListener(
  'wheel',
  ({ target }) => {
    if (target instanceof HTMLInputElement && target.type === 'number') target.blur()
  },
  { capture: true, passive: true },
)
