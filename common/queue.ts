/** Creates a queue: it runs one piece of work at a time, in order. One that fails doesn't hold up the next. */
export const newQueue = () => {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(work: () => Result | Promise<Result>): Promise<Result> => {
    const result = last.then(work)
    last = result.catch(() => {})
    return result
  }
}
