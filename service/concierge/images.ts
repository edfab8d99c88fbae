import * as v from 'valibot'
import type { ConciergeImage } from '../../common/concierge'
import { version } from '../../package.json'
import { readJson } from '../json'
import { report } from '../log'
import { type Outside, readText } from '../models/outside'
import { instead, type Settings } from '../settings'

/** An image bank: how it is asked, and how it answers. */
interface Bank {
  name: string
  address: string
  headers: Record<string, string>
  answer: v.GenericSchema<unknown, Omit<ConciergeImage, 'fonte'>[]>
}

/** So many pictures at most, and so many milliseconds for one bank. */
const MOST = 8
const PATIENCE = 8000

const Text = v.nullish(v.string(), '')

const query = (fields: Record<string, string | number>) => new URLSearchParams(fields as Record<string, string>)

const pexels = (termo: string, key: string): Bank => ({
  name: 'Pexels',
  address: `https://api.pexels.com/v1/search?${query({ query: termo, per_page: MOST })}`,
  headers: { Authorization: key },
  answer: v.pipe(
    v.object({ photos: v.array(v.object({ url: Text, alt: Text, src: v.object({ large: Text }) })) }),
    v.transform(({ photos }) => photos.map(({ url, alt, src }) => ({ img: src.large, titulo: alt, page: url }))),
  ),
})

const unsplash = (termo: string, key: string): Bank => ({
  name: 'Unsplash',
  address: `https://api.unsplash.com/search/photos?${query({ query: termo, per_page: MOST })}`,
  headers: { Authorization: `Client-ID ${key}`, 'Accept-Version': 'v1' },
  answer: v.pipe(
    v.object({
      results: v.array(
        v.object({
          alt_description: Text,
          description: Text,
          urls: v.object({ regular: Text }),
          links: v.object({ html: Text }),
        }),
      ),
    }),
    v.transform(({ results }) =>
      results.map(({ alt_description, description, urls, links }) => ({
        img: urls.regular,
        titulo: alt_description || description,
        page: links.html,
      })),
    ),
  ),
})

/** Needs no key. Its operators want to know whom to write to when something goes wrong. */
const commons = (termo: string, contact: string): Bank => ({
  name: 'Wikimedia Commons',
  address: `https://commons.wikimedia.org/w/api.php?${query({
    action: 'query',
    format: 'json',
    formatversion: 2,
    generator: 'search',
    gsrnamespace: 6,
    gsrlimit: MOST,
    gsrsearch: `${termo} filetype:bitmap`,
    prop: 'imageinfo',
    iiprop: 'url',
    iiurlwidth: 960,
  })}`,
  headers: { 'User-Agent': `Velmora/${version}${contact && ` (${contact})`}` },
  answer: v.pipe(
    v.object({
      // Where nothing is found, there is none.
      query: v.optional(
        v.object({
          pages: v.array(
            v.object({
              title: Text,
              index: v.optional(v.number(), 0),
              imageinfo: v.optional(v.array(v.object({ thumburl: Text, url: Text, descriptionurl: Text })), []),
            }),
          ),
        }),
      ),
    }),
    v.transform(({ query }) =>
      (query?.pages ?? [])
        .toSorted((one, other) => one.index - other.index)
        .flatMap(({ title, imageinfo: [info] }) =>
          info
            ? {
                img: info.thumburl || info.url,
                titulo: title.replace(/^[^:]+:|\.\w+$/g, ''),
                page: info.descriptionurl,
              }
            : [],
        ),
    ),
  ),
})

const isWeb = (address: string) => URL.canParse(address) && /^https?:$/.test(new URL(address).protocol)

/** Looks for pictures that anybody may use, in the first bank that has some. */
export const openImageBanks = (settings: Settings, outside: Outside) => {
  const { PEXELS_KEY, UNSPLASH_KEY, SEARCH_CONTACT } = settings

  const ask = async ({ name, address, headers, answer }: Bank, signal: AbortSignal): Promise<ConciergeImage[]> => {
    const request = { method: 'GET', headers, silence: PATIENCE, within: PATIENCE, signal } as const
    const response = await outside(instead(settings, address), request)
    const text = await readText(response, 1024 * 1024)
    if (response.statusCode !== 200) throw new Error(`status ${response.statusCode}`)
    return v
      .parse(answer, readJson(text))
      .filter(({ img }) => isWeb(img))
      .slice(0, MOST)
      .map(({ img, titulo, page }) => ({
        img,
        titulo: titulo.slice(0, 300),
        page: isWeb(page) ? page : '',
        fonte: name,
      }))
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
        // The next one may have some.
        if (!signal.aborted) report(`[service] Image bank ${bank.name}`, error)
      }
    }
    return []
  }
}
