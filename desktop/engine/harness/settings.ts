import type { AccessMode, AgentPreset, Effort, EnginePlugins } from '../../../common/coding'

/** Groups of tools that can be switched off, and the loop that lets the model go on after it has called some. */
export const PLUGINS = [
  { id: 'file-tools', nome: 'File tools', desc: 'Ler, escrever, editar, listar e buscar arquivos da pasta.' },
  { id: 'shell', nome: 'Shell', desc: 'Limita todo comando que o agente roda (timeout configurável).' },
  { id: 'agent-loop', nome: 'Agent loop', desc: 'Como o agente despacha tool calls (teto de iterações).' },
  { id: 'web-search', nome: 'Web search', desc: 'Busca na web pelos provedores da plataforma.' },
  { id: 'user-questions', nome: 'User questions', desc: 'O agente pode parar e fazer perguntas.' },
] as const
export type Plugin = (typeof PLUGINS)[number]['id']

/** These settings apply to all sessions at once, and stay when the engine stops. */
export interface HarnessSettings {
  acesso: AccessMode
  esforco: Effort
  /** Null for the default one. */
  preset: AgentPreset | null
  plugins: { desligados: Set<string>; config: EnginePlugins['config'] }
}

export const newSettings = (): HarnessSettings => ({
  acesso: 'workspace',
  esforco: 'high',
  preset: null,
  plugins: { desligados: new Set(), config: { shellTimeout: 120, maxIter: 40, maxResults: 5 } },
})

const MAX_CONFIG: EnginePlugins['config'] = { shellTimeout: 600, maxIter: 80, maxResults: 15 }

export const effortFrom = (effort: unknown) => {
  const value = `${effort}`.toLowerCase()
  return value === 'low' || value === 'medium' ? value : 'high'
}

export const presetFrom = (preset: unknown): AgentPreset | null => {
  if (!preset || typeof preset !== 'object') return null
  const { id = 'custom', nome = 'Custom', tools, system = '' } = preset as Partial<AgentPreset>
  return { id: `${id}`, nome: `${nome}`, tools: Array.isArray(tools) ? tools.map(String) : null, system: `${system}` }
}

export const setPlugins = ({ plugins }: HarnessSettings, { desligados, config }: Partial<EnginePlugins>) => {
  plugins.desligados = new Set(Array.isArray(desligados) ? desligados.map(String) : [])
  for (const name of Object.keys(MAX_CONFIG) as (keyof typeof MAX_CONFIG)[]) {
    const value = Number(config?.[name])
    if (value > 0) plugins.config[name] = Math.min(value, MAX_CONFIG[name])
  }
}
