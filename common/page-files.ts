import { getMimeType, mimes } from 'hono/utils/mime'

/* Response headers for files, whether the service, the desktop's own window or the preview of projects serves them. */

const TYPES = { ...mimes, wav: 'audio/wav' }
export const mimeTypeOf = (path: string) => getMimeType(path, TYPES) ?? 'application/octet-stream'

/** The preview runs untrusted code, so its policy sandboxes it: without an origin, it can't reach the program. */
const PREVIEW = '/preview.html'
const previewPolicy = [
  `default-src * data: blob: 'unsafe-inline' 'unsafe-eval'`,
  `frame-ancestors 'self'`,
  `sandbox allow-scripts allow-forms allow-modals allow-popups`,
].join('; ')

/** Allows only the program's own scripts, but all connections, since people enter addresses of model servers. */
const policyWith = ({ scripts = '', frames = '' }: AllowedOrigins) =>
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

/** Other origins from which a page may load scripts and frames. */
interface AllowedOrigins {
  scripts?: string
  frames?: string
}

/** The headers for a file by its path, which begins with a slash. */
export const headersOf = (path: string, allowed: AllowedOrigins = {}): Record<string, string> => ({
  'Content-Type': mimeTypeOf(path),
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'strict-origin-when-cross-origin',
  // The documentation uses these fonts too, and the console shows it in the preview, where it has no origin.
  ...(path.endsWith('.woff2') && { 'Access-Control-Allow-Origin': '*' }),
  ...(path.endsWith('.html') && {
    'Content-Security-Policy': path === PREVIEW ? previewPolicy : policyWith(allowed),
  }),
})

/** Puts the settings into a page's `<meta>` element, where page/account/settings.ts reads them. */
export const withSettings = (page: string, settings: object) => {
  const content = JSON.stringify(settings).replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;')
  return page.replace('name="velmora" content="{}"', () => `name="velmora" content="${content}"`)
}
