/** In ms. While responding, the service sends something at least every 15 seconds: after this silence, the connection is dead. */
const SILENCE = 45_000

/** A signal that aborts a request when nothing arrives for too long. */
export const newSilence = (reason?: () => Error) => {
  const quiet = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    signal: quiet.signal,
    /** Call it when something has arrived: the next piece has to come within `time`. */
    heard(time = SILENCE) {
      clearTimeout(timer)
      timer = setTimeout(() => quiet.abort(reason?.()), time)
    },
    end: () => clearTimeout(timer),
  }
}
