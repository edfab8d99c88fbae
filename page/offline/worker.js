/*
 * Starts the program without a network. The build puts three constants before this text: VERSION; FILES, all files of this
 * version, with addresses that change with their content; and SHELL, those of them that every start needs, with the pages.
 */
const CACHES = 'velmora-parts-'
const PAGES = { '/': '/', '/index.html': '/', '/preview.html': '/preview.html' }
/** How long a weak network may keep people from the page that the device has, in ms. */
const PATIENCE = 3000

const ours = async () => (await caches.keys()).filter(name => name.startsWith(CACHES))
const pathOf = ({ url }) => new URL(url).pathname
/** What a file is called in every version. */
const nameOf = path => path.replace(/-.{8}(?=\.\w+$)/, '')

/** The files that the device keeps, of all versions. */
const keptFiles = async () => {
  const kept = []
  for (const name of await ours()) kept.push(...(await (await caches.open(name)).keys()).map(pathOf))
  return kept
}

/** The shell comes whole or not at all: the service may be replaced meanwhile. What people used before comes with it. */
const install = async () => {
  const used = new Set((await keptFiles()).map(nameOf))
  const cache = await caches.open(CACHES + VERSION)
  await cache.addAll([...SHELL, ...FILES.filter(file => !SHELL.includes(file) && used.has(nameOf(file)))])
  const page = await (await cache.match('/')).text()
  if (page.match(/\/assets\/[^"]+/g).every(file => FILES.includes(file))) return
  await caches.delete(CACHES + VERSION)
  throw new Error('Another version came in between.')
}

/** This comes when no page of an older version is open any more: until then they find their files. */
const begin = async () => {
  const old = (await caches.keys()).filter(name => name.startsWith('velmora-') && name !== CACHES + VERSION)
  await Promise.all(old.map(name => caches.delete(name)))
  await clients.claim()
}

/** The service's own page, so that a new version comes with the next load; without it, the newest that is here. */
const answerPage = async (request, path) => {
  const late = new Promise(done => setTimeout(done, PATIENCE))
  const answer = await Promise.race([fetch(request), late]).catch(() => null)
  if (answer?.ok) return answer
  for (const name of (await ours()).reverse()) {
    const kept = await (await caches.open(name)).match(path)
    if (kept) return kept
  }
  return fetch(request)
}

/** What is used for the first time stays. */
const answerFile = async request => {
  const kept = await caches.match(request, { ignoreVary: true })
  if (kept) return kept
  const answer = await fetch(request)
  if (answer.ok) {
    const copy = answer.clone()
    const keeping = caches.open(CACHES + VERSION).then(cache => cache.put(request, copy))
    keeping.catch(() => {}) // Without room for it, it comes from the service each time.
  }
  return answer
}

/** Keeps what the page had loaded before this worker was there. */
const keep = async addresses => {
  const kept = await keptFiles()
  const cache = await caches.open(CACHES + VERSION)
  const files = new Set(addresses.map(url => pathOf({ url })))
  await cache.addAll(FILES.filter(file => files.has(file) && !kept.includes(file)))
}

addEventListener('install', event => event.waitUntil(install()))
addEventListener('activate', event => event.waitUntil(begin()))
addEventListener('message', event => event.waitUntil(keep(event.data)))
addEventListener('fetch', event => {
  const { request } = event
  const { origin, pathname } = new URL(request.url)
  // What isn't the program's own goes its way as if nobody stood here.
  if (request.method !== 'GET' || origin !== location.origin) return
  if (request.mode === 'navigate') {
    if (Object.hasOwn(PAGES, pathname)) event.respondWith(answerPage(request, PAGES[pathname]))
  } else if (pathname.startsWith('/assets/') || pathname === '/early.js') event.respondWith(answerFile(request))
})
