import { mkdtempSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, vi } from 'vitest'
import type { McpServerSummary } from '../../common/mcp/summary'
import { newAccount } from '../account'
import { stopPrograms } from '../process'
import type { Keychain, Question } from '../window'
import { newToolServers } from './index'

/** For tests: the folder for the data of all simulated computers. */
export const home = mkdtempSync(join(tmpdir(), 'velmora-mcp-'))
afterAll(() => rmSync(home, { recursive: true, force: true }))

/** The command of a published tool server, as it is installed from npm. */
export const publishedServer = (name: string, ...args: string[]) => {
  const folder = dirname(createRequire(import.meta.url).resolve(`@modelcontextprotocol/${name}/package.json`))
  return { command: process.execPath, args: [join(folder, 'dist/index.js'), ...args] }
}

/** The command of a small server. `calls` is the code that answers a tool call, and `atStart` runs first. */
export const scriptedServer = (calls: string, atStart = '') => ({
  command: process.execPath,
  args: [
    '-e',
    `${atStart}
    const say = (id, result) => console.log(JSON.stringify({ jsonrpc: '2.0', id, result }))
    const tools = [{ name: 'fazer' }]
    const text = text => ({ content: [{ type: 'text', text }] })
    require('readline').createInterface({ input: process.stdin }).on('line', line => {
      const { id, method, params } = JSON.parse(line)
      if (method === 'initialize') say(id, { protocolVersion: params.protocolVersion, capabilities: {} })
      if (method === 'tools/list') say(id, { tools })
      if (method === 'tools/call') { ${calls} }
    })`,
  ],
})

/** A fake keychain that reverses texts instead of encrypting them. */
export const keychain: Keychain = {
  encrypt: async (text: string) => Buffer.from([...text].reverse().join('')),
  decrypt: async (encrypted: Buffer) => [...`${encrypted}`].reverse().join(''),
}
export const noKeychain: Keychain = { encrypt: async () => null, decrypt: async () => null }

/** Simulates a computer with the desktop program. `answer` is what the person answers to its questions. */
export const startComputer = (data = mkdtempSync(join(home, 'data-')), keys = keychain) => {
  const { account, set } = newAccount()
  const computer = {
    data,
    signIn: set,
    questions: [] as (Question & { signal?: AbortSignal })[],
    answer: true as boolean | Promise<boolean>,
    opened: [] as string[],
  }
  const ask = async (question: Question, signal?: AbortSignal) => {
    computer.questions.push({ ...question, signal })
    return computer.answer
  }
  const openInBrowser = async (address: string) => {
    computer.opened.push(address)
    const page = await (await fetch(address)).text()
    const back = new URL(page.match(/href="([^"]+)"/)![1].replaceAll('&amp;', '&'))
    // Other requests must not disturb the sign-in.
    for (const path of ['/callback?state=x&error=access_denied', '//']) await fetch(back.origin + path)
    await fetch(back)
  }
  const { velmoraMcp, forEngines } = newToolServers({ ask, openInBrowser, keychain: keys }, account, data)
  set('ana')
  // If the tests ended while programs are being stopped, these would stay suspended for ever.
  afterAll(() => {
    set(null)
    return stopPrograms()
  })
  const summaryOf = async (nome: string) => (await velmoraMcp.list()).find(one => one.nome === nome)!
  const becomes = (nome: string, status: McpServerSummary['status']) =>
    vi.waitFor(async () => expect((await summaryOf(nome)).status).toBe(status), 15_000)
  return Object.assign(computer, velmoraMcp, { forEngines, summaryOf, becomes })
}
