import * as v from 'valibot'
import { exactText, trimmedText } from '../field'
import { route } from '../route'

/** Programs that a distributed server may be started with on people's machines. */
export const ALLOWED_COMMANDS = ['node', 'npx', 'npm', 'uvx', 'uv', 'python', 'python3', 'deno', 'bun']

/** On Windows the same programs have an ending. One in a folder of its own is another program. */
export const isAllowedCommand = (command: string) =>
  ALLOWED_COMMANDS.includes(command.replace(/\.(cmd|exe|bat)$/i, '').toLowerCase())

/** A tool server that people get from the platform or their organisation: a program, or an address in the cloud. */
export const DistributedServer = v.object({
  nome: v.pipe(trimmedText(80), v.minLength(1, 'Dê um nome ao servidor.')),
  descricao: v.optional(trimmedText(300), ''),
  command: v.optional(trimmedText(40), ''),
  args: v.optional(v.pipe(v.array(exactText(1000)), v.maxLength(50)), []),
  env: v.optional(v.record(exactText(100), exactText(4000)), {}),
  url: v.optional(trimmedText(2000), ''),
})
export type DistributedServer = v.InferOutput<typeof DistributedServer>

/** One as people get it. */
export interface GivenServer extends DistributedServer {
  /** Since when they have it, in ms: anew once it was taken away or changed. Absent for one from before this was kept. */
  addedAt?: number
}

/** What the platform and the person's organisation give them. */
export const distributedServers = route('/me/mcp-list').answers<{ servers: GivenServer[] }>()

/** A cloud server of the person's own, as their devices share it. A removal is an entry too, or another device would bring it back. */
const OwnServer = v.object({
  nome: v.pipe(trimmedText(200), v.minLength(1)),
  url: trimmedText(2000),
  descricao: v.optional(trimmedText(1000), ''),
  enabled: v.optional(v.boolean(), true),
  token: v.optional(exactText(16_000)),
  /** When it was added last, in ms. Of this and a removal the later one holds. */
  addedAt: v.optional(v.number()),
  /** When it was removed, in ms. */
  removedAt: v.optional(v.number()),
})
export type OwnServer = v.InferOutput<typeof OwnServer>
/** The same as another program gives it, with the key to it. */
export type SharedServer = v.InferInput<typeof OwnServer>

export const readOwnServers = route('/me/mcp-nuvem-get').answers<{ lista?: OwnServer[] }>()
export const saveOwnServers = route('/me/mcp-nuvem-set', {
  lista: v.pipe(v.array(OwnServer), v.maxLength(200)),
}).answers()
