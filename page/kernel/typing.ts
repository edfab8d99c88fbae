let last = { field: null as Element | null, at: 0 }
addEventListener('input', ({ target }) => {
  last = { field: target as Element, at: performance.now() }
})

/** How long nobody types before they look up, in ms. */
const REST = 1000

/** Waits until nobody is in the middle of a word, but in the field with this id. For what changes the page under their hands. */
export const restOfTyping = async (own: string) => {
  while (last.field?.isConnected && last.field.id !== own && performance.now() - last.at < REST) {
    await new Promise(done => setTimeout(done, 100))
  }
}
