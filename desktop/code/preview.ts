import { randomBytes } from 'node:crypto'
import { createReadStream, statSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { relative, resolve } from 'node:path'
import { pipeline } from 'node:stream'
import type { VelmoraCode } from '../../common/desktop'
import { typeOf } from '../../common/page-files'
import type { Account } from '../account'
import { type Folders, isWithin, realPath } from '../folders'
import { serveHere } from '../serve'

/** What a preview's scripts have no business with: settings with passwords, and the project's history. */
const isHidden = (way: string) => way.split(/[/\\]/).some(name => name.startsWith('.'))

/** Answers for one file of the folder. `way` is what stands behind the address's secret part. */
const answer = (folder: string, way: string, response: ServerResponse) => {
  const refuse = (status: number, text: string) => void response.writeHead(status).end(text)
  const place = resolve(folder, way.replace(/^\/+/, ''))
  const real = realPath(place)
  if (!isWithin(folder, place) || !real || !isWithin(folder, real)) return refuse(403, 'fora da pasta do projeto')
  if (isHidden(relative(folder, real)) || !statSync(real, { throwIfNoEntry: false })?.isFile()) {
    return refuse(404, 'nao encontrado')
  }
  const file = createReadStream(real)
  file.on('open', () => {
    response.writeHead(200, { 'Content-Type': typeOf(place), 'Cache-Control': 'no-store' })
    // A page that looks at a film leaves most of it: the file is closed then too.
    pipeline(file, response, () => {})
  })
  file.on('error', () => response.headersSent || refuse(404, 'nao encontrado'))
}

const serve = async (folder: string) => {
  // Other programs of this machine can't guess it.
  const secret = `/${randomBytes(12).toString('hex')}`
  const { address, close } = await serveHere(({ url }, response) => {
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
 * Serves one project's files to its preview, at an address of its own: what a model wrote runs there, and reaches nothing of
 * the program.
 */
export const newPreview = (folders: Folders, account: Account) => {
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
      const folder = folders.find(pasta)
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
