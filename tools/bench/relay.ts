import { once } from 'node:events'
import { request } from 'node:http'
import { Worker } from 'node:worker_threads'
import { startService } from './service'

const STREAMS = 200
const TOKENS = 150

/** A model API in a worker thread, which answers once all streams are open. Each token is the time at which it was sent. */
const apiWorker = `
  const { createServer } = require('node:http')
  const { parentPort } = require('node:worker_threads')
  let listeners = []
  const server = createServer((request, response) => {
    request.resume()
    if (request.method !== 'POST') return response.writeHead(404).end()
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    let left = ${TOKENS}
    // Some 50 tokens a second, and no two streams in step.
    const say = () => {
      const content = String(performance.timeOrigin + performance.now()) + ' '
      response.write('data: ' + JSON.stringify({ choices: [{ index: 0, delta: { content } }] }) + '\\n\\n')
      if (--left) setTimeout(say, 10 + Math.random() * 20)
      else response.end('data: [DONE]\\n\\n')
    }
    listeners.push(say)
    if (listeners.length < ${STREAMS}) return
    for (const one of listeners) setTimeout(one, Math.random() * 20)
    listeners = []
  })
  server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port))`

/** The fastest possible relay, for comparison: a thread that only forwards bytes. */
const pipeWorker = `
  const { createServer, request } = require('node:http')
  const { parentPort, workerData } = require('node:worker_threads')
  const server = createServer((asked, response) => {
    const sent = request(workerData, { method: 'POST' }, answer => {
      response.writeHead(200, answer.headers)
      answer.pipe(response)
    })
    asked.pipe(sent)
  })
  server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port))`

/** Returns the delay of each token of one stream, in ms. */
const tokenDelays = (url: string, body: object, token = '') =>
  new Promise<number[]>((done, fail) => {
    const delays: number[] = []
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
    const sent = request(url, { method: 'POST', headers, agent: false }, answer => {
      answer.setEncoding('utf8')
      answer.on('data', (text: string) => {
        const now = performance.timeOrigin + performance.now()
        for (const [, moment] of text.matchAll(/"content":"([\d.]+) "/g)) delays.push(now - Number(moment))
      })
      answer.once('end', () => done(delays))
      answer.once('error', fail)
    })
    sent.once('error', fail)
    sent.end(JSON.stringify(body))
  })

const measure = async (name: string, url: string, body: object, token?: string) => {
  const streams = Array.from({ length: STREAMS }, () => tokenDelays(url, body, token))
  const delays = (await Promise.all(streams)).flat().sort((a, b) => a - b)
  if (delays.length !== STREAMS * TOKENS) throw new Error(`${delays.length} tokens of ${STREAMS * TOKENS} arrived`)
  const at = (part: number) => delays[Math.floor(delays.length * part)]
  console.log(`| ${name} | ${at(0.5).toFixed(2)} ms | ${at(0.99).toFixed(2)} ms |`)
}

/** Measures the delay that the service adds to each token, against the same API asked directly. */
export default async () => {
  const api = new Worker(apiWorker, { eval: true })
  const [port] = await once(api, 'message')
  const direct = `http://127.0.0.1:${port}/v1/chat/completions`
  const pipe = new Worker(pipeWorker, { eval: true, workerData: direct })
  const [pipePort] = await once(pipe, 'message')
  const service = await startService({ MODEL_API_BENCH: JSON.stringify({ baseUrl: direct, models: ['any'] }) })
  try {
    const ask = { stream: true, provider: 'bench', messages: [{ role: 'user', content: 'Oi' }] }
    console.log(`| ${STREAMS} streams at once | token late by (median) | slowest 1% |\n| --- | ---: | ---: |`)
    await measure('the API directly', direct, ask)
    await measure('through a bare pipe', `http://127.0.0.1:${pipePort}`, ask)
    await measure('through the service', `${service.url}/chat`, ask, service.token)
  } finally {
    await Promise.all([service.stop(), api.terminate(), pipe.terminate()])
  }
}
