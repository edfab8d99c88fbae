/** Creates a queue: it runs one piece of work at a time, in order. One that fails doesn't hold up the next. */
export const newLine = () => {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(work: () => Result | Promise<Result>): Promise<Result> => {
    const mine = last.then(work)
    last = mine.catch(() => {})
    return mine
  }
}
