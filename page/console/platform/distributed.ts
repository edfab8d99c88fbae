import type { DistributedServer } from '../../../common/mcp/servers'
import { t } from '../../kernel/language'
import { mcpTokenizar, type RecipeEntry, variablesIn } from '../../mcp/servers/recipe'

/** A server as text, in the fields of a form. */
export interface Fields {
  nome: string
  descricao: string
  url: string
  command: string
  args: string
  env: string
}

const quoted = (part: string) => (part && !/\s/.test(part) ? part : part.includes('"') ? `'${part}'` : `"${part}"`)

export const fieldsOf = ({ args, env, ...rest }: DistributedServer): Fields => ({
  ...rest,
  args: args.map(quoted).join(' '),
  env: Object.entries(env)
    .map(([key, value]) => `${key}=${value}`)
    .join('\n'),
})

/** Reads a server from the fields. Arguments and variables that weren't edited come from `before`: text can't express all. */
export const serverOf = (typed: Fields, before?: DistributedServer): DistributedServer => {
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
const placeOf = (list: DistributedServer[], server: DistributedServer) => {
  const text = JSON.stringify(server)
  const at = list.findIndex(one => JSON.stringify(one) === text)
  return at < 0 ? list.findIndex(({ nome }) => nome === server.nome) : at
}

/** Returns the list with `server` in the place of `old`, or at the end if `old` isn't listed. */
export const placed = (list: DistributedServer[], server: DistributedServer, old = server) => {
  const at = placeOf(list, old)
  return at < 0 ? [...list, server] : list.with(at, server)
}

export const without = (list: DistributedServer[], server: DistributedServer) => {
  const at = placeOf(list, server)
  return list.filter((_, place) => place !== at)
}

/** Returns the list with the servers of a recipe, which replace those with the same names. */
export const withRecipe = (list: DistributedServer[], recipe: RecipeEntry[]) =>
  recipe.reduce((next, { nome, descricao, url = '', command = '', args = [], env = {} }) => {
    const known = next.find(one => one.nome === nome)?.descricao ?? ''
    return placed(next, { nome, descricao: descricao || known, url, command, args, env })
  }, list)
