import { existsSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { ToolServers } from '../../../common/mcp/summary'
import { patternOf } from '../../../common/mcp/summary'
import { isWithin, realPath } from '../../folders'
import { MARK } from '../../process'
import type { Step } from '../asking'
import { deleteCard, editCard, runCard, serverCard, toolCard, writeCard } from '../cards'
import { BROKEN, failure } from '../failure'
import { LEFT_BEHIND, leavesFolder } from '../leaving'
import { isOfGit } from '../project'
import { type Change, changesOf, type Known, newPiece, newWhole, type Plan } from '../writing'
import { newPatch, partsOf } from './patch'
import type { OutsideSession } from './session'

/** A call of a tool in opencode, before it runs. */
export interface Call {
  tool: string
  args: Record<string, unknown>
}

/** The tool that the model called. opencode replaces invalid calls by calls of the tool "invalid", which only reports that. */
export const meantBy = ({ tool, args }: Call) => (tool === 'invalid' ? `${args.tool}` : tool)

/** opencode's tools that only read files, and those that do nothing themselves: the calls of a subagent are checked, too. */
const LOOKING = ['read', 'glob', 'grep', 'list', 'lsp']
const HARMLESS = ['todowrite', 'todoread', 'question', 'skill', 'task', 'invalid']
/** The tools that change files or run something. */
export const CHANGING = ['edit', 'write', 'apply_patch', 'bash']

const text = (value: unknown) => (typeof value === 'string' ? value : '')

/** The guides that opencode reads along with a file, in the folders between the file and the project's own folder. */
const guidesTo = (place: string, project: string) => {
  const guides: string[] = []
  for (let folder = dirname(place); folder !== project && isWithin(project, folder); folder = dirname(folder)) {
    guides.push(...['AGENTS.md', 'CLAUDE.md', 'CONTEXT.md'].map(name => join(folder, name)).filter(existsSync))
  }
  return guides
}

/** The files and folders that a call uses. Those of a command are checked by `leavesFolder`. */
const placesOf = ({ tool, args }: Call, project: string) => {
  if (tool === 'apply_patch')
    return partsOf(text(args.patchText)).flatMap(({ filePath, movesTo = filePath }) =>
      [filePath, movesTo].map(file => resolve(project, file)),
    )
  if (![...LOOKING, ...CHANGING].includes(tool) || tool === 'bash') return []
  // Each tool uses only one of these arguments, but a model may set both.
  const given = [args.filePath, args.path].map(text).filter(Boolean)
  return (given.length ? given : ['.']).map(path => resolve(project, path))
}

/** The path with which a call would leave the project's folder, if there is one. `lent` are files outside that it may read. */
export const wayOut = (call: Call, project: string, lent: Set<string>) => {
  const root = realPath(project)
  for (const place of placesOf(call, project)) {
    const real = realPath(place)
    const isFine = root && real && (isWithin(root, real) || (LOOKING.includes(call.tool) && lent.has(real)))
    if (!isFine) return real ?? place
  }
}

/** The path in a call that is neither a file nor a folder, if there is one. A pipe would block opencode. */
export const noFileOf = (call: Call, project: string) => {
  const places = placesOf(call, project)
  const guides = call.tool === 'read' ? places.flatMap(place => guidesTo(place, project)) : []
  return [...places, ...guides].find(place => {
    const found = statSync(place, { throwIfNoEntry: false })
    return found && !found.isFile() && !found.isDirectory()
  })
}

/** A tool server that opencode uses, with its current tools. */
export type Server = ReturnType<ToolServers['resumo']>[number]

/** The form in which opencode writes the names of servers and tools. */
const written = (name: string) => name.replace(/[^\w-]/g, '_')

/** Creates a question to the person about one of opencode's own tools. */
export const step = (tool: string, pattern: string, ask: Step['ask'], isBeyond?: boolean): Step => ({
  action: tool,
  pattern,
  source: 'native',
  ask,
  isBeyond,
})

/** The question about a call of a server's tool; null if it is none. opencode prefers these tools to its own of the same name. */
const stepOfServer = ({ tool, args }: Call, servers: Server[]): Step | null => {
  if (!servers.some(({ nome }) => tool.startsWith(`${written(nome)}_`))) return null
  const all = servers.flatMap(server => server.tools.map(one => ({ server, one })))
  const found = all.filter(({ server, one }) => tool === `${written(server.nome)}_${written(one.nome)}`)
  // The call may mean two tools with similar names, or one that is gone, so an "always" could allow anything.
  if (found.length !== 1) return step(tool, tool, () => ({ ...toolCard(tool, args), always: undefined }), true)
  const [{ server, one }] = found
  return {
    action: tool,
    pattern: patternOf(server, one),
    source: 'mcp',
    ask: () => serverCard(server.nome, one.nome, args),
  }
}

/**
 * Makes a command end its background processes when it ends, as our own engine does. opencode would let them run for ever. The
 * first trap lets the foreground process end before the check, so that after a timeout nothing is reported as left behind.
 */
export const leavingNothing = (command: string, mark: string) =>
  process.platform === 'win32'
    ? command
    : `export ${MARK}=${mark}; trap 'exit 143' TERM; trap 'trap "" TERM; [ -z "$(jobs -pr 2>/dev/null)" ] || echo "${LEFT_BEHIND}"; kill -- -$$ 2>/dev/null' EXIT\n${command}`

/** The question about a call that writes no file; null if none is needed. */
const stepOf = (call: Call, { dir: project, own }: OutsideSession, servers: Server[]): Step | null => {
  const { tool, args } = call
  const file = text(args.filePath)
  const ofServer = stepOfServer(call, servers)
  if (ofServer) return ofServer
  switch (tool) {
    case 'bash': {
      const command = text(args.command)
      const from = resolve(project, text(args.workdir))
      const real = realPath(from) ?? from
      // In another folder, the same command may do something else.
      const whole = real === realPath(project) ? command : `cd ${JSON.stringify(real)} && ${command}`
      return step(tool, tool, () => runCard(whole), leavesFolder(command, project, own, from))
    }
    case 'webfetch': {
      const url = text(args.url)
      const site = URL.canParse(url) ? new URL(url).host : url
      return step(tool, `${tool} ${site}`, () => ({
        words: { text: 'Abrir o endereço {alvo}', values: { alvo: url } },
        target: url,
        always: { text: 'abrir qualquer página de {site}', values: { site } },
      }))
    }
    case 'read': {
      if (!/\.env(\.(?!(example|sample|template)$)[^/\\]*)?$/.test(file)) return null
      return step(tool, tool, () => ({
        words: { text: 'Ler o arquivo {alvo}', values: { alvo: file } },
        target: file,
        always: { text: 'ler qualquer arquivo do projeto' },
      }))
    }
  }
  return [...LOOKING, ...HARMLESS].includes(tool) ? null : step(tool, tool, () => toolCard(tool, args))
}

/** Returns the required texts among the arguments of a call. Throws if one is missing. */
const needed = ({ args }: Call, ...names: string[]) =>
  names.map(name => {
    const given = args[name]
    if (typeof given === 'string') return given
    throw failure(BROKEN, `falta o argumento ${name}, e nada foi feito.`)
  })

/** The changes of files that a call would make; undefined if it writes no file. */
export const planOf = (call: Call, project: string, servers: Server[]) => {
  if (stepOfServer(call, servers)) return
  switch (call.tool) {
    case 'write': {
      const [filePath, content] = needed(call, 'filePath', 'content')
      return newWhole(filePath, content)
    }
    case 'edit': {
      const [filePath, oldText, newText] = needed(call, 'filePath', 'oldString', 'newString')
      // An edit without an old text makes a new file.
      const isNew = !oldText && !existsSync(resolve(project, filePath))
      return isNew ? newWhole(filePath, newText) : newPiece({ filePath, oldText, newText }, !!call.args.replaceAll)
    }
    case 'apply_patch':
      return newPatch(needed(call, 'patchText')[0])
  }
}

/** The questions about a call that writes files. Deleting files is a question of its own. */
const stepsToWrite = (call: Call, project: string, known: Known, plan: Plan) => {
  const { tool, args } = call
  const isBeyond = placesOf(call, project).some(place => isOfGit(project, place))
  const about = (pattern: string, card: typeof editCard) =>
    step(
      tool,
      pattern,
      async () => {
        const changes = await changesOf(project, known, plan)
        const isAsked = ({ after }: Change) => (card === deleteCard) === (after === null)
        return card(project, changes.filter(isAsked))
      },
      isBeyond,
    )
  if (tool !== 'apply_patch') return [tool === 'write' ? about(tool, writeCard) : about(tool, editCard)]
  const deletes = partsOf(text(args.patchText)).map(({ kind }) => kind === 'Delete')
  // The question about deleted files comes last, so that it shows them as they are right before.
  return [
    ...(deletes.includes(false) ? [about('edit', editCard)] : []),
    ...(deletes.includes(true) ? [about('delete', deleteCard)] : []),
  ]
}

/** All questions to the person about a call, in their order. */
export const stepsOf = (call: Call, session: OutsideSession, servers: Server[], known: Known) => {
  const plan = planOf(call, session.dir, servers)
  return plan ? stepsToWrite(call, session.dir, known, plan) : [stepOf(call, session, servers) ?? []].flat()
}
