import type { IncomingMessage } from 'node:http'
import { warnOperator } from './log'
import type { Settings } from './settings'

/** The header with the caller's address. The service sets it on every request, over anything that the caller sent. */
export const ADDRESS_HEADER = 'x-velmora-address'

/** An address, or a range of them, that has limits of its own: `size` times those of a single caller. */
export interface Network {
  name: string
  size: number
}

/**
 * The networks that an address lies in, from the narrowest to the widest. One household or server has a whole /64 of IPv6
 * addresses, which count as one caller; some own thousands of these. So each wider network has a limit too, only four times
 * that of the next narrower one: it stops whoever owns the whole network, but not their neighbours in a wider one.
 */
export const networksOf = (address: string): Network[] => {
  if (!address.includes(':') || address.includes('.')) return [{ name: address.replace(/^::ffff:/i, ''), size: 1 }]
  const [head, tail] = address.split('::').map(part => (part ? part.split(':') : []))
  const zeros = tail ? Array(Math.max(0, 8 - head.length - tail.length)).fill('0') : []
  const digits = [...head, ...zeros, ...(tail ?? [])].map(part => part.padStart(4, '0')).join('')
  return [64, 56, 48, 40, 32].map((length, at) => ({ name: `${digits.slice(0, length / 4)}/${length}`, size: 4 ** at }))
}

/** The caller's address, as `newAddressResolver` has determined it. */
export const addressOf = ({ headers, socket }: IncomingMessage) =>
  String(headers[ADDRESS_HEADER] ?? socket.remoteAddress ?? '')

const LOOPBACK = /^(::ffff:)?127\.|^::1$/

const isForwarded = ({ headers }: IncomingMessage) =>
  Object.keys(headers).some(name => /^(forwarded|x-forwarded-.+|x-real-ip)$/.test(name))

/** Whether a host is anything but localhost, which means that the request came from outside. */
const isForeign = (host = '') => !/^((.+\.)?localhost|127\.[\d.]+|\[::1\]|)(:\d+)?$/i.test(host)

/** Whether a proxy left out the caller's address. Many proxies replace the Host header, but none the page's Origin. */
const isAddressMissing = ({ headers }: IncomingMessage) =>
  !headers['x-forwarded-for'] && (isForeign(headers.host) || isForeign(headers.origin?.replace(/^https?:\/\//, '')))

/**
 * Sets the header with the caller's address. X-Forwarded-For counts if a proxy was announced, and in requests from this very
 * machine, where only a proxy would send it.
 */
const markAddress = (request: IncomingMessage, proxied: boolean) => {
  const peer = request.socket.remoteAddress ?? ''
  const forwarded = String(request.headers['x-forwarded-for'] ?? '')
  const address = ((proxied || LOOPBACK.test(peer)) && forwarded.split(',').pop()!.trim()) || peer
  const kept: string[] = []
  for (let at = 0; at < request.rawHeaders.length; at += 2) {
    if (request.rawHeaders[at].toLowerCase() !== ADDRESS_HEADER)
      kept.push(request.rawHeaders[at], request.rawHeaders[at + 1])
  }
  request.rawHeaders.splice(0, Number.POSITIVE_INFINITY, ...kept, ADDRESS_HEADER, address)
  request.headers[ADDRESS_HEADER] = address
}

/**
 * Returns the function that each request goes through first. Without VELMORA_PROXY, the first sign of a proxy turns off private
 * model servers, unless MODEL_PRIVATE allows them: strangers could reach them through the proxy.
 */
export const newAddressResolver = (settings: Settings) => {
  const proxied = settings.VELMORA_PROXY === '1'
  let isNoticed = proxied
  return (request: IncomingMessage) => {
    if (proxied && isAddressMissing(request)) {
      warnOperator(
        'The proxy sends no X-Forwarded-For: until it does, all people share the tries of one for passwords and codes.',
      )
    }
    markAddress(request, proxied)
    if (isNoticed || !(isForwarded(request) || (settings.privateModels && isForeign(request.headers.host)))) return
    isNoticed = true
    const isForbidden = settings.privateModels && settings.MODEL_PRIVATE !== '1'
    if (isForbidden) settings.privateModels = false
    warnOperator(
      `Requests come through a proxy: set VELMORA_PROXY=1, so that callers are told apart.${
        isForbidden ? ' From now on, model APIs in private networks are only allowed with MODEL_PRIVATE=1.' : ''
      }`,
    )
  }
}
