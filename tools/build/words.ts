import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import type { Plugin } from 'vite'

const root = resolve(import.meta.dirname, '../..')

/** One text that people read: what the code says in Portuguese, and its four translations. */
type Row = Record<'pt' | 'en' | 'es' | 'ru' | 'zh', string>

/** Every file below the folders whose texts people read, by its path from the root. */
export const sources = () =>
  ['common', 'page', 'service', 'desktop']
    .filter(folder => existsSync(resolve(root, folder)))
    .flatMap(folder =>
      readdirSync(resolve(root, folder), { recursive: true, encoding: 'utf8' }).map(file => `${folder}/${file}`),
    )

export const read = (file: string) => readFileSync(resolve(root, file), 'utf8')

/** The rows of every folder's `words.json`. */
export const rows = () =>
  sources()
    .filter(file => file.endsWith('/words.json'))
    .flatMap((file): Row[] => JSON.parse(read(file)))

/**
 * Gives the page one small module a language, `virtual:words/en` and so on, each a table from the Portuguese text;
 * and `virtual:words/titles`, the renderings of "Nova Thread", which must be known in all languages at once.
 */
export const words = (): Plugin => ({
  name: 'words',
  resolveId: id => (id.startsWith('virtual:words/') ? `\0${id}` : undefined),
  load(id) {
    const language = id.match(/^\0virtual:words\/(\w+)$/)?.[1] as keyof Row | 'titles' | undefined
    if (!language) return
    if (language === 'titles') {
      return `export default ${JSON.stringify(Object.values(rows().find(row => row.pt === 'Nova Thread')!))}`
    }
    return `export default JSON.parse(${JSON.stringify(JSON.stringify(Object.fromEntries(rows().map(row => [row.pt, row[language]]))))})`
  },
})
