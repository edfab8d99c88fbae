import { isDeepStrictEqual } from 'node:util'
import {
  ALLOWED_COMMANDS,
  type DistributedServer,
  isAllowedCommand,
  type ReceivedServer,
} from '../../common/mcp/servers'
import { Refusal } from '../api/refusal'

/** Checks a server before it is distributed: it needs either an allowed command, or an https address. */
export const checkServer = (server: DistributedServer): DistributedServer => {
  const { nome, descricao, command, url } = server
  const refuse = (text: string, values = {}) => new Refusal(400, text, { nome, ...values })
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
export const withAddedAt = (
  servers: DistributedServer[],
  oldServers: ReceivedServer[],
  now = Date.now(),
): ReceivedServer[] => {
  const comparable = (server: ReceivedServer) => ({ ...server, descricao: '', addedAt: undefined })
  return servers.map(server => {
    const same = oldServers.find(one => isDeepStrictEqual(comparable(one), comparable(server)))
    return { ...server, addedAt: same ? same.addedAt : now }
  })
}
