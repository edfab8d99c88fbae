import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'
import { read, sources } from './words.ts'

const pictures = join(dirname(createRequire(import.meta.url).resolve('lucide-static/package.json')), 'icons')

/** What stands between the <svg> tags of an icon's file. */
const drawing = (name: string) =>
  readFileSync(join(pictures, `${name}.svg`), 'utf8')
    .replace(/^[\s\S]*?<svg[^>]*>/, '')
    .replace(/<\/svg>\s*$/, '')
    .replace(/\s*\n\s*/g, '')

/**
 * Gives the page `virtual:icons`: the drawings of the set's icons whose names stand in the page's source as a string.
 * So a name can come from data that the source lists (folder icons, old names), and the other 2,000 stay out.
 */
export const icons = (): Plugin => ({
  name: 'icons',
  resolveId: id => (id === 'virtual:icons' ? '\0icons' : undefined),
  load(id) {
    if (id !== '\0icons') return
    const known = new Set(readdirSync(pictures).map(file => file.replace(/\.svg$/, '')))
    const used = new Set<string>()
    for (const file of sources()) {
      if (!/^(page|common)\/.*(?<!\.test)\.ts$/.test(file)) continue
      const source = read(file)
      for (const [, name] of source.matchAll(/'(?:fa-)?([a-z][a-z0-9-]*)'/g)) if (known.has(name)) used.add(name)
      for (const [, names] of source.matchAll(/`([a-z0-9\s-]+)`/g))
        for (const name of names.split(/\s+/))
          if (known.has(name.replace(/^fa-/, ''))) used.add(name.replace(/^fa-/, ''))
    }
    const table = Object.fromEntries([...used].sort().map(name => [name, drawing(name)]))
    return `export default ${JSON.stringify(table)}`
  },
})
