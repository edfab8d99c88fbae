import type { EnginePlugins } from '../../../common/coding'
import { parsed } from '../../../common/json'
import { keep, kept } from '../../kernel/kept'
import { t } from '../../kernel/language'
import { tellEngine } from '../engine'
import { tellOurs } from './tell'

const PLUGINS = 'vx_hs_plugins'

const STANDARD: EnginePlugins['config'] = { shellTimeout: 120, maxIter: 40, maxResults: 5 }

/** What the person switched off, and how far the agent may go with the rest. */
export const hsPluginsEstado = (): EnginePlugins => {
  const { desligados, config } = parsed<Partial<EnginePlugins>>(kept(PLUGINS)) ?? {}
  return { desligados: Array.isArray(desligados) ? desligados : [], config: { ...STANDARD, ...config } }
}

export const tellPlugins = () => tellEngine('POST /api/plugins', {}, hsPluginsEstado())

const hsPluginsSalvar = (plugins: EnginePlugins, said: () => string) => {
  keep(PLUGINS, JSON.stringify(plugins))
  return tellOurs(tellPlugins, said)
}

/** Sets a limit. What is no number changes nothing. */
export const hsPluginConfig = (name: keyof EnginePlugins['config'], typed: string) => {
  const { desligados, config } = hsPluginsEstado()
  const value = Math.max(1, Number(typed) || config[name])
  return hsPluginsSalvar({ desligados, config: { ...config, [name]: value } }, () => t('Plugin configurado.'))
}

export const hsPluginAlternar = (id: string) => {
  const { desligados, config } = hsPluginsEstado()
  const isOff = desligados.includes(id)
  return hsPluginsSalvar(
    { desligados: isOff ? desligados.filter(one => one !== id) : [...desligados, id], config },
    () => (isOff ? t('Plugin ligado.') : t('Plugin desligado.')),
  )
}
