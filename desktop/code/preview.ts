import { randomBytes } from 'node:crypto'
import { createReadStream, statSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { relative, resolve } from 'node:path'
import { pipeline } from 'node:stream'
import type { VelmoraCode } from '../../common/desktop'
import { mimeTypeOf } from '../../common/page-files'
import type { Account } from '../account'
import { isWithin, type PickedFolders, realPath } from '../folders'
import { startLocalServer } from '../local-server'

/** Hidden files may hold passwords or the project's history, which the scripts in a preview must not read. */
const isHidden = (path: string) => path.split(/[/\\]/).some(name => name.startsWith('.'))

/** Serves one file of the folder. `path` is the part of the address after its secret. */
const answer = (folder: string, path: string, response: ServerResponse) => {
  const refuse = (status: number, text: string) => void response.writeHead(status).end(text)
  const target = resolve(folder, path.replace(/^\/+/, ''))
  const real = realPath(target)
  if (!isWithin(folder, target) || !real || !isWithin(folder, real)) return refuse(403, 'fora da pasta do projeto')
  if (isHidden(relative(folder, real)) || !statSync(real, { throwIfNoEntry: false })?.isFile()) {
    return refuse(404, 'nao encontrado')
  }
  const file = createReadStream(real)
  file.on('open', () => {
    response.writeHead(200, { 'Content-Type': mimeTypeOf(target), 'Cache-Control': 'no-store' })
    // A browser often loads only a part of a video. `pipeline` closes the file even then.
    pipeline(file, response, () => {})
  })
  file.on('error', () => response.headersSent || refuse(404, 'nao encontrado'))
}

const serve = async (folder: string) => {
  // Without this part of the address, other programs of this machine could read the files.
  const secret = `/${randomBytes(12).toString('hex')}`
  const { address, close } = await startLocalServer(({ url }, response) => {
    let path: string
    try {
      path = decodeURIComponent(new URL(url ?? '/', 'http://127.0.0.1').pathname)
    } catch {
      return void response.writeHead(400).end('caminho invalido')
    }
    if (path !== secret && !path.startsWith(`${secret}/`)) return void response.writeHead(404).end('nao encontrado')
    answer(folder, path.slice(secret.length), response)
  })
  return { base: address + secret, close }
}

/**
 * Serves one project's files to its preview, at an origin of its own: a model wrote the scripts that run there, and they must not
 * reach the program's page.
 */
export const newPreview = (folders: PickedFolders, account: Account) => {
  let running: { folder: string; served: ReturnType<typeof serve> } | undefined

  const stop = async () => {
    const served = running?.served
    running = undefined
    ;(await served)?.close()
    return { ok: true as const }
  }
  account.onChange(() => void stop())

  return {
    async previewStart(pasta) {
      const folder = folders.resolve(pasta)
      if (!folder) throw new Error('Abra uma pasta de projeto antes.')
      if (running?.folder !== folder) {
        void stop()
        running = { folder, served: serve(folder) }
      }
      return { base: (await running.served).base }
    },
    previewStop: stop,
  } satisfies Partial<VelmoraCode>
}
