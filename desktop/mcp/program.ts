import { McpFailure } from '../../common/mcp/failure'
import { LARGEST, parse } from '../../common/mcp/reading'
import type { Transport } from '../../common/mcp/talk'
import { startProgram } from '../process'

/** A tool server that is a program on this machine. */
export interface ServerProgram {
  command: string
  args?: string[]
  env?: Record<string, string>
  /** Where it runs, and leaves what it writes beside itself. */
  cwd: string
  /** Ends it, whenever that is. */
  signal: AbortSignal
  /** Hears what it says of itself. */
  complain(text: string): void
  /** Hears that it has ended by itself: with a code, or without ever having begun. */
  ended(code: number | null, error?: Error): void
}

/** The way to a program: one JSON message a line, on its input and its output. */
export const startServer = ({ command, args = [], env, cwd, signal, complain, ended }: ServerProgram): Transport => {
  /** The line that is being heard; null where it is no message, or too long for one. */
  let begun: string | null = ''

  const add = (text: string) => {
    if (begun) begun += text
    // Whatever else a program writes there is none of our business.
    else if (begun === '') begun = /^\s*({|$)/.test(text) ? text.trimStart() : null
    if (!begun || begun.length <= LARGEST) return
    begun = null
    transport.lose?.(new McpFailure('tooMuch'))
  }

  const endLine = () => {
    try {
      transport.hear?.(parse(begun ?? ''))
    } catch (error) {
      // Nobody can tell any more whose answer it was.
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
