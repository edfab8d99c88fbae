import { connect } from 'node:net'
import { pause } from '../common/pause'
import { startProgram } from './process'

/** Starts this machine's own service as `npm start` does, with the same settings, for as long as the program runs. */
export const startOwn = (program: string, port = process.env.PORT) =>
  new Promise<string>((done, fail) => {
    let said = ''
    const { ended } = startProgram(process.execPath, [program], {
      env: { ...process.env, VELMORA_OPEN: '0', PORT: port },
      onOutput(text) {
        process.stdout.write(text)
        said += text
        const address = said.match(/Velmora is at (\S+)/)?.[1]
        if (address) done(address)
      },
      onError: text => void process.stderr.write(text),
    })
    void ended.then(() => fail(new Error('The service ended.')))
  })

const isThere = (address: string) =>
  new Promise<boolean>(done => {
    const { hostname, port } = new URL(address)
    const line = connect(Number(port), hostname.replace(/[[\]]/g, ''), () => line.end())
    line.on('error', () => {}).on('close', failed => done(!failed))
  })

/** In ms: how often the service is looked for, and the longest time between two attempts to start it. */
const [OFTEN, RARELY] = [500, 60_000]

/**
 * Starts this machine's service again when it has ended, whoever had started it, at the address that the page knows. Answers
 * the question whether it has ended since a moment, which waits until it is there again.
 */
export const keepUp = (address: string, program: string, ending: AbortSignal) => {
  let lastEnd = 0
  let looking: Promise<boolean> | undefined
  const look = async () => {
    if ((await isThere(address)) || ending.aborted) return true
    lastEnd = Date.now()
    // Why it can't start, it says itself.
    return startOwn(program, new URL(address).port).then(
      () => true,
      () => false,
    )
  }
  /** Whoever asks while somebody looks gets the same answer: it is never started twice. */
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
