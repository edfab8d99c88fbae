/** Resolves as `work` does, or rejects with the signal's reason as soon as it is aborted. The work itself goes on. */
export const orStopped = <Result>(work: Promise<Result>, signal?: AbortSignal) =>
  new Promise<Result>((done, fail) => {
    const stop = () => fail(signal!.reason)
    if (signal?.aborted) stop()
    signal?.addEventListener('abort', stop, { once: true })
    work.then(done, fail).finally(() => signal?.removeEventListener('abort', stop))
  })

/** Waits `time` milliseconds. */
export const pause = (time: number, signal?: AbortSignal) =>
  orStopped(new Promise<void>(done => setTimeout(done, time)), signal)
