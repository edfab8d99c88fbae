import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'
import { read, sources } from './words.ts'

const iconFolder = join(dirname(createRequire(import.meta.url).resolve('lucide-static/package.json')), 'icons')

/** The content of an icon's <svg> element. */
const iconContent = (name: string) =>
  readFileSync(join(iconFolder, `${name}.svg`), 'utf8')
    .match(/<svg[^>]*>(.*)<\/svg>/s)![1]
    .replace(/\s*\n\s*/g, '')

/** The sources that load with `first`. Imports of types don't count. */
const loadedWith = (first: string) => {
  const all = new Set(sources())
  const loaded = new Set([first])
  for (const file of loaded) {
    for (const [, path] of read(file).matchAll(/^(?:import|export)(?! type)\b[^'"]*'(\.[^']+)'/gm)) {
      const place = join(dirname(file), path)
      const found = [`${place}.ts`, `${place}/index.ts`].find(source => all.has(source))
      if (found) loaded.add(found)
    }
  }
  return loaded
}

const usedIcons = (files: Iterable<string>) => {
  const iconNames = new Set(readdirSync(iconFolder).map(file => file.replace(/\.svg$/, '')))
  const names = new Set<string>()
  for (const file of files) {
    for (const [, quoted, template] of read(file).matchAll(/'([a-z0-9-]+)'|`([a-z0-9\s-]+)`/g)) {
      for (const name of (quoted ?? template).replace(/\bfa-/g, '').split(/\s+/))
        if (iconNames.has(name)) names.add(name)
    }
  }
  return names
}

/**
 * Bundles only the icons whose names occur as strings in the page's source, so the other 2,000 stay out. Names can therefore come
 * from data in the source, such as folder icons. `virtual:icons/first` has those of the sign-in, `virtual:icons/rest` all others.
 */
export const icons = (): Plugin => ({
  name: 'icons',
  resolveId: id => (id.startsWith('virtual:icons/') ? `\0${id}` : undefined),
  load(id) {
    if (!id.startsWith('\0virtual:icons/')) return
    const first = usedIcons(loadedWith('page/main.ts'))
    const all = usedIcons(sources().filter(file => /^(page|common)\/.*(?<!\.test)\.ts$/.test(file)))
    const names = id.endsWith('first') ? first : [...all].filter(name => !first.has(name))
    return `export default ${JSON.stringify(Object.fromEntries([...names].sort().map(name => [name, iconContent(name)])))}`
  },
})
