import { connect } from 'node:net'
import { pause } from '../common/pause'
import { startProgram } from './process'

/** Starts this machine's service as `npm start` does, and resolves to its address. The service ends with this program. */
export const startOwn = (program: string, port = process.env.PORT) =>
  new Promise<string>((done, fail) => {
    let output = ''
    const { ended } = startProgram(process.execPath, [program], {
      env: { ...process.env, VELMORA_OPEN: '0', PORT: port },
      onOutput(text) {
        process.stdout.write(text)
        output += text
        const address = output.match(/Velmora is at (\S+)/)?.[1]
        if (address) done(address)
      },
      onError: text => void process.stderr.write(text),
    })
    void ended.then(() => fail(new Error('The service ended.')))
  })

const isThere = (address: string) =>
  new Promise<boolean>(done => {
    const { hostname, port } = new URL(address)
    const socket = connect(Number(port), hostname.replace(/[[\]]/g, ''), () => socket.end())
    socket.on('error', () => {}).on('close', failed => done(!failed))
  })

/** In ms: how often to check that the service runs, and the longest pause between two attempts to start it. */
const [OFTEN, RARELY] = [500, 60_000]

/**
 * Restarts this machine's service at the same address whenever it has ended, whoever had started it. The returned function tells
 * whether the service has ended since a given time, and waits for a restart.
 */
export const keepUp = (address: string, program: string, ending: AbortSignal) => {
  let lastEnd = 0
  let looking: Promise<boolean> | undefined
  const look = async () => {
    if ((await isThere(address)) || ending.aborted) return true
    lastEnd = Date.now()
    // The service itself prints why it can't start.
    return startOwn(program, new URL(address).port).then(
      () => true,
      () => false,
    )
  }
  /** Calls at the same time share one check, so that the service is never started twice. */
  const lookOnce = () => {
    looking ??= look().finally(() => {
      looking = undefined
    })
    return looking
  }

  const watch = async () => {
    for (let time = OFTEN; !ending.aborted; ) {
      await pause(time)
      time = (await lookOnce()) ? OFTEN : Math.min(time * 2, RARELY)
    }
  }
  void watch()
  return async (since: number) => (await lookOnce()) && lastEnd >= since
}
