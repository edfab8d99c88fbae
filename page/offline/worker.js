/*
 * Starts the program without a network. The build puts VERSION and FILES before this text: all files of one version, with
 * addresses that change with their content, and the pages, whose addresses stay.
 */
const CACHES = 'velmora-static-'
const PAGES = { '/': '/', '/index.html': '/', '/preview.html': '/preview.html' }
/** How long a weak network may keep people from the page that the device has, in ms. */
const PATIENCE = 3000

/** A version is kept whole or not at all: the service may be replaced while its files are fetched. */
const install = async () => {
  const cache = await caches.open(CACHES + VERSION)
  await cache.addAll(FILES)
  const page = await (await cache.match('/')).text()
  if (page.match(/\/assets\/[^"]+/g).every(file => FILES.includes(file))) return
  await caches.delete(CACHES + VERSION)
  throw new Error('Another version came in between.')
}

/** This comes when no page of an older version is open any more: until then they find their files. */
const begin = async () => {
  const old = (await caches.keys()).filter(name => name.startsWith(CACHES) && name !== CACHES + VERSION)
  await Promise.all(old.map(name => caches.delete(name)))
  await clients.claim()
}

/** The service's own page, so that a new version comes with the next load; without it, the newest that is here. */
const answerPage = async (request, path) => {
  const late = new Promise(done => setTimeout(done, PATIENCE))
  const answer = await Promise.race([fetch(request), late]).catch(() => null)
  if (answer?.ok) return answer
  for (const name of (await caches.keys()).reverse()) {
    const kept = name.startsWith(CACHES) && (await (await caches.open(name)).match(path))
    if (kept) return kept
  }
  return fetch(request)
}

const answerFile = async request => (await caches.match(request, { ignoreVary: true })) ?? fetch(request)

addEventListener('install', event => event.waitUntil(install()))
addEventListener('activate', event => event.waitUntil(begin()))
addEventListener('fetch', event => {
  const { request } = event
  const { origin, pathname } = new URL(request.url)
  // What isn't the program's own goes its way as if nobody stood here.
  if (request.method !== 'GET' || origin !== self.origin) return
  if (request.mode === 'navigate') {
    if (Object.hasOwn(PAGES, pathname)) event.respondWith(answerPage(request, PAGES[pathname]))
  } else if (pathname.startsWith('/assets/') || pathname === '/early.js') event.respondWith(answerFile(request))
})
