import { connect } from 'node:net'
import { delay } from '../common/delay'
import { startProgram } from './process'

/** Starts this machine's service as `npm start` does, and resolves to its address. The service ends with this program. */
export const startOwnService = (program: string, port = process.env.PORT) =>
  new Promise<string>((done, fail) => {
    let output = ''
    let address: string | undefined
    const { ended } = startProgram(process.execPath, [program], {
      env: { ...process.env, VELMORA_OPEN: '0', PORT: port },
      onOutput(text) {
        process.stdout.write(text)
        if (address) return
        output += text
        address = output.match(/Velmora is at (\S+)/)?.[1]
        if (address) done(address)
      },
      onError: text => void process.stderr.write(text),
    })
    void ended.then(() => fail(new Error('The service ended.')))
  })

const isListening = (address: string) =>
  new Promise<boolean>(done => {
    const { hostname, port } = new URL(address)
    const socket = connect(Number(port), hostname.replace(/[[\]]/g, ''), () => socket.end())
    socket.on('error', () => {}).on('close', failed => done(!failed))
  })

/** In ms: how often to check that the service runs, and the longest pause between two attempts to start it. */
const [CHECK_EVERY_MS, MAX_RETRY_PAUSE_MS] = [500, 60_000]

/**
 * Restarts this machine's service at the same address whenever it has ended, whoever had started it. The returned function tells
 * whether the service has ended since a given time and runs again, and waits for a restart.
 */
export const restartWhenEnded = (address: string, program: string, ending: AbortSignal) => {
  let lastEnd = 0
  let pending: Promise<boolean> | undefined
  const ensureRunning = async () => {
    if ((await isListening(address)) || ending.aborted) return true
    lastEnd = Date.now()
    // The service itself prints why it can't start.
    return startOwnService(program, new URL(address).port).then(
      () => true,
      () => false,
    )
  }
  /** Calls at the same time share one check, so that the service is never started twice. */
  const ensureRunningOnce = () => {
    pending ??= ensureRunning().finally(() => {
      pending = undefined
    })
    return pending
  }

  const watch = async () => {
    for (let pauseMs = CHECK_EVERY_MS; !ending.aborted; ) {
      await delay(pauseMs)
      pauseMs = (await ensureRunningOnce()) ? CHECK_EVERY_MS : Math.min(pauseMs * 2, MAX_RETRY_PAUSE_MS)
    }
  }
  void watch()
  return async (since: number) => (await ensureRunningOnce()) && lastEnd >= since
}
