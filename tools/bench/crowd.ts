import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { WebSocket } from 'ws'
import { startService } from './service'

/** A thread that loads the page again and again for 5 seconds, and reports how long each time took. */
const visitor = `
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

/** Talks to the live database in the vendor's protocol. `ask` waits for the response, `say` doesn't. */
const connectLive = async (address: string, token = '') => {
  const socket = new WebSocket(`${address.replace('http', 'ws')}/.ws?v=5`)
  await once(socket, 'message')
  let request = 0
  const say = (a: string, b: object) => {
    const frames = JSON.stringify({ t: 'd', d: { r: ++request, a, b } }).match(/.{1,16384}/gs)!
    if (frames.length > 1) socket.send(String(frames.length))
    for (const frame of frames) socket.send(frame)
    return `"r":${request},`
  }
  const ask = async (a: string, b: object) => {
    const mark = say(a, b)
    for await (const [data] of on(socket)) if (data.toString().includes(mark)) return data.toString()
  }
  if (token) await ask('auth', { cred: token })
  return { say, ask, close: () => socket.terminate() }
}

async function* on(socket: WebSocket) {
  while (socket.readyState === socket.OPEN) yield once(socket, 'message')
}

const keys = (count: number, valueAt: (i: number) => unknown) =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`k${i}`, valueAt(i)]))

const SIGN_IN = '/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword?key=x'
const SIGN_UP = '/identitytoolkit.googleapis.com/v1/accounts:signUp?key=x'
const JSON_BODY = { 'content-type': 'application/json' }

/** Makes a request look as if it came from another network. */
const fromNetwork = (network: number) => ({ 'x-forwarded-for': `203.0.113.${network}` })

/** Opens many connections, 100 at a time. */
const openMany = async <T>(count: number, open: (i: number) => Promise<T>) => {
  const all: T[] = []
  for (let i = 0; i < count; i += 100)
    all.push(...(await Promise.all(Array.from({ length: Math.min(100, count - i) }, (_, at) => open(i + at)))))
  return all
}

const post = async (url: string, body: object | Buffer, token = '', headers = {}) => {
  const answer = await fetch(url, {
    method: 'POST',
    headers: { ...JSON_BODY, ...headers, ...(token && { authorization: `Bearer ${token}` }) },
    body: Buffer.isBuffer(body) ? new Uint8Array(body) : JSON.stringify(body),
  })
  if (!answer.ok) throw new Error(`${answer.status}`)
  return answer
}

/** Repeats each work for ever, in the background. */
const repeatForever = (tasks: (() => Promise<unknown>)[]) => {
  for (const work of tasks)
    void (async () => {
      for (;;) await work().catch(() => wait(10))
    })()
}

/** Creates another account, to put load on the service. */
const newMember = async ({ url, token }: ServiceAccess) => {
  const code = `C${Date.now()}`
  await post(`${url}/admin/invite-create`, { code, role: 'domestic' }, token)
  const account = { email: `${code}@exemplo.com`, password: 'uma senha boa', returnSecureToken: true }
  const { idToken, localId } = await (await post(url + SIGN_UP, account)).json()
  await post(`${url}/claim-invite`, { code }, idToken)
  return { token: idToken as string, uid: localId as string }
}

type Service = Awaited<ReturnType<typeof startService>>
type ServiceAccess = Pick<Service, 'url' | 'token'>

/** The loads that others put on the service. */
export const others: Record<string, (service: ServiceAccess) => Promise<void>> = {
  nobody: async () => {},
  'a stranger who listens 100,000 times and keeps changing their name': async ({ url }) => {
    const { idToken, localId } = await (
      await post(url + SIGN_UP, { returnSecureToken: true }, '', fromNetwork(9))
    ).json()
    const place = `users/${localId}/profile`
    const clients = await openMany(100, async () => {
      const client = await connectLive(url, idToken)
      for (let t = 1; t <= 1000; t++) client.say('q', { p: place, t, q: { i: '.key' }, h: '' })
      return client
    })
    repeatForever(
      clients.slice(0, 20).map(client => () => client.ask('p', { p: `${place}/name`, d: `${Math.random()}` })),
    )
    await wait(3000)
  },
  '500 wrong passwords a second, each from another part of one IPv6 network': async ({ url }) => {
    let sent = 0
    const guess = () => {
      const headers = { ...JSON_BODY, 'x-forwarded-for': `2001:db8:7:${(++sent % 65_536).toString(16)}::1` }
      const asked = request(url + SIGN_IN, { method: 'POST', headers, agent: false }, answer => answer.resume())
      asked.on('error', () => {}).end(JSON.stringify({ email: `p${sent % 5000}@exemplo.com`, password: 'errada' }))
    }
    setInterval(() => {
      for (let i = 0; i < 10; i++) guess()
    }, 20)
    await wait(3000)
  },
  'a member whose API answers with pictures of 34 MB': async service => {
    const picture = Buffer.alloc(34 * 1024 * 1024, 7)
    picture.write('\x89PNG', 'latin1')
    const body = Buffer.from(JSON.stringify({ data: [{ b64_json: picture.toString('base64') }] }))
    const api = createServer((asked, answer) => {
      asked.resume().once('end', () => answer.end(asked.url!.endsWith('/models') ? '{}' : body))
    }).listen(0, '127.0.0.1')
    await once(api, 'listening')
    const baseUrl = `http://127.0.0.1:${(api.address() as AddressInfo).port}/v1`
    const { token } = await newMember(service)
    const entry = { id: 'pintor', label: 'Pintor', kind: 'image', baseUrl, models: ['p'], apiKey: 'x' }
    await post(`${service.url}/me/llm-save`, entry, token)
    const ask = () => post(`${service.url}/image`, { prompt: 'Um gato', provider: 'pintor' }, token)
    repeatForever([ask, ask])
  },
  'a member who reads 20 MB of their data': async service => {
    const { url } = service
    const { token, uid } = await newMember(service)
    const client = await connectLive(url, token)
    for (let i = 0; i < 20; i++)
      await client.ask('p', { p: `users/${uid}/notes/n${i}`, d: { text: 'x'.repeat(1_000_000) } })
    client.close()
    const read = async () => {
      const answer = await fetch(`${url}/users/${uid}/notes.json?auth=${token}`)
      for await (const _ of answer.body!);
    }
    repeatForever([read, read])
  },
  'a member with requests of 45 MB': async service => {
    const { token } = await newMember(service)
    const messages = Array.from({ length: 100_000 }, () => ({ role: 'user', content: 'palavra boa '.repeat(34) }))
    const body = Buffer.from(JSON.stringify({ provider: 'demonstration', messages }))
    const ask = async () => (await post(`${service.url}/chat`, body, token)).text()
    repeatForever([ask, ask])
  },
  'strangers with 12,500 idle connections': async ({ url }) => {
    await openMany(12_500, async i => {
      const socket = new WebSocket(`${url.replace('http', 'ws')}/.ws?v=5`, { headers: fromNetwork(i % 4) })
      socket.on('error', () => {})
      await Promise.race([once(socket, 'open'), once(socket, 'close')])
    })
  },
  'strangers with 1,000 requests that send nothing': async ({ url }) => {
    await openMany(1000, async i => {
      // The service asks for the body, which then never comes.
      const headers = { ...JSON_BODY, ...fromNetwork(i % 4), 'content-length': 1_000_000, expect: '100-continue' }
      const sent = request(`${url}/users.json`, { method: 'PUT', headers, agent: false })
      sent.on('error', () => {}).flushHeaders()
      await once(sent, 'continue')
    })
  },
  'strangers with 3,000 wrong passwords': async ({ url }) => {
    await openMany(3000, async i => {
      const sent = request(url + SIGN_IN, {
        method: 'POST',
        headers: { ...JSON_BODY, ...fromNetwork(i % 30) },
        agent: false,
      })
      sent.on('error', () => {}).end(JSON.stringify({ email: `p${i % 300}@exemplo.com`, password: 'errada' }))
      await once(sent, 'finish')
    })
  },
}

/** Runs one of `others` in a thread of its own, so that it takes no time from the person whose requests are measured. */
const othersWorker = `
  const { parentPort, workerData: { file, name, service } } = require('node:worker_threads')
  import('vite').then(async ({ runnerImport }) => {
    const { module } = await runnerImport(file)
    await module.others[name](service)
    parentPort.postMessage('here')
  })`

/** Measures a signed-in person's requests beside one of `others`: the slowest of three each, or their error. */
const workBeside = async ({ url, token, uid, account }: Service, live: Awaited<ReturnType<typeof connectLive>>) => {
  const messages = [{ role: 'user', content: 'palavra boa '.repeat(250_000) }]
  const tasks = [
    async () => {
      if (!(await live.ask('p', { p: `users/${uid}/notes/a`, d: Date.now() }))) throw new Error('cut off')
    },
    async () => (await post(`${url}/chat`, { provider: 'demonstration', messages }, token)).text(),
    async () => (await post(url + SIGN_IN, account)).text(),
  ]
  return Promise.all(
    tasks.map(async work => {
      let longest = 0
      for (let i = 0; i < 3; i++) {
        const start = performance.now()
        const failed = await work().then(
          () => '',
          (error: Error) => String(error.cause ?? error),
        )
        if (failed) return failed
        longest = Math.max(longest, performance.now() - start)
      }
      return `${longest.toFixed(0)} ms`
    }),
  )
}

const measureOthers = async () => {
  console.log(`\n| beside a person | live connection | sending 3 MB | signing in |\n| --- | ---: | ---: | ---: |`)
  for (const name of Object.keys(others)) {
    const service = await startService({ VELMORA_PROXY: '1', MODEL_PRIVATE: '1' })
    try {
      const live = await connectLive(service.url, service.token)
      const { url, token } = service
      const workerData = { file: resolve('tools/bench/crowd.ts'), name, service: { url, token } }
      const crowd = new Worker(othersWorker, { eval: true, workerData })
      await once(crowd, 'message')
      console.log(`| ${name} | ${(await workBeside(service, live)).join(' | ')} |`)
      await crowd.terminate()
      live.close()
    } finally {
      await service.stop()
    }
  }
}

/** Measures how long the page takes to load, and a person's requests, while others keep the service busy. */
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
    const [waits] = await once(new Worker(visitor, { eval: true, workerData: service.url }), 'message')
    console.log(`| ${name} | ${waits[waits.length >> 1].toFixed(0)} ms | ${waits.at(-1).toFixed(0)} ms |`)
  }
  try {
    console.log('| beside the page | it waits (median) | longest |\n| --- | ---: | ---: |')
    await measure('nobody')
    for (const [name, { token, send }] of Object.entries(crowds)) {
      let busy = true
      const clients = await Promise.all(Array.from({ length: 4 }, () => connectLive(service.url, token)))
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
  await measureOthers()
}
