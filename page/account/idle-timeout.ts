/** In ms. While responding, the service sends something at least every 15 seconds: after this silence, the connection is dead. */
const IDLE_MS = 45_000

/** A signal that aborts a request when nothing arrives for too long. */
export const newIdleTimeout = (reason?: () => Error) => {
  const controller = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    signal: controller.signal,
    /** Restarts the timeout. Call it at the start, and when something has arrived: the next piece has to come within `time`. */
    restart(time = IDLE_MS) {
      clearTimeout(timer)
      timer = setTimeout(() => controller.abort(reason?.()), time)
    },
    end: () => clearTimeout(timer),
  }
}
