/*
 * The service worker, with which the program starts without a network. The build puts three constants before this text: VERSION;
 * FILES, the addresses of all scripts, styles and fonts of this version, which change with their content; and SHELL, those of
 * them that every start needs, with the pages and early.js.
 */
const CACHES = 'velmora-parts-'
const PAGES = { '/': '/', '/index.html': '/', '/preview.html': '/preview.html' }
/** How long to wait for the service's page before the stored one is shown, in ms. */
const PAGE_TIMEOUT_MS = 3000

const ourCaches = async () => (await caches.keys()).filter(name => name.startsWith(CACHES))
const pathOf = ({ url }) => new URL(url).pathname
/** The path of a file without its hash, which is the same in every version. */
const nameOf = path => path.replace(/-.{8}(?=\.\w+$)/, '')

/**
 * Whether a response is one of the service's files. A proxy where people have to sign in first, such as a company's, may respond
 * to every request with its own page.
 */
const isFile = response => response?.ok && !response.headers.get('Content-Type')?.includes('text/html')

/** The paths of all stored files, of any version. */
const keptFiles = async () => {
  const paths = []
  for (const name of await ourCaches()) paths.push(...(await (await caches.open(name)).keys()).map(pathOf))
  return paths
}

/** Stores the shell, and the other files that were used before. Fails if an update of the service came in between. */
const install = async () => {
  const used = new Set((await keptFiles()).map(nameOf))
  const cache = await caches.open(CACHES + VERSION)
  await cache.addAll([...SHELL, ...FILES.filter(file => !SHELL.includes(file) && used.has(nameOf(file)))])
  const page = await (await cache.match('/')).text()
  if (page.match(/\/assets\/[^"]+/g)?.every(file => FILES.includes(file))) return
  await caches.delete(CACHES + VERSION)
  throw new Error('Another version, or another page, came in between.')
}

/** Removes older versions. Browsers activate a worker once no page of an older version is open, so nobody needs them. */
const removeOldVersions = async () => {
  const old = (await caches.keys()).filter(name => name.startsWith('velmora-') && name !== CACHES + VERSION)
  await Promise.all(old.map(name => caches.delete(name)))
  await clients.claim()
}

/** Responds with the service's page, so that a new version arrives with the next load, or else with the newest stored page. */
const answerPage = async (request, path) => {
  const timeout = new Promise(done => setTimeout(done, PAGE_TIMEOUT_MS))
  const response = await Promise.race([fetch(request), timeout]).catch(() => null)
  if (response?.ok) return response
  for (const name of (await ourCaches()).reverse()) {
    const stored = await (await caches.open(name)).match(path)
    if (stored) return stored
  }
  return fetch(request)
}

/** Responds with a stored file. A new one is loaded from the service and stored. */
const answerFile = async request => {
  const stored = await caches.match(request, { ignoreVary: true })
  if (isFile(stored)) return stored
  const response = await fetch(request)
  if (isFile(response)) {
    const copy = response.clone()
    const keeping = caches.open(CACHES + VERSION).then(cache => cache.put(request, copy))
    keeping.catch(() => {}) // Without room for the file, it comes from the service each time.
  }
  return response
}

/** Stores the files that the page had loaded before this worker started. */
const storeLoadedFiles = async addresses => {
  const storedFiles = await keptFiles()
  const cache = await caches.open(CACHES + VERSION)
  const files = new Set(addresses.map(url => pathOf({ url })))
  await cache.addAll(FILES.filter(file => files.has(file) && !storedFiles.includes(file)))
}

addEventListener('install', event => event.waitUntil(install()))
addEventListener('activate', event => event.waitUntil(removeOldVersions()))
addEventListener('message', event => event.waitUntil(storeLoadedFiles(event.data)))
addEventListener('fetch', event => {
  const { request } = event
  const { origin, pathname } = new URL(request.url)
  // The browser handles all other requests as usual.
  if (request.method !== 'GET' || origin !== location.origin) return
  if (request.mode === 'navigate') {
    if (Object.hasOwn(PAGES, pathname)) event.respondWith(answerPage(request, PAGES[pathname]))
  } else if (pathname.startsWith('/assets/') || pathname === '/early.js') event.respondWith(answerFile(request))
})
