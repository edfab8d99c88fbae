import * as v from 'valibot'
import { stripHtmlToText } from '../../common/extract/html'
import { version } from '../../package.json'
import type { Search } from './question'

/** A page that a search found. */
export interface FoundPage {
  title: string
  /** The address of the page; relative if it is on the host of the service. */
  url: string
  /** What the page says about the question. */
  text: string
  /** When the page was published, in the format of the service; empty if unknown. */
  date: string
}

/** How a search service is asked, and how it answers. */
export interface Vendor {
  address(search: Search, key?: string): string
  headers(key?: string): Record<string, string>
  /** The body of a POST request. Without it, a GET request is sent. */
  body?(search: Search): object
  answer: v.GenericSchema<unknown, FoundPage[]>
  /** The most requests at the same time: the vendor refuses more. */
  atOnce?: number
}

const Text = v.nullish(v.string(), '')

/** The response of both paid services, which only name some fields differently. */
const results = v.pipe(
  v.object({
    results: v.array(
      v.object({
        title: Text,
        url: Text,
        content: Text,
        snippet: Text,
        description: Text,
        published_date: Text,
        published_at: Text,
      }),
    ),
  }),
  v.transform(answer =>
    answer.results.map(({ title, url, content, snippet, description, published_date, published_at }) => ({
      title,
      url,
      text: content || snippet || description,
      date: published_date || published_at,
    })),
  ),
)

export const tavily: Vendor = {
  address: () => 'https://api.tavily.com/search',
  headers: key => ({ Authorization: `Bearer ${key}` }),
  body: ({ text, most }) => ({ query: text, max_results: most, search_depth: 'basic' }),
  answer: results,
}

/** Also answers without a key, but then allows fewer requests. */
export const keenable: Vendor = {
  address: (_, key) => `https://api.keenable.ai/v1/search${key ? '' : '/public'}`,
  headers: key => ({ [key ? 'X-API-Key' : 'X-Keenable-Title']: key || 'Velmora' }),
  body: ({ text, most }) => ({ query: text, max_results: most }),
  answer: results,
}

/** The free encyclopedia. It allows far more requests to callers who give a contact address. */
export const encyclopedia = (contact: string): Vendor => ({
  address({ keywords, lang, most }) {
    const query = { action: 'query', list: 'search', srsearch: keywords, srlimit: String(most), format: 'json' }
    return `https://${lang}.wikipedia.org/w/api.php?${new URLSearchParams(query)}`
  },
  atOnce: 3,
  headers: () => ({ 'User-Agent': `Velmora/${version}${contact && ` (${contact})`}` }),
  answer: v.pipe(
    v.object({
      query: v.object({
        search: v.array(v.object({ title: Text, pageid: v.number(), snippet: Text, timestamp: Text })),
      }),
    }),
    v.transform(({ query }) =>
      query.search.map(({ title, pageid, snippet, timestamp }) => ({
        title,
        url: `/?curid=${pageid}`,
        text: stripHtmlToText(snippet),
        date: timestamp,
      })),
    ),
  ),
})
