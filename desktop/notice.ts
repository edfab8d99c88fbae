/** Something that others are told of: `on` is how they listen, which is what a bridge has under names such as `onEvent`. */
export interface Notice<News> {
  on(listen: (news: News) => void): void
  tell(news: News): void
}

export const newNotice = <News>(): Notice<News> => {
  const listeners: ((news: News) => void)[] = []
  return {
    on: listen => void listeners.push(listen),
    tell(news) {
      for (const listen of listeners) listen(news)
    },
  }
}
