import { once } from 'node:events'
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
}
