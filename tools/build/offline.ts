import { createHash } from 'node:crypto'
import type { OutputBundle } from 'rolldown'
import type { Plugin } from 'vite'
import { read } from './words.ts'

const hashOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 12)

/** All scripts and styles that load with these modules. */
const loadedWith = (bundle: OutputBundle, modules: string[]) => {
  const chunks = Object.values(bundle).filter(file => file.type === 'chunk')
  const loaded = new Set(chunks.filter(({ facadeModuleId }) => modules.some(name => facadeModuleId?.endsWith(name))))
  for (const { imports } of loaded) for (const one of chunks) if (imports.includes(one.fileName)) loaded.add(one)
  return [...loaded].flatMap(({ fileName, viteMetadata }) => [fileName, ...(viteMetadata?.importedCss ?? [])])
}

/**
 * Writes `sw.js`, the service worker of page/offline. It gets all files of this version, `FILES`, and those that each start
 * needs, `SHELL`. All others are cached when they are first used.
 */
export const offline = (): Plugin => ({
  name: 'offline',
  apply: 'build',
  enforce: 'post',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const pages = Object.values(bundle).filter(file => file.type === 'asset' && file.fileName.endsWith('.html'))
      if (!pages.length) return
      const early = `/early.js?${hashOf(read('page/public/early.js'))}`
      for (const page of pages) if (page.type === 'asset') page.source = `${page.source}`.replace('/early.js', early)
      const files = Object.keys(bundle)
        .filter(name => /^assets\/.*\.(js|mjs|css|woff2|wasm)$/.test(name))
        .map(name => `/${name}`)
        .sort()
      const start = loadedWith(bundle, ['/page/index.html', '/page/inside.ts']).map(name => `/${name}`)
      const shell = ['/', '/preview.html', early, ...new Set(start)].sort()
      const worker = read('page/offline/worker.js')
      const hashed = [worker, ...files, ...shell, read('page/public/preview.html'), read('page/index.html')]
      const constants = { VERSION: hashOf(hashed.join('\n')), FILES: files, SHELL: shell }
      const source = Object.entries(constants).map(([name, value]) => `const ${name} = ${JSON.stringify(value)}\n`)
      this.emitFile({ type: 'asset', fileName: 'sw.js', source: source.join('') + worker })
    },
  },
})
