import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress } from 'node:zlib'
import type { Plugin } from 'vite'

const pack = promisify(brotliCompress)

/**
 * Writes each script, style and drawing a second time, as `….br`, in the best packing. That takes seconds, for which
 * otherwise whoever comes first after each start of the service would wait.
 */
export const packed = (): Plugin => ({
  name: 'packed',
  apply: 'build',
  async writeBundle({ dir }, bundle) {
    const files = Object.keys(bundle).filter(name => /\.(js|mjs|css|svg)$/.test(name) && name !== 'sw.js')
    const packOne = async (path: string) => writeFile(`${path}.br`, await pack(await readFile(path)))
    await Promise.all(files.map(name => packOne(join(dir!, name))))
  },
})
