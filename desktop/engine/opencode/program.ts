import { findProgram } from '../../../service/browser'
import { type Program, startProgram } from '../../process'

/** Where opencode may be in a folder of the search path. On Windows, npm puts a script there, and the program deeper. */
const NAMES =
  process.platform === 'win32' ? ['opencode.exe', 'node_modules/opencode-ai/bin/opencode.exe'] : ['opencode']

/** Finds the program `opencode`; undefined if it isn't installed. */
export const findOpencode = () => findProgram(...NAMES)

/** How long opencode may take to start, in ms: after each update it first unpacks itself. */
const START_TIMEOUT_MS = 60_000

interface Server {
  program: Program
  port: number
}

/** Starts the server of opencode, which only this machine can reach. Resolves once it has printed its port. */
export const startServer = (cwd: string, env: Record<string, string>) =>
  new Promise<Server>((done, fail) => {
    const executable = findOpencode()
    if (!executable) throw new Error('O motor de código não foi encontrado nesta instalação.')
    let output = ''
    let errors = ''
    const refuse = (reason: string) =>
      fail(new Error(`O motor de código não subiu: ${errors.trim().slice(0, 500) || reason}`))
    const program = startProgram(executable, ['serve', '--hostname', '127.0.0.1', '--port', '0'], {
      cwd,
      env,
      endsDetached: true,
      onOutput(text) {
        if (output.length > 10_000) return
        output += text
        const port = output.match(/listening on \S+:(\d+)\s/)?.[1]
        if (!port) return
        clearTimeout(timeout)
        done({ program, port: Number(port) })
      },
      onError(text) {
        if (errors.length < 1000) errors += text
      },
    })
    const timeout = setTimeout(() => {
      refuse('tempo esgotado esperando o servidor local')
      void program.stop()
    }, START_TIMEOUT_MS)
    void program.ended.then(({ error }) => {
      clearTimeout(timeout)
      refuse(error?.message ?? 'o processo encerrou durante a subida')
    })
  })
