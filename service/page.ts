import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, gzip } from 'node:zlib'
import { headersOf, withSettings } from '../common/page-files'
import { memoryShare } from './memory'
import type { Settings } from './settings'

/** What the page needs to know of this deployment; page/account/settings.ts reads it. */
const pageSettings = (settings: Settings) => {
  const { LOCAL_GUIDE_URL: localGuide, VELMORA_RELEASES: releases } = settings
  const email = {
    publicKey: settings.EMAILJS_PUBLIC_KEY,
    serviceId: settings.EMAILJS_SERVICE_ID,
    templateId: settings.EMAILJS_TEMPLATE_ID,
  }
  if (settings.VELMORA_ACCOUNTS === 'device') {
    return {
      localInvites: settings.LOCAL_INVITES.split(/[\s,]+/).filter(Boolean),
      localSalt: settings.LOCAL_SALT,
      localGuide,
      releases,
      email,
    }
  }
  const embedded = { apiKey: 'embedded', authDomain: 'velmora.invalid', projectId: 'velmora', embedded: true }
  const siteKey = settings.APP_CHECK_RECAPTCHA_V3_SITE_KEY
  return { hosted: settings.FIREBASE_CONFIG ?? embedded, siteKey, localGuide, releases, email }
}

const PACKINGS = { br: promisify(brotliCompress), gzip: promisify(gzip) }

/** The ending of files that tools/build/compress.ts has compressed during the build, since that takes seconds. */
const PACKED = '.br'

interface PageFile {
  headers: Record<string, string>
  plain: Buffer
  packed: Partial<Record<keyof typeof PACKINGS, Promise<Buffer>>>
}

/** Serves the built page from memory. Files that the build hasn't compressed are compressed when first requested. */
export const servePage = (folder: string, settings: Settings) => {
  const files = new Map<string, PageFile>()
  const captcha = settings.APP_CHECK_RECAPTCHA_V3_SITE_KEY
    ? 'https://www.google.com/recaptcha/ https://www.gstatic.com/recaptcha/'
    : ''
  const settingsForPage = pageSettings(settings)
  const add = (path: string, plain: Buffer, packed: PageFile['packed'] = {}) => {
    const cache = path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache'
    const headers = { ...headersOf(path, { scripts: captcha }), 'Cache-Control': cache, Vary: 'Accept-Encoding' }
    files.set(path, { headers, plain, packed })
  }
  for (const name of existsSync(folder) ? readdirSync(folder, { recursive: true, encoding: 'utf8' }) : []) {
    const path = join(folder, name)
    if (name.endsWith(PACKED) || !statSync(path).isFile()) continue
    const plain = readFileSync(path)
    const br = existsSync(path + PACKED) ? Promise.resolve(readFileSync(path + PACKED)) : undefined
    const content = name.endsWith('.html') ? Buffer.from(withSettings(`${plain}`, settingsForPage)) : plain
    add(`/${name.split(sep).join('/')}`, content, { br })
  }
  // The desktop has its own copy of the page's files, and only requests the settings of this deployment.
  add('/settings.json', Buffer.from(JSON.stringify(settingsForPage)))

  return async (request: Request): Promise<Response | null> => {
    const { pathname } = new URL(request.url)
    // The path after /t/ names a published thread, which side/thread.html then loads.
    const file = files.get(
      pathname === '/' ? '/index.html' : pathname.startsWith('/t/') ? '/side/thread.html' : pathname,
    )
    if (!file || !['GET', 'HEAD'].includes(request.method)) return null
    const headers = new Headers(file.headers)
    let body = file.plain
    const accepted = request.headers.get('accept-encoding') ?? ''
    const packing = /\bbr\b/.test(accepted) ? 'br' : /\bgzip\b/.test(accepted) ? 'gzip' : null
    if (packing && /text|svg|json/.test(file.headers['Content-Type'])) {
      body = await (file.packed[packing] ??= PACKINGS[packing](file.plain))
      headers.set('Content-Encoding', packing)
    }
    // All responses share these bytes, so they don't count towards a caller's memory.
    memoryShare.getStore()?.end()
    return new Response(request.method === 'HEAD' ? null : (body as Uint8Array<ArrayBuffer>), { headers })
  }
}
