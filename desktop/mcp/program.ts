import { McpFailure } from '../../common/mcp/failure'
import { LARGEST, parse } from '../../common/mcp/reading'
import type { Transport } from '../../common/mcp/talk'
import { type End, startProgram } from '../process'

/** A tool server that is a program on this machine. */
export interface ProgramConfig {
  command: string
  args?: string[]
  env?: Record<string, string>
  /** Where it runs, and leaves what it writes beside itself. */
  cwd?: string
}

export interface ProgramTransport extends Transport {
  ended: Promise<End>
  stop(): void
}

/** The way to a program: one JSON message a line, on its input and its output. `complain` gets what it says of itself. */
export const startServer = (
  { command, args = [], env, cwd }: ProgramConfig,
  complain: (text: string) => void,
): ProgramTransport => {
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
    onOutput: take,
    onError: complain,
  })
  let isOver = false
  const transport: ProgramTransport = {
    async send(message) {
      if (isOver) throw new McpFailure('ended')
      program.input?.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
    },
    ended: program.ended.then(end => {
      isOver = true
      transport.lose?.(new McpFailure('ended', { said: end.error?.message }))
      return end
    }),
    stop: () => void program.stop(),
  }
  return transport
}
