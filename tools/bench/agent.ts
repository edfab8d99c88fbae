import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { EngineEvent } from '../../common/coding'
import { NO_SERVERS } from '../../desktop/engine/fixture'
import { newHarness } from '../../desktop/engine/harness'

const FILES = 20_000
const ROUNDS = 9

const median = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]
const since = (moment: number) => performance.now() - moment

/** Creates a project of files of about 2 KB. Only the last one contains the word to be found. */
const newProject = () => {
  const project = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const line = 'export const answer = (question: string) => question.length // nothing to see here\n'
  for (let at = 0; at < FILES; at++) {
    if (at % 100 === 0) mkdirSync(join(project, `${at / 100}`))
    writeFileSync(
      join(project, `${Math.floor(at / 100)}/${at}.ts`),
      line.repeat(25) + (at === FILES - 1 ? 'Agulha' : ''),
    )
  }
  return project
}

/** Measures how quickly the agent finds a word in a large project, and how quickly it passes on what its model says. */
export default async () => {
  let spoke = 0
  const api = createServer(async (request, response) => {
    let body = ''
    for await (const piece of request) body += piece
    const say = (delta: object) => response.write(`data: ${JSON.stringify({ choices: [{ index: 0, delta }] })}\n\n`)
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const call = { name: 'search_files', arguments: '{"pattern":"agulha"}' }
    if (JSON.parse(body).messages.at(-1).role === 'user') say({ tool_calls: [{ index: 0, id: 'c', function: call }] })
    else {
      spoke = performance.now()
      say({ content: 'Achei.' })
    }
    response.end('data: [DONE]\n\n')
  }).listen(0, '127.0.0.1')
  await new Promise(done => api.once('listening', done))

  const cwd = newProject()
  const engine = newHarness(NO_SERVERS)
  const provedor = { id: 'local', label: '', models: ['any'] }
  const localUrl = `http://127.0.0.1:${(api.address() as AddressInfo).port}`
  await engine.start({ cwd, localUrl, provedor, backendUrl: '', deviceToken: async () => null, isPicked: () => true })
  const { id } = (await engine.request('POST', '/api/session')) as { id: string }
  const times = { search: [] as number[], word: [] as number[], grep: [] as number[] }
  try {
    for (let round = 0; round < ROUNDS; round++) {
      let began = 0
      await new Promise<void>((done, fail) => {
        const onEvent = ({ type }: EngineEvent) => {
          if (type === 'session.next.tool.called') began = performance.now()
          if (type === 'session.next.tool.success') times.search.push(since(began))
          if (type === 'session.next.text.delta') times.word.push(since(spoke))
          if (type === 'session.error') fail(new Error('The agent failed.'))
          if (type === 'session.idle') done()
        }
        void engine.subscribeEvents(onEvent, fail)
        void engine.request('POST', `/api/session/${id}/prompt`, { prompt: { text: 'Onde está a agulha?' } })
      })
      began = performance.now()
      await promisify(execFile)('grep', ['-rniF', 'agulha', cwd])
      times.grep.push(since(began))
    }
  } finally {
    await engine.stop()
    api.close()
    rmSync(cwd, { recursive: true, force: true })
  }
  console.log(`| ${FILES} files | median |\n| --- | ---: |`)
  console.log(`| the agent finds a word | ${median(times.search).toFixed(0)} ms |`)
  console.log(`| grep -rniF finds it | ${median(times.grep).toFixed(0)} ms |`)
  console.log(`| a word of the model is told after | ${median(times.word).toFixed(1)} ms |`)
}
