/** Creates an event: `on` adds a listener, `tell` calls all of them. */
export const newEvent = <Args extends unknown[] = []>() => {
  const listeners: ((...args: Args) => void)[] = []
  return {
    on: (listener: (...args: Args) => void) => void listeners.push(listener),
    tell(...args: Args) {
      for (const listener of listeners) listener(...args)
    },
  }
}
