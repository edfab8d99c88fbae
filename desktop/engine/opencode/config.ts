import type { CodeStartConfig } from '../../../common/coding'
import type { ToolServers } from '../../../common/mcp/summary'
import { defaultModelOf, modelsOf } from '../start-config'
import type { Gate } from './gate'

/** The name of our model API in the settings of opencode. */
export const PROVIDER = 'velmora'

/** The name of opencode's agent for read-only access. Its model isn't even offered the tools that change something. */
export const READ_ONLY_AGENT = 'velmora-leitor'

/** Replaces "{" in a name that strangers chose: with it, opencode would insert keys and files. */
const withoutBraces = (name: string) => name.replaceAll('{', '_')

/**
 * Passes all settings to opencode by its environment, so that the person's own settings stay unchanged. The settings of a
 * repository are ignored, since they can name programs that would run as soon as its folder is opened.
 */
export const environmentFor = (config: CodeStartConfig, password: string, gate: Gate, servers: ToolServers) => {
  const models = Object.entries(modelsOf(config)).map(([id, name]) => [
    withoutBraces(id),
    { name: withoutBraces(name), tool_call: true },
  ])
  const { localUrl } = config
  const { mcp, env } = servers.paraOpencode()
  const secrets = { ...env, ...gate.env, OPENCODE_SERVER_PASSWORD: password }
  // Otherwise each server would inherit the keys of all others.
  const emptied = Object.fromEntries(Object.keys(secrets).map(name => [name, '']))
  const tools = Object.entries(mcp).map(([name, server]) => [
    withoutBraces(name),
    server.type === 'local' ? { ...server, environment: { ...emptied, ...server.environment } } : server,
  ])
  const model = `${PROVIDER}/${withoutBraces(defaultModelOf(config))}`
  const content = {
    share: 'disabled',
    enabled_providers: [PROVIDER],
    model,
    small_model: model,
    provider: {
      [PROVIDER]: {
        npm: '@ai-sdk/openai-compatible',
        name: withoutBraces(config.provedor?.label || 'Velmora'),
        options: localUrl
          ? { baseURL: `${localUrl.replace(/\/+$/, '')}/v1`, apiKey: 'local' }
          : { baseURL: `${gate.address}/v1`, apiKey: '{env:VELMORA_KEY}' },
        models: Object.fromEntries(models),
      },
    },
    mcp: Object.fromEntries(tools),
    // Our plugin decides about each call, even those of subagents. Only endless repetitions are left to opencode.
    plugin: [gate.plugin],
    permission: { '*': 'allow', doom_loop: 'ask' },
    // These would run programs that a project brings along, as soon as one of its files is read or changed.
    lsp: false,
    formatter: false,
    snapshot: false,
    agent: { [READ_ONLY_AGENT]: { mode: 'primary', permission: { edit: 'deny', bash: 'deny' } } },
  }
  // opencode inserts variables and files into the text of its settings before it parses that as JSON.
  const escaped = (value: string) => JSON.stringify(value).slice(1, -1).replaceAll('{', '\\u007b')
  const variables = Object.entries(env).map(([name, value]) => [name, escaped(value)])
  return {
    ...secrets,
    ...Object.fromEntries(variables),
    // Conversations are only kept in memory. The page stores its own record until the person deletes the project.
    OPENCODE_DB: ':memory:',
    OPENCODE_LOG_LEVEL: 'ERROR',
    OPENCODE_CONFIG_CONTENT: JSON.stringify(content),
    OPENCODE_DISABLE_AUTOUPDATE: '1',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
    OPENCODE_DISABLE_PROJECT_CONFIG: '1',
  }
}
