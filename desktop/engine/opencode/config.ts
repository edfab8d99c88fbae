import type { CodeStartConfig } from '../../../common/coding'
import type { ToolServers } from '../../../common/mcp/summary'
import { modelsOf, standardModel } from '../start'
import type { Gate } from './gate'

/** How the program calls our API. */
export const PROVIDER = 'velmora'

/** Its agent for whoever may only look: no tool that changes something is even offered to the model. */
export const READER = 'velmora-leitor'

/** A name that others chose, without the sign by which the program fills in keys and files. */
const plain = (name: string) => name.replaceAll('{', '_')

/**
 * Everything that the program has to know, for its environment: nothing is written into the person's own settings. A
 * repository's settings don't count, since they can name programs that would run as soon as its folder is opened.
 */
export const environmentFor = (config: CodeStartConfig, password: string, gate: Gate, servers: ToolServers) => {
  const models = Object.entries(modelsOf(config)).map(([id, name]) => [
    plain(id),
    { name: plain(name), tool_call: true },
  ])
  const { localUrl } = config
  const { mcp, env } = servers.paraOpencode()
  const secrets = { ...env, ...gate.env, OPENCODE_SERVER_PASSWORD: password }
  // Each server would find the keys of all others among its variables.
  const none = Object.fromEntries(Object.keys(secrets).map(name => [name, '']))
  const tools = Object.entries(mcp).map(([name, server]) => [
    plain(name),
    server.type === 'local' ? { ...server, environment: { ...none, ...server.environment } } : server,
  ])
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
        options: localUrl
          ? { baseURL: `${localUrl.replace(/\/+$/, '')}/v1`, apiKey: 'local' }
          : { baseURL: `${gate.address}/v1`, apiKey: '{env:VELMORA_KEY}' },
        models: Object.fromEntries(models),
      },
    },
    mcp: Object.fromEntries(tools),
    // Our plugin lets through what may be done, for its helpers too. Only an agent that goes in circles it knows better.
    plugin: [gate.plugin],
    permission: { '*': 'allow', doom_loop: 'ask' },
    // These would run programs that a project brings along, as soon as one of its files is read or changed.
    lsp: false,
    formatter: false,
    snapshot: false,
    agent: { [READER]: { mode: 'primary', permission: { edit: 'deny', bash: 'deny' } } },
  }
  // The program puts variables into the text of its settings as they stand, and then files, before it reads that as JSON.
  const inText = (value: string) => JSON.stringify(value).slice(1, -1).replaceAll('{', '\\u007b')
  const keys = Object.entries(env).map(([name, value]) => [name, inText(value)])
  return {
    ...secrets,
    ...Object.fromEntries(keys),
    // What was said and run ends with it. The page keeps its own record, which goes when the person deletes the project.
    OPENCODE_DB: ':memory:',
    OPENCODE_LOG_LEVEL: 'ERROR',
    OPENCODE_CONFIG_CONTENT: JSON.stringify(content),
    OPENCODE_DISABLE_AUTOUPDATE: '1',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
    OPENCODE_DISABLE_PROJECT_CONFIG: '1',
  }
}
