import * as v from 'valibot'
import { exactText, trimmedText } from '../field'
import { route } from '../route'

/** The only programs that a distributed server may start on people's machines. */
export const ALLOWED_COMMANDS = ['node', 'npx', 'npm', 'uvx', 'uv', 'python', 'python3', 'deno', 'bun']

/** On Windows these programs have an extension. A path is refused: it could lead to any program. */
export const isAllowedCommand = (command: string) =>
  ALLOWED_COMMANDS.includes(command.replace(/\.(cmd|exe|bat)$/i, '').toLowerCase())

/** A tool server that the platform or an organisation distributes: a program, or a URL. */
export const DistributedServer = v.object({
  nome: v.pipe(trimmedText(80), v.minLength(1, 'Dê um nome ao servidor.')),
  descricao: v.optional(trimmedText(300), ''),
  command: v.optional(trimmedText(40), ''),
  args: v.optional(v.pipe(v.array(exactText(1000)), v.maxLength(50)), []),
  env: v.optional(v.record(exactText(100), exactText(4000)), {}),
  url: v.optional(trimmedText(2000), ''),
})
export type DistributedServer = v.InferOutput<typeof DistributedServer>

/** A distributed server, as people get it. */
export interface ReceivedServer extends DistributedServer {
  /**
   * Since when they have it, in ms. Absent for old entries. Set anew when it was added again, or more than its description was
   * changed.
   */
  addedAt?: number
}

export const distributedServers = route('/me/mcp-list').answers<{ servers: ReceivedServer[] }>()

/** A person's own server with a URL, shared by their devices. Removed ones stay listed, or a device would add them again. */
const OwnServer = v.object({
  nome: v.pipe(trimmedText(200), v.minLength(1)),
  url: trimmedText(2000),
  descricao: v.optional(trimmedText(1000), ''),
  enabled: v.optional(v.boolean(), true),
  token: v.optional(exactText(16_000)),
  /** When it was last added, in ms. The later one of this and `removedAt` counts. */
  addedAt: v.optional(v.number()),
  removedAt: v.optional(v.number()),
})
export type OwnServer = v.InferOutput<typeof OwnServer>
/** An own server as the page hands it to the desktop, with its key. */
export type OwnServerInput = v.InferInput<typeof OwnServer>

export const readOwnServers = route('/me/mcp-nuvem-get').answers<{ lista?: OwnServer[] }>()
export const saveOwnServers = route('/me/mcp-nuvem-set', {
  lista: v.pipe(v.array(OwnServer), v.maxLength(200)),
}).answers()
