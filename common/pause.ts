/** Gives what some work gives, or ends with the signal's own reason once that comes. Others may wait for the work, which goes on. */
export const orStopped = <Result>(work: Promise<Result>, signal?: AbortSignal) =>
  new Promise<Result>((done, fail) => {
    const stop = () => fail(signal!.reason)
    if (signal?.aborted) stop()
    signal?.addEventListener('abort', stop, { once: true })
    work.then(done, fail).finally(() => signal?.removeEventListener('abort', stop))
  })

/** Waits so many milliseconds. */
export const pause = (time: number, signal?: AbortSignal) =>
  orStopped(new Promise<void>(done => setTimeout(done, time)), signal)
