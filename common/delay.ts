/** Resolves as `work` does, or rejects with the signal's reason as soon as it is aborted. The work itself goes on. */
export const untilAborted = <Result>(work: Promise<Result>, signal?: AbortSignal) =>
  new Promise<Result>((done, fail) => {
    const stop = () => fail(signal!.reason)
    if (signal?.aborted) stop()
    signal?.addEventListener('abort', stop, { once: true })
    work.then(done, fail).finally(() => signal?.removeEventListener('abort', stop))
  })

export const delay = (ms: number, signal?: AbortSignal) =>
  untilAborted(new Promise<void>(done => setTimeout(done, ms)), signal)
