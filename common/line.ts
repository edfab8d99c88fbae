/** Does one work after the other, in the order in which they come. How one ended is nothing to the next. */
export const newLine = () => {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(work: () => Result | Promise<Result>): Promise<Result> => {
    const mine = last.then(work)
    last = mine.catch(() => {})
    return mine
  }
}
