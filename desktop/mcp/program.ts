import { McpFailure } from '../../common/mcp/failure'
import { MAX_RESPONSE_CHARS, parseUntrusted } from '../../common/mcp/reading'
import type { Transport } from '../../common/mcp/rpc'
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
  onStderr(text: string): void
  /** Called when the program ends by itself, with its exit code, or with an error if it never started. */
  onEnd(code: number | null, error?: Error): void
}

/** Starts a server's program. Messages are JSON texts on its input and output, one a line. */
export const startServer = ({ command, args = [], env, cwd, signal, onStderr, onEnd }: ServerProgram): Transport => {
  /** The beginning of the current line; null if that is no message, or too long for one. */
  let currentLine: string | null = ''

  const add = (text: string) => {
    if (currentLine) currentLine += text
    // Programs may also print other lines, which are ignored.
    else if (currentLine === '') currentLine = /^\s*({|$)/.test(text) ? text.trimStart() : null
    if (!currentLine || currentLine.length <= MAX_RESPONSE_CHARS) return
    currentLine = null
    transport.onLost?.(new McpFailure('tooMuch'))
  }

  const endLine = () => {
    try {
      transport.onMessage?.(parseUntrusted(currentLine ?? ''))
    } catch (error) {
      // The message may have answered any request, so all of them fail.
      transport.onLost?.(error as McpFailure)
    }
    currentLine = ''
  }

  const take = (piece: string) => {
    const [first, ...lines] = piece.split('\n')
    add(first)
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
    onError: onStderr,
  })
  let hasEnded = false
  const transport: Transport = {
    async send(message) {
      if (hasEnded) throw new McpFailure('ended')
      program.input?.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
    },
  }
  signal.addEventListener('abort', () => transport.onLost?.(new McpFailure('dropped')))
  void program.ended.then(({ code, error }) => {
    hasEnded = true
    transport.onLost?.(new McpFailure('ended', { serverMessage: error?.message }))
    if (!signal.aborted) onEnd(code, error)
  })
  return transport
}
