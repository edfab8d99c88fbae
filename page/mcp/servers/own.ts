import type { Kept } from '../../../common/mcp/kept'
import { now } from '../../kernel/clock'
import { failure } from '../../kernel/language'

/* What people do with the account's own servers, as changes of what is kept of them. */

/** A key as people paste it: often with the word that stands before it in a header. */
export const asKey = (text: string) => {
  const key = text.trim().replace(/^Bearer\s+/i, '')
  if (!/^[\x21-\x7e]+$/.test(key)) throw failure('isto não é um token: ele é uma só palavra, sem espaços nem acentos')
  return key
}

export const keyTo = (url: string, access: string) => (kept: Kept) => {
  kept.keys[url] = { access }
}

/** Takes the place of any other of its name. */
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

/** Answers whether there is such a server. */
export const switched =
  (nome: string, enabled: boolean) =>
  ({ servers }: Kept) => {
    const server = servers.find(one => one.nome === nome && !one.removedAt)
    if (server) server.enabled = enabled
    return !!server
  }
