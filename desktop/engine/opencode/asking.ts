import type { EnginePermissionRequest, EngineQuestion, Words } from '../../../common/coding'
import { beginning, filled } from '../../../common/text'
import type { ToolServers } from '../servers'
import { type OutsideSession, turnOf } from './session'

/** A permission as the outside program asks for it. */
export interface Permission {
  id: string
  permission: string
  patterns?: string[]
  metadata?: { filepath?: string; command?: string; diff?: string }
  /** What "always" would hold for, in its own mind. */
  always?: string[]
  /** Which call it is about. */
  tool?: { messageID: string }
}

export interface Question {
  id: string
  tool?: { messageID: string }
  questions: (Omit<EngineQuestion['questions'][number], 'multiple' | 'custom'> & {
    multiple?: boolean
    custom?: boolean
  })[]
}

/** As the program writes the names of servers and of their tools. */
export const written = (name: string) => name.replace(/[^\w-]/g, '_')

/** The program's own permissions that a server's name and a tool's could make up between them. */
const OWN = ['external_directory', 'doom_loop', 'plan_enter', 'plan_exit']

/** The tool of a server that a permission is about. Only what a server really has counts, since any name can look like one. */
const toolBehind = ({ permission }: Permission, servers: ToolServers) => {
  if (OWN.includes(permission)) return
  for (const { nome: server, tools } of servers.resumo())
    for (const { nome } of tools) if (permission === `${written(server)}_${written(nome)}`) return { server, nome }
}

const TITLES: Record<string, string> = {
  edit: 'Editar o arquivo {alvo}',
  bash: 'Rodar o comando: {alvo}',
  external_directory: 'Sair da pasta do projeto: {alvo}',
  webfetch: 'Abrir o endereço {alvo}',
  read: 'Ler o arquivo {alvo}',
}

/** The same in the form of both engines. */
export const permissionOf = (
  session: OutsideSession,
  asked: Permission,
  servers: ToolServers,
): EnginePermissionRequest => {
  const { id, permission, patterns = [], metadata, always = [] } = asked
  const target = metadata?.command ?? metadata?.filepath ?? patterns.join(', ')
  const tool = toolBehind(asked, servers)
  const words: Words = tool
    ? { text: 'Plugin {servidor} → {tool}', values: { servidor: tool.server, tool: tool.nome } }
    : { text: TITLES[permission] ?? 'Executar {tool}', values: { alvo: target, tool: permission } }
  return {
    ...{ id, ...turnOf(session), action: permission },
    pattern: tool ? `${tool.server}_${tool.nome}` : `${permission} ${always.join(', ')}`.trim(),
    title: filled(words.text, words.values),
    words,
    resources: target && target !== '*' ? [beginning(target, 200)] : [],
    change: metadata?.diff?.slice(metadata.diff.indexOf('\n@@') + 1),
    source: tool ? 'mcp' : 'native',
  }
}

/** What "always" allows from then on, in one session. */
export const allowedBy = ({ permission, always = [] }: Permission) => always.map(pattern => `${permission} ${pattern}`)

export const questionOf = (session: OutsideSession, { id, questions }: Question): EngineQuestion => ({
  id,
  ...turnOf(session),
  questions: questions.map(one => ({ ...one, multiple: !!one.multiple, custom: one.custom !== false })),
})
