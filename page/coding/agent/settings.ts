import type { Effort, EnginePlugins, TranslatableText } from '../../../common/coding'
import { parseJson } from '../../../common/json'
import { readLocal, writeLocal } from '../../kernel/local-storage'
import { state } from '../../kernel/state'
import { sendSetting } from '../engine'
import { codeMotorEscolhido } from '../engine-choices'
import { activeProject } from '../project'
import { runAndReport } from '../status'

/** Whether our own engine runs, or will run next: only that one has these settings. False on a colleague's project. */
export const isHarness = () =>
  !activeProject()?.suggestToHost && (state.codeMotor?.id ?? codeMotorEscolhido()) === 'harness'

/**
 * Sends a setting to our own engine if it is running, then shows `text` on the status line. Store the setting first: each new
 * session sends the stored ones again.
 */
export const applySetting = (send: () => Promise<unknown>, text: string, values?: TranslatableText['values']) =>
  runAndReport(() => state.codeMotor?.id === 'harness' && send(), text, values)

const EFFORT_KEY = 'vx_hs_effort'

export const EFFORT_LABELS: Record<Effort, string> = { low: 'Low', medium: 'Medium', high: 'High' }

/** How much the model thinks before it acts. */
export const hsEffortSalvo = (): Effort => {
  const saved = readLocal(EFFORT_KEY)
  return saved === 'low' || saved === 'medium' ? saved : 'high'
}

export const sendEffort = () => sendSetting('POST /api/effort', {}, { effort: hsEffortSalvo() })

export const hsTrocarEffort = (effort: Effort) => {
  writeLocal(EFFORT_KEY, effort)
  return applySetting(sendEffort, 'Effort: {nivel}.', { nivel: EFFORT_LABELS[effort] })
}

const PLUGINS_KEY = 'vx_hs_plugins'

const DEFAULT_CONFIG: EnginePlugins['config'] = { shellTimeout: 120, maxIter: 40, maxResults: 5 }

/** The plugins that the person switched off, and the limits for the others. */
export const hsPluginsEstado = (): EnginePlugins => {
  const { desligados, config } = parseJson<Partial<EnginePlugins>>(readLocal(PLUGINS_KEY)) ?? {}
  return { desligados: Array.isArray(desligados) ? desligados : [], config: { ...DEFAULT_CONFIG, ...config } }
}

export const sendPlugins = () => sendSetting('POST /api/plugins', {}, hsPluginsEstado())

const hsPluginsSalvar = (plugins: EnginePlugins, text: string) => {
  writeLocal(PLUGINS_KEY, JSON.stringify(plugins))
  return applySetting(sendPlugins, text)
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
