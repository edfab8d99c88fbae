import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress } from 'node:zlib'
import type { Plugin } from 'vite'

const pack = promisify(brotliCompress)

/**
 * Compresses scripts, styles and SVGs with Brotli at build time, as `….br`. It takes seconds, for which the first visitor after
 * each start of the service would otherwise have to wait.
 */
export const compress = (): Plugin => ({
  name: 'packed',
  apply: 'build',
  async writeBundle({ dir }, bundle) {
    const files = Object.keys(bundle).filter(name => /\.(js|mjs|css|svg)$/.test(name) && name !== 'sw.js')
    const packOne = async (path: string) => writeFile(`${path}.br`, await pack(await readFile(path)))
    await Promise.all(files.map(name => packOne(join(dir!, name))))
  },
})
