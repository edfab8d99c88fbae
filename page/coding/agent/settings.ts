import type { Effort, EnginePlugins, Words } from '../../../common/coding'
import { parsed } from '../../../common/json'
import { keep, kept } from '../../kernel/kept'
import { state } from '../../kernel/state'
import { tellEngine } from '../engine'
import { codeMotorEscolhido } from '../motor'
import { activeProject } from '../project'
import { tellOutcome } from '../status'

/** Whether our own engine works here, or would: only that one can be shaped. A colleague's is theirs to shape. */
export const isOurs = () => !activeProject()?.suggest && (state.codeMotor?.id ?? codeMotorEscolhido()) === 'harness'

/**
 * Has the engine that runs work another way, and says so once it does. What was chosen is kept by then: engines that start
 * later begin with it.
 */
export const tellOurs = (tell: () => Promise<unknown>, said: string, values?: Words['values']) =>
  tellOutcome(() => state.codeMotor?.id === 'harness' && tell(), said, values)

const EFFORT = 'vx_hs_effort'

export const EFFORTS: Record<Effort, string> = { low: 'Low', medium: 'Medium', high: 'High' }

/** How much the model thinks before it acts. */
export const hsEffortSalvo = (): Effort => {
  const saved = kept(EFFORT)
  return saved === 'low' || saved === 'medium' ? saved : 'high'
}

export const tellEffort = () => tellEngine('POST /api/effort', {}, { effort: hsEffortSalvo() })

export const hsTrocarEffort = (effort: Effort) => {
  keep(EFFORT, effort)
  return tellOurs(tellEffort, 'Effort: {nivel}.', { nivel: EFFORTS[effort] })
}

const PLUGINS = 'vx_hs_plugins'

const STANDARD: EnginePlugins['config'] = { shellTimeout: 120, maxIter: 40, maxResults: 5 }

/** What the person switched off, and how far the agent may go with the rest. */
export const hsPluginsEstado = (): EnginePlugins => {
  const { desligados, config } = parsed<Partial<EnginePlugins>>(kept(PLUGINS)) ?? {}
  return { desligados: Array.isArray(desligados) ? desligados : [], config: { ...STANDARD, ...config } }
}

export const tellPlugins = () => tellEngine('POST /api/plugins', {}, hsPluginsEstado())

const hsPluginsSalvar = (plugins: EnginePlugins, said: string) => {
  keep(PLUGINS, JSON.stringify(plugins))
  return tellOurs(tellPlugins, said)
}

/** Sets a limit. What is no number changes nothing. */
export const hsPluginConfig = (name: keyof EnginePlugins['config'], typed: string) => {
  const { desligados, config } = hsPluginsEstado()
  const value = Math.max(1, Number(typed) || config[name])
  return hsPluginsSalvar({ desligados, config: { ...config, [name]: value } }, 'Plugin configurado.')
}

export const hsPluginAlternar = (id: string) => {
  const { desligados, config } = hsPluginsEstado()
  const isOff = desligados.includes(id)
  return hsPluginsSalvar(
    { desligados: isOff ? desligados.filter(one => one !== id) : [...desligados, id], config },
    isOff ? 'Plugin ligado.' : 'Plugin desligado.',
  )
}
