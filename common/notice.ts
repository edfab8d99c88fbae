/** Creates an event: `on` adds a listener, `tell` calls all of them. */
export const newNotice = <News extends unknown[] = []>() => {
  const listeners: ((...news: News) => void)[] = []
  return {
    on: (listen: (...news: News) => void) => void listeners.push(listen),
    tell(...news: News) {
      for (const listen of listeners) listen(...news)
    },
  }
}
