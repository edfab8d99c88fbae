import type { AccessMode, CodeStartConfig } from '../../../common/coding'
import type { ToolServers } from '../servers'
import { modelsOf, standardModel } from '../start'
import { written } from './asking'

/** How the program calls our API. */
export const PROVIDER = 'velmora'

/** What it may do unasked in every project. */
const LOOKING = ['read', 'glob', 'grep', 'list', 'lsp', 'todowrite', 'todoread', 'task', 'skill', 'question']
export const CHANGING = ['edit', 'bash']

interface Rule {
  permission: string
  pattern: string
  action: 'ask' | 'allow' | 'deny'
}

/**
 * The rules of a session. The last one that fits counts, so that each list undoes the one before it. On the private channel
 * also a look at a page outside is asked for: its address may say something of the project.
 */
export const rulesFor = (access: AccessMode, isLocal: boolean): Rule[] => {
  const rule = (action: Rule['action'], permission: string, pattern = '*') => ({ permission, pattern, action })
  if (access === 'full') return [rule('allow', '*')]
  return [
    // Also what tools of other servers do, and whatever a later version can.
    rule('ask', '*'),
    ...LOOKING.map(permission => rule('allow', permission)),
    ...(isLocal ? [] : [rule('allow', 'webfetch')]),
    rule('ask', 'read', '*.env'),
    rule('ask', 'read', '*.env.*'),
    ...(access === 'readonly' ? CHANGING.map(permission => rule('deny', permission)) : []),
  ]
}

/** A name that others chose, without the sign by which the program fills in keys and files. */
const plain = (name: string) => name.replaceAll('{', '_')

/**
 * Everything that the program has to know, for its environment: nothing is written into the person's own settings. A
 * repository's settings don't count, since they can name programs that would run as soon as its folder is opened.
 */
export const environmentFor = (
  config: CodeStartConfig,
  { address, key }: { address: string; key: string },
  password: string,
  servers: ToolServers,
) => {
  const models = Object.entries(modelsOf(config)).map(([id, name]) => [
    plain(id),
    { name: plain(name), tool_call: true },
  ])
  const { mcp, env } = servers.paraOpencode()
  const model = `${PROVIDER}/${plain(standardModel(config))}`
  const content = {
    share: 'disabled',
    enabled_providers: [PROVIDER],
    model,
    small_model: model,
    provider: {
      [PROVIDER]: {
        npm: '@ai-sdk/openai-compatible',
        name: plain(config.provedor?.label || 'Velmora'),
        options: { baseURL: `${address}/v1`, apiKey: '{env:VELMORA_KEY}' },
        models: Object.fromEntries(models),
      },
    },
    mcp: Object.fromEntries(Object.entries(mcp).map(([name, server]) => [plain(name), server])),
    // The helpers that an agent calls have no rules of their session.
    permission: Object.fromEntries(
      [...CHANGING, 'external_directory', ...Object.keys(mcp).map(name => `${written(name)}_*`)].map(name => [
        name,
        'ask',
      ]),
    ),
  }
  // It puts them into the text of its settings as they stand, and then files, before it reads that as JSON.
  const inText = (value: string) => JSON.stringify(value).slice(1, -1).replaceAll('{', '\\u007b')
  const keys = Object.entries(env).map(([name, value]) => [name, inText(value)])
  return {
    ...Object.fromEntries(keys),
    VELMORA_KEY: key,
    OPENCODE_CONFIG_CONTENT: JSON.stringify(content),
    OPENCODE_SERVER_PASSWORD: password,
    OPENCODE_DISABLE_AUTOUPDATE: '1',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
    OPENCODE_DISABLE_PROJECT_CONFIG: '1',
  }
}
