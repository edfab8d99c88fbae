/** Something that others are told of: `on` is how they listen, under a name such as `onEvent`. */
export const newNotice = <News extends unknown[] = []>() => {
  const listeners: ((...news: News) => void)[] = []
  return {
    on: (listen: (...news: News) => void) => void listeners.push(listen),
    tell(...news: News) {
      for (const listen of listeners) listen(...news)
    },
  }
}
