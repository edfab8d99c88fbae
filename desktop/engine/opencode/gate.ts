import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { pathToFileURL } from 'node:url'
import { realPath } from '../../folders'
import { startLocalServer } from '../../local-server'
import type { Models } from '../models'
import { readGuide } from '../project'
import { forwardToModels, sendError } from './model-proxy'
import type { Call } from './steps'

/** A call about which the plugin asks, before opencode runs it. */
export interface PluginCall extends Call {
  sessionID: string
  callID: string
}

/** The decision about a call: refused, with the reason for the agent, or allowed, perhaps with other arguments. */
export type Verdict = { refused: string } | { args?: Record<string, unknown> }

/** The arguments for a call that we have already run ourselves. Only the tools of our plugin accept them. */
export const finishedCallArgs = (done: string) => ({ done, filePath: '', patchText: '' })

/** The text of a file that opencode has shown to an agent. */
export interface ShownFile {
  path: string
  text: string
}

/** A message of the conversation that opencode sends to a model. `state` belongs to an earlier call. */
interface Message {
  parts: { text?: string; state?: { input?: object } }[]
}

/** The result of a call in opencode. */
interface Result {
  output: string
  /** The paths of the guides, such as AGENTS.md, that opencode has added to a file, and the text of the file that it shows. */
  metadata: { loaded?: string[]; display?: object }
}

/** The texts of the guides for a file, in the form in which opencode adds them. */
const textOfGuides = async (project: string, guides: string[]) => {
  const texts = await Promise.all(guides.map(path => readGuide(project, path)))
  const sections = guides.flatMap((path, at) => (texts[at] ? `Instructions from: ${path}\n${texts[at]}` : []))
  return sections.length ? `\n\n<system-reminder>\n${sections.join('\n\n')}\n</system-reminder>` : ''
}

/** How often a blank is sent to keep the plugin's request alive, in ms: the person may think for hours. */
const KEEP_ALIVE_MS = 20_000

/**
 * Runs inside opencode, which loads it as text, so it can't use anything from outside. It asks us before each call of a tool:
 * opencode's own rules don't follow links and redirections, and can't change during a turn.
 */
const plugin = async ({ directory }: { directory: string }) => {
  const { VELMORA_GATE = '', VELMORA_KEY } = process.env
  const ask = async (question: object) => {
    const headers = { Authorization: `Bearer ${VELMORA_KEY}` }
    // In opencode, `fetch` has a timeout unless it is switched off.
    const request = { method: 'POST', headers, body: JSON.stringify(question), timeout: false }
    return (await fetch(VELMORA_GATE, request)).json()
  }
  await ask({ directory, guides: [] })
  /** Replaces an "@". After a letter or "_", opencode takes it for a part of an e-mail address. */
  const HIDDEN = '\u2060_@'
  /** The arguments that models wrote, by those with which the call ran. Models get their own ones back. */
  const originalArgs = new Map<string, object>()
  const writer = { description: '', args: {}, execute: async ({ done }: { done: string }) => done }
  const definitions = new Map<string, object>()
  return {
    // opencode's own tools would also replace text that only resembles the old one. These only report what our gate has written.
    tool: { edit: writer, write: writer, apply_patch: writer },
    // opencode first describes its own tool, and then ours with the same name, which takes over that description.
    'tool.definition': async ({ toolID }: { toolID: string }, definition: { description: string }) => {
      if (definition.description) definitions.set(toolID, { ...definition })
      else Object.assign(definition, definitions.get(toolID))
    },
    'tool.execute.before': async (call: { tool: string }, given: { args: Record<string, unknown> }) => {
      const { refused, args } = (await ask({ ...call, args: given.args })) as { refused?: string; args?: object }
      if (refused) throw new Error(refused)
      // opencode would read any file whose path follows an "@", wherever it is, and show it to the subagent.
      const forSubagent = call.tool === 'task' && { prompt: `${given.args.prompt}`.replaceAll('@', HIDDEN) }
      const changed = forSubagent || args
      if (changed) originalArgs.set(JSON.stringify({ ...given.args, ...changed }), { ...given.args })
      Object.assign(given.args, changed)
    },
    // opencode would add guides that are links to files outside, so ours replace them. The text of the file itself can't match
    // here, since its lines begin with numbers.
    'tool.execute.after': async ({ tool, sessionID }: { tool: string; sessionID: string }, result: Result) => {
      if (tool !== 'read') return
      const { loaded = [], display } = result.metadata
      const { told } = await ask({ directory, guides: loaded, sessionID, display })
      result.output = result.output.replace(/(\n<\/content>)\n[\s\S]*/, '$1') + told
    },
    // Commands would inherit opencode's keys, and a model could have them printed.
    'shell.env': async (_: unknown, { env }: { env: Record<string, string> }) => {
      for (const name of Object.keys(process.env)) if (/^(VELMORA|OPENCODE)_/.test(name)) env[name] = ''
    },
    'experimental.chat.messages.transform': async (_: unknown, { messages }: { messages: Message[] }) => {
      for (const part of messages.flatMap(({ parts }) => parts)) {
        const { state, text } = part
        if (state?.input) state.input = originalArgs.get(JSON.stringify(state.input)) ?? state.input
        if (text) part.text = text.replaceAll(HIDDEN, '@')
      }
    },
  }
}

/**
 * Starts the server through which opencode reaches the service's models, and its plugin asks about calls. Any error there refuses
 * the call. All programs of this machine can reach the server, so it wants a key that is new for each start.
 */
export const openGate = async (
  models: Models,
  judge: (call: PluginCall) => Promise<Verdict>,
  rememberShown: (sessionID: string, shown: ShownFile) => unknown,
) => {
  const key = `vlk_${randomUUID()}`
  const guarded = new Set<string | null>()
  /** The web pages that opencode has yet to fetch, by their paths on this server. */
  const pages = new Map<string, IncomingMessage>()

  const handle = async (request: IncomingMessage, response: ServerResponse) => {
    const page = pages.get(request.url!)
    if (page) {
      pages.delete(request.url!)
      response.writeHead(page.statusCode!, { 'Content-Type': page.headers['content-type'] ?? 'text/plain' })
      return page.once('error', () => response.destroy()).pipe(response)
    }
    if (request.headers.authorization !== `Bearer ${key}`)
      return sendError(response, 401, 'credencial de sessao invalida')
    const body = await text(request)
    if (request.url!.startsWith('/v1/')) return forwardToModels(models, request, body, response)
    // Appended to the address of the service, any other path could name another host.
    if (request.url !== '/') return sendError(response, 404, 'endereco desconhecido')
    const question: PluginCall | { directory: string; guides: string[]; sessionID: string; display?: ShownFile } =
      JSON.parse(body)
    if ('guides' in question) {
      guarded.add(realPath(question.directory))
      if (question.display) await rememberShown(question.sessionID, question.display)
      return response.end(JSON.stringify({ told: await textOfGuides(question.directory, question.guides) }))
    }
    const keepAlive = setInterval(() => response.write(' '), KEEP_ALIVE_MS)
    const verdict = await judge(question).catch((error: Error) => ({ refused: error.message }))
    clearInterval(keepAlive)
    response.end(JSON.stringify(verdict))
  }
  const { address, close } = await startLocalServer(
    (request, response) => void handle(request, response).catch(() => response.destroy()),
  )
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
  const file = join(folder, 'gate.mjs')
  writeFileSync(file, `export const velmora = ${plugin}`)
  return {
    plugin: pathToFileURL(file).href,
    address,
    env: { VELMORA_GATE: address, VELMORA_KEY: key },
    /** Whether our plugin runs for a folder. */
    guards: (folder: string) => guarded.has(realPath(folder)),
    /** Returns the address at which opencode can fetch a web page that we have opened, once. */
    servePage(page: IncomingMessage) {
      const path = `/${randomUUID()}`
      pages.set(path, page)
      page.once('close', () => pages.delete(path))
      return address + path
    },
    close() {
      close()
      for (const page of pages.values()) page.destroy()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

export type Gate = Awaited<ReturnType<typeof openGate>>
