import { once } from 'node:events'
import { request } from 'node:http'
import { Worker } from 'node:worker_threads'
import { WebSocket } from 'ws'
import { startService } from './service'

/** Somebody who loads the page again and again for 5 seconds, on a thread of their own. */
const visit = `
  const { parentPort, workerData } = require('node:worker_threads')
  const waits = []
  const load = async () => {
    const start = performance.now()
    await (await fetch(workerData, { headers: { connection: 'close' } })).text()
    waits.push(performance.now() - start)
  }
  const end = performance.now() + 5000
  const next = () => performance.now() < end ? load().then(() => setTimeout(next, 20)) : parentPort.postMessage(waits.sort((a, b) => a - b))
  next()`

/** Sends requests to the live database in the vendor's frames, the next when the last was answered. */
const speak = async (address: string, token = '') => {
  const socket = new WebSocket(`${address.replace('http', 'ws')}/.ws?v=5`)
  await once(socket, 'message')
  let request = 0
  const ask = async (a: string, b: object) => {
    const r = ++request
    const frames = JSON.stringify({ t: 'd', d: { r, a, b } }).match(/.{1,16384}/gs)!
    if (frames.length > 1) socket.send(String(frames.length))
    for (const frame of frames) socket.send(frame)
    const mark = `"r":${r},`
    for await (const [data] of on(socket)) if (data.toString().includes(mark)) return data.toString()
  }
  if (token) await ask('auth', { cred: token })
  return { ask, close: () => socket.terminate() }
}

async function* on(socket: WebSocket) {
  while (socket.readyState === socket.OPEN) yield once(socket, 'message')
}

const keys = (count: number, of: (i: number) => unknown) =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`k${i}`, of(i)]))

const SIGN_IN = '/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword?key=x'
const JSON_BODY = { 'content-type': 'application/json' }

/** Somebody out there, in one of many networks. */
const from = (network: number) => ({ 'x-forwarded-for': `203.0.113.${network}` })

/** Opens many connections, a few at a time, and ends them all. */
const openMany = async <T>(count: number, open: (i: number) => Promise<T>) => {
  const all: T[] = []
  for (let i = 0; i < count; i += 100)
    all.push(...(await Promise.all(Array.from({ length: Math.min(100, count - i) }, (_, of) => open(i + of)))))
  return all
}

/** What strangers do to everybody's service; each gives a function that ends it. */
const strangers: Record<string, (url: string) => Promise<() => void>> = {
  nobody: async () => () => {},
  'strangers with 12,500 idle connections': async url => {
    const sockets = await openMany(12_500, async i => {
      const socket = new WebSocket(`${url.replace('http', 'ws')}/.ws?v=5`, { headers: from(i % 4) })
      socket.on('error', () => {})
      await Promise.race([once(socket, 'open'), once(socket, 'close')])
      return socket
    })
    return () => {
      for (const socket of sockets) socket.terminate()
    }
  },
  'strangers with 1,000 requests that send nothing': async url => {
    const requests = await openMany(1000, async i => {
      // It is told to go on, and then doesn't.
      const headers = { ...JSON_BODY, ...from(i % 4), 'content-length': 1_000_000, expect: '100-continue' }
      const sent = request(`${url}/users.json`, { method: 'PUT', headers, agent: false })
      sent.on('error', () => {}).flushHeaders()
      await once(sent, 'continue')
      return sent
    })
    return () => {
      for (const sent of requests) sent.destroy()
    }
  },
  'strangers with 3,000 wrong passwords': async url => {
    const requests = await openMany(3000, async i => {
      const sent = request(url + SIGN_IN, { method: 'POST', headers: { ...JSON_BODY, ...from(i % 30) }, agent: false })
      sent.on('error', () => {}).end(JSON.stringify({ email: `p${i % 300}@exemplo.com`, password: 'errada' }))
      await once(sent, 'finish')
      return sent
    })
    return () => {
      for (const sent of requests) sent.destroy()
    }
  },
}
type Service = Awaited<ReturnType<typeof startService>>

/** What a signed-in person gets done meanwhile: the longest of three times each, or that it failed. */
const workBeside = async ({ url, token, uid, account }: Service, live: Awaited<ReturnType<typeof speak>>) => {
  const post = async (path: string, body: object) => {
    const headers = { ...JSON_BODY, authorization: `Bearer ${token}` }
    const answer = await fetch(url + path, { method: 'POST', headers, body: JSON.stringify(body) })
    await answer.text()
    if (!answer.ok) throw new Error(`${answer.status}`)
  }
  const messages = [{ role: 'user', content: 'palavra boa '.repeat(250_000) }]
  const works = [
    async () => {
      if (!(await live.ask('p', { p: `users/${uid}/notes/a`, d: Date.now() }))) throw new Error('cut off')
    },
    () => post('/chat', { provider: 'demonstration', messages }),
    () => post(SIGN_IN, account),
  ]
  return Promise.all(
    works.map(async work => {
      let longest = 0
      for (let i = 0; i < 3; i++) {
        const start = performance.now()
        const failed = await work().then(() => '', String)
        if (failed) return failed
        longest = Math.max(longest, performance.now() - start)
      }
      return `${longest.toFixed(0)} ms`
    }),
  )
}

const measureStrangers = async () => {
  console.log(`\n| beside a person | live connection | sending 3 MB | signing in |\n| --- | ---: | ---: | ---: |`)
  for (const [name, come] of Object.entries(strangers)) {
    const service = await startService({ VELMORA_PROXY: '1' })
    try {
      const live = await speak(service.url, service.token)
      const leave = await come(service.url)
      console.log(`| ${name} | ${(await workBeside(service, live)).join(' | ')} |`)
      leave()
      live.close()
    } finally {
      await service.stop()
    }
  }
}

/** How long the page waits while others keep the service busy, beside how long it waits alone. */
export default async () => {
  const service = await startService()
  const place = `users/${service.uid}`
  const crowds: Record<string, { token?: string; send: [action: string, body: object] }> = {
    'merges of 12,000 keys': {
      token: service.token,
      send: ['m', { p: `${place}/threads/a`, d: keys(12_000, i => i) }],
    },
    'merges of 1,000 keys': { token: service.token, send: ['m', { p: `${place}/notes/a`, d: keys(1000, i => i) }] },
    'threads of 90,000 values': {
      token: service.token,
      send: ['p', { p: `${place}/notes/b`, d: keys(9000, () => keys(9, i => `value ${i}`)) }],
    },
    'strangers with 14 MB': { send: ['m', { p: 'users', d: keys(1_000_000, i => i) }] },
  }
  const measure = async (name: string) => {
    const [waits] = await once(new Worker(visit, { eval: true, workerData: service.url }), 'message')
    console.log(`| ${name} | ${waits[waits.length >> 1].toFixed(0)} ms | ${waits.at(-1).toFixed(0)} ms |`)
  }
  try {
    console.log('| beside the page | it waits (median) | longest |\n| --- | ---: | ---: |')
    await measure('nobody')
    for (const [name, { token, send }] of Object.entries(crowds)) {
      let busy = true
      const clients = await Promise.all(Array.from({ length: 4 }, () => speak(service.url, token)))
      for (const { ask } of clients)
        void (async () => {
          while (busy) await ask(...send)
        })()
      await measure(name)
      busy = false
      for (const client of clients) client.close()
    }
  } finally {
    await service.stop()
  }
  await measureStrangers()
}
