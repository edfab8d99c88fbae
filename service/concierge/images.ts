import type { ConciergeImage } from '../../common/concierge'
import { version } from '../../package.json'
import { readJson } from '../json'
import { report } from '../log'
import { type OutsideFetch, readText } from '../models/outside-fetch'
import type { Settings } from '../settings'

/** An image bank: how it is asked, and how the pictures are read from its response. */
interface Bank {
  name: string
  address: string
  headers: Record<string, string>
  // biome-ignore lint/suspicious/noExplicitAny: a response in another format throws, which counts as a failure of the bank
  picturesIn(answer: any): { img: unknown; titulo: unknown; page: unknown }[]
}

/** The most pictures, and the milliseconds for a single bank. */
const MAX_PICTURES = 8
const TIMEOUT_MS = 8000

const query = (fields: Record<string, string | number>) => new URLSearchParams(fields as Record<string, string>)

const pexels = (termo: string, key: string): Bank => ({
  name: 'Pexels',
  address: `https://api.pexels.com/v1/search?${query({ query: termo, per_page: MAX_PICTURES })}`,
  headers: { Authorization: key },
  picturesIn: ({ photos }) =>
    photos.map(({ url, alt, src }: (typeof photos)[0]) => ({ img: src.large, titulo: alt, page: url })),
})

const unsplash = (termo: string, key: string): Bank => ({
  name: 'Unsplash',
  address: `https://api.unsplash.com/search/photos?${query({ query: termo, per_page: MAX_PICTURES })}`,
  headers: { Authorization: `Client-ID ${key}`, 'Accept-Version': 'v1' },
  picturesIn: ({ results }) =>
    results.map(({ alt_description, description, urls, links }: (typeof results)[0]) => ({
      img: urls.regular,
      titulo: alt_description || description,
      page: links.html,
    })),
})

/** Needs no key, but its operators want a contact address. */
const commons = (termo: string, contact: string): Bank => ({
  name: 'Wikimedia Commons',
  address: `https://commons.wikimedia.org/w/api.php?${query({
    action: 'query',
    format: 'json',
    formatversion: 2,
    generator: 'search',
    gsrnamespace: 6,
    gsrlimit: MAX_PICTURES,
    gsrsearch: `${termo} filetype:bitmap`,
    prop: 'imageinfo',
    iiprop: 'url',
    iiurlwidth: 960,
  })}`,
  headers: { 'User-Agent': `Velmora/${version}${contact && ` (${contact})`}` },
  // If nothing is found, the response has no `query`.
  picturesIn: ({ query: { pages } = { pages: [] } }) =>
    pages
      .toSorted((one: { index: number }, other: { index: number }) => one.index - other.index)
      .map(({ title, imageinfo: [info = {}] = [] }: (typeof pages)[0]) => ({
        img: info.thumburl || info.url,
        titulo: title.replace(/^[^:]+:|\.\w+$/g, ''),
        page: info.descriptionurl,
      })),
})

const isWeb = (address: unknown): address is string => /^https?:/i.test(`${address}`) && URL.canParse(`${address}`)

/** Returns a search for pictures that anybody may use. The first bank that finds any is used. */
export const openImageBanks = (settings: Settings, outside: OutsideFetch) => {
  const { PEXELS_KEY, UNSPLASH_KEY, SEARCH_CONTACT } = settings

  const ask = async ({ name, address, headers, picturesIn }: Bank, signal: AbortSignal): Promise<ConciergeImage[]> => {
    const request = { method: 'GET', headers, silenceTimeoutMs: TIMEOUT_MS, timeoutMs: TIMEOUT_MS, signal } as const
    const response = await outside(address, request)
    const text = await readText(response, 1024 * 1024)
    if (response.statusCode !== 200) throw new Error(`status ${response.statusCode}`)
    return picturesIn(readJson(text))
      .flatMap(({ img, titulo, page }) => {
        const details = { titulo: `${titulo ?? ''}`.slice(0, 300), page: isWeb(page) ? page : '', fonte: name }
        return isWeb(img) ? { img, ...details } : []
      })
      .slice(0, MAX_PICTURES)
  }

  return async (termo: string, signal: AbortSignal): Promise<ConciergeImage[]> => {
    const banks = [
      PEXELS_KEY && pexels(termo, PEXELS_KEY),
      UNSPLASH_KEY && unsplash(termo, UNSPLASH_KEY),
      commons(termo, SEARCH_CONTACT),
    ]
    for (const bank of banks) {
      if (!bank || signal.aborted) continue
      try {
        const found = await ask(bank, signal)
        if (found.length) return found
      } catch (error) {
        // Goes on with the next bank.
        if (!signal.aborted) report(`[service] Image bank ${bank.name}`, error)
      }
    }
    return []
  }
}
