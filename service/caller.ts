import type { IncomingMessage } from 'node:http'
import { advise } from './log'
import type { Settings } from './settings'

/** Set by this service on every request, over whatever the caller says of itself. */
export const ADDRESS = 'x-velmora-address'

/** People who can't be told apart any further, or many of them: then `size` says as how many they count at most. */
export interface Network {
  name: string
  size: number
}

/**
 * The networks that an address lies in, from the narrowest to the widest. One household or server has a whole /64 of IPv6
 * addresses, which count as one; some have a network of thousands of those. So each wider one counts as well, and has only
 * four times as much as any of its parts: whoever has it is stopped, and nobody beside them in a wider one.
 */
export const networksOf = (address: string): Network[] => {
  if (!address.includes(':') || address.includes('.')) return [{ name: address.replace(/^::ffff:/i, ''), size: 1 }]
  const [head, tail] = address.split('::').map(part => (part ? part.split(':') : []))
  const zeros = tail ? Array(Math.max(0, 8 - head.length - tail.length)).fill('0') : []
  const digits = [...head, ...zeros, ...(tail ?? [])].map(part => part.padStart(4, '0')).join('')
  return [64, 56, 48, 40, 32].map((length, at) => ({ name: `${digits.slice(0, length / 4)}/${length}`, size: 4 ** at }))
}

/** Where a request comes from, once that was written down. */
export const addressOf = ({ headers, socket }: IncomingMessage) =>
  String(headers[ADDRESS] ?? socket.remoteAddress ?? '')

const LOOPBACK = /^(::ffff:)?127\.|^::1$/

const isForwarded = ({ headers }: IncomingMessage) =>
  Object.keys(headers).some(name => /^(forwarded|x-forwarded-.+|x-real-ip)$/.test(name))

/** Whether a name for this machine is one that only others use. */
const isForeign = (host = '') => !/^((.+\.)?localhost|127\.[\d.]+|\[::1\]|)(:\d+)?$/i.test(host)

/** Whether a proxy passes on a page's request without a word of whose it is. Many replace the name, and none the page's. */
const isUnnamed = ({ headers }: IncomingMessage) =>
  !headers['x-forwarded-for'] && (isForeign(headers.host) || isForeign(headers.origin?.replace(/^https?:\/\//, '')))

/**
 * Writes down whom a request comes from. A proxy's word counts where it was announced, and from this very machine, where
 * nobody else passes requests on.
 */
const markAddress = (request: IncomingMessage, proxied: boolean) => {
  const peer = request.socket.remoteAddress ?? ''
  const forwarded = String(request.headers['x-forwarded-for'] ?? '')
  const address = ((proxied || LOOPBACK.test(peer)) && forwarded.split(',').pop()!.trim()) || peer
  const kept: string[] = []
  for (let at = 0; at < request.rawHeaders.length; at += 2) {
    if (request.rawHeaders[at].toLowerCase() !== ADDRESS) kept.push(request.rawHeaders[at], request.rawHeaders[at + 1])
  }
  request.rawHeaders.splice(0, Number.POSITIVE_INFINITY, ...kept, ADDRESS, address)
  request.headers[ADDRESS] = address
}

/**
 * Receives every request. Without a word about a proxy, the first sign of one ends what only a service of one's own may do:
 * strangers would reach the inner servers through it.
 */
export const receiveFor = (settings: Settings) => {
  const proxied = settings.VELMORA_PROXY === '1'
  let known = proxied
  return (request: IncomingMessage) => {
    if (proxied && isUnnamed(request)) {
      advise(
        'The proxy sends no X-Forwarded-For: until it does, all people share the tries of one for passwords and codes.',
      )
    }
    markAddress(request, proxied)
    if (known || !(isForwarded(request) || (settings.privateModels && isForeign(request.headers.host)))) return
    known = true
    const isForbidden = settings.privateModels && settings.MODEL_PRIVATE !== '1'
    if (isForbidden) settings.privateModels = false
    advise(
      `Requests come through a proxy: set VELMORA_PROXY=1, so that callers are told apart.${
        isForbidden ? ' From now on, model APIs in private networks are only allowed with MODEL_PRIVATE=1.' : ''
      }`,
    )
  }
}
