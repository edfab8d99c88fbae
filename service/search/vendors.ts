import * as v from 'valibot'
import { stripHtmlToText } from '../../common/extract/html'
import { version } from '../../package.json'
import type { Search } from './question'

/** A page that a search found. */
export interface Found {
  title: string
  /** Also without its host, where that is the service's own. */
  url: string
  /** What it says about the question. */
  text: string
  /** When it appeared, as the service writes it; empty where nobody says. */
  date: string
}

/** How a search service is asked, and how it answers. */
export interface Vendor {
  address(search: Search, key?: string): string
  headers(key?: string): Record<string, string>
  /** What is posted; without one, the address says it all. */
  body?(search: Search): object
  answer: v.GenericSchema<unknown, Found[]>
  /** It turns away whoever has more requests under way. */
  atOnce?: number
}

const Text = v.nullish(v.string(), '')

/** Both paid services answer in this form, and name some fields in their own way. */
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

/** It also answers without a key, less often. */
export const keenable: Vendor = {
  address: (_, key) => `https://api.keenable.ai/v1/search${key ? '' : '/public'}`,
  headers: key => ({ [key ? 'X-API-Key' : 'X-Keenable-Title']: key || 'Velmora' }),
  body: ({ text, most }) => ({ query: text, max_results: most }),
  answer: results,
}

/** The encyclopedia that anybody may ask. Its operators want to know whom to write to when something goes wrong. */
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
