import { createHash } from 'node:crypto'
import type { Plugin } from 'vite'
import { read } from './words.ts'

const printOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 12)

/**
 * Writes `sw.js`: the worker of page/offline, with the list of this version's files. The hundreds of tables that a few
 * documents need come when they are asked for.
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
      const early = `/early.js?${printOf(read('page/public/early.js'))}`
      for (const page of pages) if (page.type === 'asset') page.source = `${page.source}`.replace('/early.js', early)
      const assets = Object.keys(bundle).filter(name => /^assets\/.*\.(js|mjs|css|woff2|wasm)$/.test(name))
      const files = ['/', '/preview.html', early, ...assets.map(name => `/${name}`).sort()]
      const worker = read('page/offline/worker.js')
      const all = [worker, ...files, read('page/public/preview.html'), read('page/index.html')]
      const source = `const VERSION = '${printOf(all.join('\n'))}'\nconst FILES = ${JSON.stringify(files)}\n${worker}`
      this.emitFile({ type: 'asset', fileName: 'sw.js', source })
    },
  },
})
