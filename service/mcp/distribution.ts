import { isDeepStrictEqual } from 'node:util'
import { ALLOWED_COMMANDS, type DistributedServer, type GivenServer, isAllowedCommand } from '../../common/mcp/servers'
import { Refusal } from '../api/refusal'

/** Checks a server before it is distributed: it needs either an allowed command, or an https address. */
export const distributable = (server: DistributedServer): DistributedServer => {
  const { nome, descricao, command, url } = server
  const refuse = (text: string, more = {}) => new Refusal(400, text, { nome, ...more })
  if (command && url) throw refuse('{nome}: use comando OU endereço, não os dois.')
  if (!command && !url) throw refuse('{nome}: falta um comando ou um endereço https://.')
  if (url) {
    if (!URL.canParse(url) || new URL(url).protocol !== 'https:')
      throw refuse('{nome}: o endereço distribuído precisa ser https://.')
    return { nome, descricao, command: '', args: [], env: {}, url }
  }
  if (!isAllowedCommand(command)) {
    throw refuse('{nome}: o comando {comando} não pode ser distribuído. Os permitidos são {lista}.', {
      comando: command,
      lista: ALLOWED_COMMANDS.join(', '),
    })
  }
  return server
}

/** Adds to each server of a new list when it was added. Earlier ones keep their time, even with a new description. */
export const givenFrom = (servers: DistributedServer[], before: GivenServer[], now = Date.now()): GivenServer[] => {
  const bare = (server: GivenServer) => ({ ...server, descricao: '', addedAt: undefined })
  return servers.map(server => {
    const known = before.find(one => isDeepStrictEqual(bare(one), bare(server)))
    return { ...server, addedAt: known ? known.addedAt : now }
  })
}
