import type { Kept } from '../../../common/mcp/kept'
import { now } from '../../kernel/clock'
import { failure } from '../../kernel/language'

/* Changes to the stored list of the account's own servers. */

/** Reads a pasted key, which often still has the "Bearer" from its header. */
export const asKey = (text: string) => {
  const key = text.trim().replace(/^Bearer\s+/i, '')
  if (!/^[\x21-\x7e]+$/.test(key)) throw failure('isto não é um token: ele é uma só palavra, sem espaços nem acentos')
  return key
}

export const keyTo = (url: string, access: string) => (kept: Kept) => {
  kept.keys[url] = { access }
}

/** Adds a server, or replaces the one with the same name. */
export const added = (nome: string, url: string, descricao = '', access = '', enabled = true) => {
  const server = { nome, url, descricao: descricao.slice(0, 1000), enabled, addedAt: now() }
  return (kept: Kept) => {
    kept.servers = [...kept.servers.filter(one => one.nome !== nome), server]
    if (access) keyTo(url, access)(kept)
  }
}

export const removed =
  (nome: string) =>
  ({ servers }: Kept) => {
    const server = servers.find(one => one.nome === nome)
    if (server) server.removedAt = now()
  }

/** Switches a server on or off, and returns whether it exists. */
export const switched =
  (nome: string, enabled: boolean) =>
  ({ servers }: Kept) => {
    const server = servers.find(one => one.nome === nome && !one.removedAt)
    if (server) server.enabled = enabled
    return !!server
  }
