import { getMimeType, mimes } from 'hono/utils/mime'

/** What a browser is told of files, by whoever serves them: the service, the desktop's own window, or a project's preview. */

const TYPES = { ...mimes, wav: 'audio/wav' }
export const typeOf = (path: string) => getMimeType(path, TYPES) ?? 'application/octet-stream'

/** A preview runs whatever code people look at, and therefore without an origin: it reaches nothing of the program. */
const PREVIEW = '/preview.html'
const previewPolicy = [
  `default-src * data: blob: 'unsafe-inline' 'unsafe-eval'`,
  `frame-ancestors 'self'`,
  `sandbox allow-scripts allow-forms allow-modals allow-popups`,
].join('; ')

/** Only the program's own scripts run. People type the addresses of their own model servers, so connections are open. */
const policyWith = ({ scripts = '', frames = '' }: Allowed) =>
  [
    `default-src 'self'`,
    `script-src 'self' ${scripts}`,
    `style-src 'self'`,
    `style-src-attr 'unsafe-inline'`,
    `img-src * data: blob:`,
    `connect-src *`,
    `frame-src 'self' ${scripts} ${frames}`,
    `object-src 'none'`,
    `base-uri 'none'`,
    `form-action 'self'`,
    `frame-ancestors 'none'`,
  ].join('; ')

/** Addresses from which a page takes more than its own. */
interface Allowed {
  scripts?: string
  frames?: string
}

/** The headers of a file by its path, which begins with a slash. */
export const headersOf = (path: string, allowed: Allowed = {}): Record<string, string> => ({
  'Content-Type': typeOf(path),
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'strict-origin-when-cross-origin',
  // A page of ours that shows in a preview, without an origin, has the program's letters too.
  ...(path.endsWith('.woff2') && { 'Access-Control-Allow-Origin': '*' }),
  ...(path.endsWith('.html') && {
    'Content-Security-Policy': path === PREVIEW ? previewPolicy : policyWith(allowed),
  }),
})

/** What a page reads when it starts: page/account/settings.ts. */
export const withSettings = (page: string, settings: object) => {
  const content = JSON.stringify(settings).replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;')
  return page.replace('name="velmora" content="{}"', () => `name="velmora" content="${content}"`)
}
