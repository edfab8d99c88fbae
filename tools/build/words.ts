import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import type { Plugin } from 'vite'

const root = resolve(import.meta.dirname, '../..')

/** A text that people read: Portuguese, as in the code, and its four translations. */
type Row = Record<'pt' | 'en' | 'es' | 'ru' | 'zh', string>

/** All files in the folders with texts for people, by their paths from the root. */
export const sources = () =>
  ['common', 'page', 'service', 'desktop']
    .filter(folder => existsSync(resolve(root, folder)))
    .flatMap(folder =>
      readdirSync(resolve(root, folder), { recursive: true, encoding: 'utf8' }).map(file => `${folder}/${file}`),
    )

export const read = (file: string) => readFileSync(resolve(root, file), 'utf8')

/** The rows of all `words.json` files. */
export const translationRows = () =>
  sources()
    .filter(file => file.endsWith('/words.json'))
    .flatMap((file): Row[] => JSON.parse(read(file)))

/**
 * Provides one module per language, such as `virtual:words/en`: a table from Portuguese to that language. `virtual:words/titles`
 * has "Nova Thread" in all languages, which the page needs at once.
 */
export const words = (): Plugin => ({
  name: 'words',
  resolveId: id => (id.startsWith('virtual:words/') ? `\0${id}` : undefined),
  load(id) {
    const language = id.match(/^\0virtual:words\/(\w+)$/)?.[1] as keyof Row | 'titles' | undefined
    if (!language) return
    if (language === 'titles') {
      return `export default ${JSON.stringify(Object.values(translationRows().find(row => row.pt === 'Nova Thread')!))}`
    }
    return `export default JSON.parse(${JSON.stringify(JSON.stringify(Object.fromEntries(translationRows().map(row => [row.pt, row[language]]))))})`
  },
})
