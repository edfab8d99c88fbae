import { existsSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { ToolServers } from '../../../common/mcp/summary'
import { approvalPattern } from '../../../common/mcp/summary'
import { isWithin, realPath } from '../../folders'
import { MARK_VARIABLE } from '../../process'
import { commandCard, deletionCard, editingCard, serverToolCard, toolCard, writingCard } from '../cards'
import { failure, INVALID_CALL } from '../failure'
import { changesOf, type FileChange, type KnownFiles, type Plan, planEdit, planWrite } from '../file-changes'
import { BACKGROUND_ENDED, leavesFolder } from '../leaves-folder'
import type { Step } from '../permissions'
import { isInGitFolder } from '../project'
import { parsePatch, planPatch } from './patch'
import type { OpencodeSession } from './session'

/** A call of a tool in opencode, before it runs. */
export interface Call {
  tool: string
  args: Record<string, unknown>
}

/** The tool that the model called. opencode replaces invalid calls by calls of the tool "invalid", which only reports that. */
export const calledTool = ({ tool, args }: Call) => (tool === 'invalid' ? `${args.tool}` : tool)

/** opencode's tools that only read files, and those that do nothing themselves: the calls of a subagent are checked, too. */
const READING_TOOLS = ['read', 'glob', 'grep', 'list', 'lsp']
const HARMLESS_TOOLS = ['todowrite', 'todoread', 'question', 'skill', 'task', 'invalid']
/** The tools that change files or run something. */
export const CHANGING_TOOLS = ['edit', 'write', 'apply_patch', 'bash']

const text = (value: unknown) => (typeof value === 'string' ? value : '')

/** The guides that opencode reads along with a file, in the folders between the file and the project's own folder. */
const guidesTo = (file: string, project: string) => {
  const guides: string[] = []
  for (let folder = dirname(file); folder !== project && isWithin(project, folder); folder = dirname(folder)) {
    guides.push(...['AGENTS.md', 'CLAUDE.md', 'CONTEXT.md'].map(name => join(folder, name)).filter(existsSync))
  }
  return guides
}

/** The files and folders that a call uses. Those of a command are checked by `leavesFolder`. */
const pathsUsedBy = ({ tool, args }: Call, project: string) => {
  if (tool === 'apply_patch')
    return parsePatch(text(args.patchText)).flatMap(({ filePath, movesTo = filePath }) =>
      [filePath, movesTo].map(file => resolve(project, file)),
    )
  if (![...READING_TOOLS, ...CHANGING_TOOLS].includes(tool) || tool === 'bash') return []
  // Each tool uses only one of these arguments, but a model may set both.
  const paths = [args.filePath, args.path].map(text).filter(Boolean)
  return (paths.length ? paths : ['.']).map(path => resolve(project, path))
}

/** The path with which a call would leave the project's folder, if there is one. Files in `readableOutside` may be read. */
export const pathOutside = (call: Call, project: string, readableOutside: Set<string>) => {
  const root = realPath(project)
  for (const path of pathsUsedBy(call, project)) {
    const real = realPath(path)
    const isReachable =
      root && real && (isWithin(root, real) || (READING_TOOLS.includes(call.tool) && readableOutside.has(real)))
    if (!isReachable) return real ?? path
  }
}

/** The path in a call that is neither a file nor a folder, if there is one. A pipe would block opencode. */
export const specialFileIn = (call: Call, project: string) => {
  const paths = pathsUsedBy(call, project)
  const guides = call.tool === 'read' ? paths.flatMap(path => guidesTo(path, project)) : []
  return [...paths, ...guides].find(path => {
    const stats = statSync(path, { throwIfNoEntry: false })
    return stats && !stats.isFile() && !stats.isDirectory()
  })
}

/** A tool server that opencode uses, with its current tools. */
export type Server = ReturnType<ToolServers['resumo']>[number]

/** The form in which opencode writes the names of servers and tools. */
const opencodeName = (name: string) => name.replace(/[^\w-]/g, '_')

/** The servers that a call may mean, by the name of its tool. */
const serversOf = ({ tool }: Call, servers: Server[]) =>
  servers.filter(({ nome }) => tool.startsWith(`${opencodeName(nome)}_`))

/** Whether a call is for a server that the person has switched off or removed. */
export const isForDisabledServer = (call: Call, servers: Server[]) => {
  const meant = serversOf(call, servers)
  return meant.length > 0 && !meant.some(({ enabled }) => enabled)
}

/** Creates a question to the person about one of opencode's own tools. */
export const step = (tool: string, pattern: string, newCard: Step['newCard'], asksAnyway?: boolean): Step => ({
  action: tool,
  pattern,
  source: 'native',
  newCard,
  asksAnyway,
})

/** The question about a call of a server's tool; null if it is none. opencode prefers these tools to its own of the same name. */
const stepOfServer = (call: Call, servers: Server[]): Step | null => {
  if (!serversOf(call, servers).length) return null
  const { tool, args } = call
  const tools = servers.flatMap(server => server.tools.map(one => ({ server, one })))
  const found = tools.filter(({ server, one }) => tool === `${opencodeName(server.nome)}_${opencodeName(one.nome)}`)
  // The call may mean two tools with similar names, or one that is gone, so an "always" could allow anything.
  if (found.length !== 1) return step(tool, tool, () => ({ ...toolCard(tool, args), always: undefined }), true)
  const [{ server, one }] = found
  return {
    action: tool,
    pattern: approvalPattern(server, one),
    source: 'mcp',
    newCard: () => serverToolCard(server.nome, one.nome, args),
  }
}

/**
 * Makes a command end its background processes when it ends, as our own engine does. opencode would let them run for ever. The
 * first trap lets the foreground process end before the check, so that after a timeout nothing is reported as left behind.
 */
export const withCleanup = (command: string, mark: string) =>
  process.platform === 'win32'
    ? command
    : `export ${MARK_VARIABLE}=${mark}; trap 'exit 143' TERM; trap 'trap "" TERM; [ -z "$(jobs -pr 2>/dev/null)" ] || echo "${BACKGROUND_ENDED}"; kill -- -$$ 2>/dev/null' EXIT\n${command}`

/** The question about a call that writes no file; null if none is needed. */
const stepOf = (call: Call, { dir: project, temporaryFiles }: OpencodeSession, servers: Server[]): Step | null => {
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
      const shownCommand = real === realPath(project) ? command : `cd ${JSON.stringify(real)} && ${command}`
      return step(tool, tool, () => commandCard(shownCommand), leavesFolder(command, project, temporaryFiles, from))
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
  return [...READING_TOOLS, ...HARMLESS_TOOLS].includes(tool) ? null : step(tool, tool, () => toolCard(tool, args))
}

/** Returns the required texts among the arguments of a call. Throws if one is missing. */
const requiredTexts = ({ args }: Call, ...names: string[]) =>
  names.map(name => {
    const value = args[name]
    if (typeof value === 'string') return value
    throw failure(INVALID_CALL, `falta o argumento ${name}, e nada foi feito.`)
  })

/** The changes of files that a call would make; undefined if it writes no file. */
export const planOf = (call: Call, project: string, servers: Server[]) => {
  if (stepOfServer(call, servers)) return
  switch (call.tool) {
    case 'write': {
      const [filePath, content] = requiredTexts(call, 'filePath', 'content')
      return planWrite(filePath, content)
    }
    case 'edit': {
      const [filePath, oldText, newText] = requiredTexts(call, 'filePath', 'oldString', 'newString')
      // An edit without an old text makes a new file.
      const isNew = !oldText && !existsSync(resolve(project, filePath))
      return isNew ? planWrite(filePath, newText) : planEdit({ filePath, oldText, newText }, !!call.args.replaceAll)
    }
    case 'apply_patch':
      return planPatch(requiredTexts(call, 'patchText')[0])
  }
}

/** The questions about a call that writes files. Deleting files is a question of its own. */
const stepsToWrite = (call: Call, project: string, knownFiles: KnownFiles, plan: Plan) => {
  const { tool, args } = call
  const asksAnyway = pathsUsedBy(call, project).some(place => isInGitFolder(project, place))
  const questionFor = (pattern: string, card: typeof editingCard) =>
    step(
      tool,
      pattern,
      async () => {
        const changes = await changesOf(project, knownFiles, plan)
        const isIncluded = ({ after }: FileChange) => (card === deletionCard) === (after === null)
        return card(project, changes.filter(isIncluded))
      },
      asksAnyway,
    )
  if (tool !== 'apply_patch')
    return [tool === 'write' ? questionFor(tool, writingCard) : questionFor(tool, editingCard)]
  const deletes = parsePatch(text(args.patchText)).map(({ kind }) => kind === 'Delete')
  // The question about deleted files comes last, so that it shows them as they are right before.
  return [
    ...(deletes.includes(false) ? [questionFor('edit', editingCard)] : []),
    ...(deletes.includes(true) ? [questionFor('delete', deletionCard)] : []),
  ]
}

/** All questions to the person about a call, in their order. */
export const stepsOf = (call: Call, session: OpencodeSession, servers: Server[], knownFiles: KnownFiles) => {
  const plan = planOf(call, session.dir, servers)
  return plan ? stepsToWrite(call, session.dir, knownFiles, plan) : [stepOf(call, session, servers) ?? []].flat()
}
