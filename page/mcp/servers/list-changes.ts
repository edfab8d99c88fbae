import type { McpData } from '../../../common/mcp/store'
import { now } from '../../kernel/clock'
import { translatedError } from '../../kernel/language'

/* Changes to the stored list of the account's own servers. */

/** Reads a pasted key, which often still has the "Bearer" from its header. */
export const parseKey = (text: string) => {
  const key = text.trim().replace(/^Bearer\s+/i, '')
  if (!/^[\x21-\x7e]+$/.test(key))
    throw translatedError('isto não é um token: ele é uma só palavra, sem espaços nem acentos')
  return key
}

export const keyAdded = (url: string, access: string) => (kept: McpData) => {
  kept.keys[url] = { access }
}

/** Adds a server, or replaces the one with the same name. */
export const added = (nome: string, url: string, descricao = '', access = '', enabled = true) => {
  const server = { nome, url, descricao: descricao.slice(0, 1000), enabled, addedAt: now() }
  return (kept: McpData) => {
    kept.servers = [...kept.servers.filter(one => one.nome !== nome), server]
    if (access) keyAdded(url, access)(kept)
  }
}

export const removed =
  (nome: string) =>
  ({ servers }: McpData) => {
    const server = servers.find(one => one.nome === nome)
    if (server) server.removedAt = now()
  }

/** Switches a server on or off, and returns whether it exists. */
export const switched =
  (nome: string, enabled: boolean) =>
  ({ servers }: McpData) => {
    const server = servers.find(one => one.nome === nome && !one.removedAt)
    if (server) server.enabled = enabled
    return !!server
  }
