import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import type { Plugin } from 'vite'

const file = resolve(import.meta.dirname, '../../page/words/words.json')

/** One text of the interface: what the code says in Portuguese, and its four translations. */
export type Row = Record<'pt' | 'en' | 'es' | 'ru' | 'zh', string>

export const rows = (): Row[] => JSON.parse(readFileSync(file, 'utf8'))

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
    this.addWatchFile(file)
    if (language === 'titles') {
      const { pt, en, es, ru, zh } = rows().find(row => row.pt === 'Nova Thread')!
      return `export default ${JSON.stringify([pt, en, es, ru, zh])}`
    }
    return `export default JSON.parse(${JSON.stringify(JSON.stringify(Object.fromEntries(rows().map(row => [row.pt, row[language]]))))})`
  },
})
