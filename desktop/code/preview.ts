import { randomBytes } from 'node:crypto'
import { createReadStream, statSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, relative, resolve } from 'node:path'
import { pipeline } from 'node:stream'
import type { VelmoraCode } from '../../common/desktop'
import type { Account } from '../account'
import { type Folders, isWithin, realPath } from '../folders'

const TYPES: Record<string, string> = {
  html: 'text/html; charset=utf-8',
  htm: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  mjs: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  json: 'application/json; charset=utf-8',
  map: 'application/json; charset=utf-8',
  txt: 'text/plain; charset=utf-8',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  ico: 'image/x-icon',
  avif: 'image/avif',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
  otf: 'font/otf',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
}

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
    const type = TYPES[extname(place).slice(1).toLowerCase()] ?? 'application/octet-stream'
    response.writeHead(200, { 'Content-Type': type, 'Cache-Control': 'no-store' })
    // A page that looks at a film leaves most of it: the file is closed then too.
    pipeline(file, response, () => {})
  })
  file.on('error', () => response.headersSent || refuse(404, 'nao encontrado'))
}

const serve = async (folder: string) => {
  // Other programs of this machine can't guess it.
  const secret = `/${randomBytes(12).toString('hex')}`
  const server = createServer(({ url }, response) => {
    let path: string
    try {
      path = decodeURIComponent(new URL(url ?? '/', 'http://127.0.0.1').pathname)
    } catch {
      return void response.writeHead(400).end('caminho invalido')
    }
    if (path !== secret && !path.startsWith(`${secret}/`)) return void response.writeHead(404).end('nao encontrado')
    answer(folder, path.slice(secret.length), response)
  })
  await new Promise<void>((done, fail) => server.once('error', fail).listen(0, '127.0.0.1', done))
  return { base: `http://127.0.0.1:${(server.address() as AddressInfo).port}${secret}`, server }
}

/**
 * Serves one project's files to its preview, at an address of its own: what a model wrote runs there, and reaches nothing of
 * the program.
 */
export const newPreview = (folders: Folders, account: Account): Pick<VelmoraCode, 'previewStart' | 'previewStop'> => {
  let running: { folder: string; served: ReturnType<typeof serve> } | undefined

  const stop = async () => {
    const served = running?.served
    running = undefined
    const server = (await served)?.server
    server?.close()
    server?.closeAllConnections()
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
  }
}
