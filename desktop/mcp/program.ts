import { McpFailure } from '../../common/mcp/failure'
import { LARGEST, parse } from '../../common/mcp/reading'
import type { Transport } from '../../common/mcp/talk'
import { startProgram } from '../process'

/** A tool server that is a program on this machine. */
export interface ServerProgram {
  command: string
  args?: string[]
  env?: Record<string, string>
  /** The working directory, where the server may leave files. */
  cwd: string
  /** Stops the program when aborted. */
  signal: AbortSignal
  /** Called with what the program writes to stderr. */
  complain(text: string): void
  /** Called when the program ends by itself, with its exit code, or with an error if it never started. */
  ended(code: number | null, error?: Error): void
}

/** Starts a server's program. Messages are JSON texts on its input and output, one a line. */
export const startServer = ({ command, args = [], env, cwd, signal, complain, ended }: ServerProgram): Transport => {
  /** The beginning of the current line; null if that is no message, or too long for one. */
  let begun: string | null = ''

  const add = (text: string) => {
    if (begun) begun += text
    // Programs may also print other lines, which are ignored.
    else if (begun === '') begun = /^\s*({|$)/.test(text) ? text.trimStart() : null
    if (!begun || begun.length <= LARGEST) return
    begun = null
    transport.lose?.(new McpFailure('tooMuch'))
  }

  const endLine = () => {
    try {
      transport.hear?.(parse(begun ?? ''))
    } catch (error) {
      // The message may have answered any request, so all of them fail.
      transport.lose?.(error as McpFailure)
    }
    begun = ''
  }

  const take = (piece: string) => {
    const [end, ...lines] = piece.split('\n')
    add(end)
    for (const line of lines) {
      endLine()
      add(line)
    }
  }

  const program = startProgram(command, args, {
    env,
    cwd,
    takesInput: true,
    until: signal,
    onOutput: take,
    onError: complain,
  })
  let isOver = false
  const transport: Transport = {
    async send(message) {
      if (isOver) throw new McpFailure('ended')
      program.input?.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
    },
  }
  signal.addEventListener('abort', () => transport.lose?.(new McpFailure('dropped')))
  void program.ended.then(({ code, error }) => {
    isOver = true
    transport.lose?.(new McpFailure('ended', { said: error?.message }))
    if (!signal.aborted) ended(code, error)
  })
  return transport
}
