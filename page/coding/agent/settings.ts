import type { Effort, EnginePlugins, Words } from '../../../common/coding'
import { parsed } from '../../../common/json'
import { keep, kept } from '../../kernel/kept'
import { state } from '../../kernel/state'
import { tellEngine } from '../engine'
import { codeMotorEscolhido } from '../motor'
import { activeProject } from '../project'
import { tellOutcome } from '../status'

/** Whether our own engine runs, or will run next: only that one has these settings. False on a colleague's project. */
export const isOurs = () => !activeProject()?.suggest && (state.codeMotor?.id ?? codeMotorEscolhido()) === 'harness'

/**
 * Sends a setting to our own engine if it is running, then shows `said` on the status line. Store the setting first: each new
 * session sends the stored ones again.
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

/** The plugins that the person switched off, and the limits for the others. */
export const hsPluginsEstado = (): EnginePlugins => {
  const { desligados, config } = parsed<Partial<EnginePlugins>>(kept(PLUGINS)) ?? {}
  return { desligados: Array.isArray(desligados) ? desligados : [], config: { ...STANDARD, ...config } }
}

export const tellPlugins = () => tellEngine('POST /api/plugins', {}, hsPluginsEstado())

const hsPluginsSalvar = (plugins: EnginePlugins, said: string) => {
  keep(PLUGINS, JSON.stringify(plugins))
  return tellOurs(tellPlugins, said)
}

/** Sets a limit. Text that isn't a number changes nothing. */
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
