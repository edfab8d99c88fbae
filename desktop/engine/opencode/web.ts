import { isIP } from 'node:net'
import { Refusal } from '../../../service/api/refusal'
import { openOutsideFetch, reachOf } from '../../../service/models/outside-fetch'
import { failure } from '../failure'

const PRIVATE = 'Este endereço fica nesta máquina ou na rede privada, e só páginas públicas podem ser abertas.'
const UNREACHED = 'A página não pôde ser aberta. Confira o endereço e tente de novo.'
const forbidden = () => failure({ text: 'Fica nesta máquina ou na rede privada.' }, PRIVATE)

/** Opens web pages for an agent, but none on this machine or its private network, whatever a host name or a redirect says. */
export const newWebClient = () => {
  const outsideFetch = openOutsideFetch(false)
  return {
    /** Throws for an address that is never allowed, so that the person isn't asked about it. */
    check(address: string) {
      const { protocol = '', hostname = '' } = URL.canParse(address) ? new URL(address) : {}
      if (!/^https?:$/.test(protocol)) throw new Error(`Isto não é o endereço de uma página: ${address}`)
      const host = hostname.replace(/^\[|\]$/g, '')
      if (isIP(host) ? reachOf(host) !== 'public' : /(^|\.)localhost\.?$/.test(host)) throw forbidden()
    },
    /** `allow` is called before a redirect to another site, and rejects if that may not be opened. */
    async open(address: string, signal: AbortSignal, allow: (address: string) => Promise<void>) {
      const headers = { Accept: 'text/html,text/*;q=0.9,*/*;q=0.5', 'Accept-Encoding': 'identity' }
      try {
        return await outsideFetch(address, {
          method: 'GET',
          silenceTimeoutMs: 30_000,
          timeoutMs: 120_000,
          anyHost: allow,
          headers,
          signal,
        })
      } catch (error) {
        if (!(error instanceof Refusal)) throw error
        // The message of the refusal is about model APIs, and for people who run a service.
        throw error.status === 400 ? forbidden() : failure({ text: UNREACHED })
      }
    },
    close: outsideFetch.close,
  }
}
