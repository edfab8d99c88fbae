import { applyChanges } from '../../../common/concurrent-edits'
import type { DistributedServer } from '../../../common/mcp/servers'
import { t } from '../../kernel/language'
import { mcpTokenizar, type RecipeEntry, variablesIn } from '../../mcp/servers/recipe'

/** A server as text, in the fields of a form. */
export interface ServerFields {
  nome: string
  descricao: string
  url: string
  command: string
  args: string
  env: string
}

const quoted = (part: string) => (part && !/\s/.test(part) ? part : part.includes('"') ? `'${part}'` : `"${part}"`)

export const fieldsOf = ({ args, env, ...rest }: DistributedServer): ServerFields => ({
  ...rest,
  args: args.map(quoted).join(' '),
  env: Object.entries(env)
    .map(([key, value]) => `${key}=${value}`)
    .join('\n'),
})

/** Reads a server from the fields. Unedited arguments and variables come from `before`, as a field can't hold every value. */
export const serverOf = (typed: ServerFields, before?: DistributedServer): DistributedServer => {
  const [nome, descricao, url, command] = [typed.nome, typed.descricao, typed.url, typed.command].map(one => one.trim())
  if (!nome || !(command || url)) throw new Error(t('Preencha nome e comando (local) ou endereço https:// (nuvem).'))
  if (command && url) throw new Error(t('Use comando OU endereço, não os dois.'))
  if (url && !/^https:\/\//i.test(url)) throw new Error(t('Endereço distribuído precisa ser https://'))
  const old = before && fieldsOf(before)
  return {
    nome,
    descricao,
    url,
    command,
    args: typed.args === old?.args ? before!.args : mcpTokenizar(typed.args),
    env: typed.env === old?.env ? before!.env : variablesIn(typed.env),
  }
}

/** The index of exactly this server, as two may have the same name. If another window has changed it, the name has to do. */
const indexOfServer = (list: DistributedServer[], server: DistributedServer) => {
  const text = JSON.stringify(server)
  const at = list.findIndex(one => JSON.stringify(one) === text)
  return at < 0 ? list.findIndex(({ nome }) => nome === server.nome) : at
}

/** Returns the list with `server` in the place of the one with its name, or else at the end. */
export const withServer = (list: DistributedServer[], server: DistributedServer) => {
  const at = indexOfServer(list, server)
  return at < 0 ? [...list, server] : list.with(at, server)
}

/** The fields in `way`, by which a server is started or reached, only work together: two people's changes to them don't mix. */
const partsOf = ({ nome, descricao, url, command, args, env }: DistributedServer) => ({
  nome,
  descricao,
  way: { url, command, args, env },
})

/**
 * Returns the list with the changes that a person has made to one of its servers, from `before` to `now`. What another window has
 * changed since stays, and a server that it has withdrawn doesn't come back.
 */
export const withChanges = (list: DistributedServer[], before: DistributedServer, now: DistributedServer) => {
  const at = indexOfServer(list, before)
  if (at < 0) throw new Error(t('este servidor já não é distribuído'))
  const { way, ...names } = applyChanges(partsOf(list[at]), partsOf(before), partsOf(now))
  return list.with(at, { ...names, ...way })
}

export const withoutServer = (list: DistributedServer[], server: DistributedServer) => {
  const at = indexOfServer(list, server)
  return list.filter((_, index) => index !== at)
}

/** Returns the list with the servers of a recipe, which replace those with the same names. */
export const withRecipe = (list: DistributedServer[], recipe: RecipeEntry[]) =>
  recipe.reduce((servers, { nome, descricao, url = '', command = '', args = [], env = {} }) => {
    const oldDescription = servers.find(one => one.nome === nome)?.descricao ?? ''
    return withServer(servers, { nome, descricao: descricao || oldDescription, url, command, args, env })
  }, list)
