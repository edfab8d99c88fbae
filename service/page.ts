import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { extname, join, sep } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import type { Settings } from './settings'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
}

/** What the page needs to know of this deployment; page/account/settings.ts reads it. */
const pageSettings = (settings: Settings) => {
  const email = {
    publicKey: settings.EMAILJS_PUBLIC_KEY,
    serviceId: settings.EMAILJS_SERVICE_ID,
    templateId: settings.EMAILJS_TEMPLATE_ID,
  }
  if (settings.VELMORA_ACCOUNTS === 'device') {
    return {
      localInvites: settings.LOCAL_INVITES.split(/[\s,]+/).filter(Boolean),
      localSalt: settings.LOCAL_SALT,
      email,
    }
  }
  const embedded = { apiKey: 'embedded', authDomain: 'velmora.invalid', projectId: 'velmora', embedded: true }
  return { hosted: settings.FIREBASE_CONFIG ?? embedded, siteKey: settings.APP_CHECK_RECAPTCHA_V3_SITE_KEY, email }
}

/** Only the program's own scripts run. People type the addresses of their own model servers, so connections are open. */
const contentPolicy = (settings: Settings) => {
  const check = settings.APP_CHECK_RECAPTCHA_V3_SITE_KEY
    ? ' https://www.google.com/recaptcha/ https://www.gstatic.com/recaptcha/'
    : ''
  return [
    `default-src 'self'`,
    `script-src 'self'${check}`,
    `style-src 'self'`,
    `style-src-attr 'unsafe-inline'`,
    `img-src * data: blob:`,
    `connect-src *`,
    `frame-src 'self'${check}`,
    `object-src 'none'`,
    `base-uri 'none'`,
    `form-action 'self'`,
    `frame-ancestors 'none'`,
  ].join('; ')
}

/** A preview runs whatever code people look at, and therefore without an origin: it reaches nothing of the program. */
const PREVIEW = '/preview.html'
const previewPolicy = [
  `default-src * data: blob: 'unsafe-inline' 'unsafe-eval'`,
  `frame-ancestors 'self'`,
  `sandbox allow-scripts allow-forms allow-modals allow-popups`,
].join('; ')

/** The first who asks waits for the packing, and the best one takes seconds for a large file. */
const brotli = (bytes: Buffer) =>
  promisify(brotliCompress)(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: bytes.length > 1_000_000 ? 9 : 11 } })

const PACKINGS = { br: brotli, gzip: promisify(gzip) }

interface File {
  type: string
  plain: Buffer
  packed: Partial<Record<keyof typeof PACKINGS, Promise<Buffer>>>
  lasting: boolean
}

/** The built page, read once and packed once: a first visit is one small answer per file. */
export const servePage = (folder: string, settings: Settings) => {
  const files = new Map<string, File>()
  for (const name of existsSync(folder) ? readdirSync(folder, { recursive: true, encoding: 'utf8' }) : []) {
    const path = join(folder, name)
    if (!statSync(path).isFile()) continue
    const type = TYPES[extname(name)] ?? 'application/octet-stream'
    let plain: Buffer = readFileSync(path)
    if (name.endsWith('.html')) {
      const content = JSON.stringify(pageSettings(settings))
        .replaceAll('&', '&amp;')
        .replaceAll('"', '&quot;')
        .replaceAll('<', '&lt;')
      plain = Buffer.from(
        plain.toString().replace('name="velmora" content="{}"', () => `name="velmora" content="${content}"`),
      )
    }
    files.set(`/${name.split(sep).join('/')}`, { type, plain, packed: {}, lasting: name.startsWith('assets') })
  }
  const policy = contentPolicy(settings)

  return async (request: Request): Promise<Response | null> => {
    const { pathname } = new URL(request.url)
    // What stands behind /t/ names a published thread, which its page asks for.
    const file = files.get(
      pathname === '/' ? '/index.html' : pathname.startsWith('/t/') ? '/side/thread.html' : pathname,
    )
    if (!file || !['GET', 'HEAD'].includes(request.method)) return null
    const headers = new Headers({
      'Content-Type': file.type,
      'Cache-Control': file.lasting ? 'public, max-age=31536000, immutable' : 'no-cache',
      'X-Content-Type-Options': 'nosniff',
      'Referrer-Policy': 'strict-origin-when-cross-origin',
      Vary: 'Accept-Encoding',
    })
    if (file.type.startsWith('text/html')) {
      headers.set('Content-Security-Policy', pathname === PREVIEW ? previewPolicy : policy)
    }
    let body = file.plain
    const accepted = request.headers.get('accept-encoding') ?? ''
    const packing = /\bbr\b/.test(accepted) ? 'br' : /\bgzip\b/.test(accepted) ? 'gzip' : null
    if (packing && /text|svg|json/.test(file.type)) {
      body = await (file.packed[packing] ??= PACKINGS[packing](file.plain))
      headers.set('Content-Encoding', packing)
    }
    return new Response(request.method === 'HEAD' ? null : new Uint8Array(body), { headers })
  }
}
