/** While it answers, the service says something at least every 15 seconds. After so many ms without a word, the connection is dead. */
const SILENCE = 45_000

/** Breaks off a request of which nothing is heard for too long. */
export const newSilence = (reason?: () => Error) => {
  const quiet = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    signal: quiet.signal,
    /** Something came: from now on, the next sign of life has this much time. */
    heard(time = SILENCE) {
      clearTimeout(timer)
      timer = setTimeout(() => quiet.abort(reason?.()), time)
    },
    end: () => clearTimeout(timer),
  }
}
