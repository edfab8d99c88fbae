import type { AiModeChoice, ModelProvider } from '../../common/models'
import { fieldValue, option } from '../kernel/fields'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import type { aiModes } from '../models/modes'
import { modeloCatalogoValido } from '../models/providers'
import { catalogoModelIds } from '../models/registry'

interface ModePicks {
  /** The prefix for the ids of the fields. */
  idPrefix: 'sai' | 'aai'
  mode: (typeof aiModes.rows)[number]
  chosen: AiModeChoice
  /** The available APIs. Those that aren't for conversations are left out. */
  offered: ModelProvider[]
  /** The label for the default. */
  defaultLabel: string
  save: (choice: AiModeChoice) => unknown
  look?: string
}

/** The two lists in which a mode gets its API, and then one of that API's models. */
export const modePicks = ({ idPrefix, mode, chosen: { p, m }, offered, defaultLabel, save, look }: ModePicks) => {
  const apis = offered.filter(({ id, kind, active }, at) => {
    return (kind || 'chat') === 'chat' && active !== false && offered.findIndex(one => one.id === id) === at
  })
  const api = apis.find(({ id }) => id === p)
  const models = catalogoModelIds(api?.models)
  // The chosen model may still work even if the API no longer lists it.
  const unlisted = m && !models.includes(m) && modeloCatalogoValido(api, m) === m ? [m] : []
  const field = (what: string, label: string, choose: (value: string) => unknown, options: unknown) =>
    html`<select
      class=${look}
      id="${idPrefix}Modo${what}-${mode.name}"
      aria-label="${label}: ${t(mode.label)}"
      @change=${(event: Event) => choose(fieldValue(event))}
    >${options}</select>`
  const selectedApi = api ? p : ''
  const apiOptions = apis.map(({ id, label }) => option(selectedApi, id, label || id))
  const modelOptions = [...models, ...unlisted].map(id => option(m, id))
  return {
    api: field('Prov', t('IA'), id => save({ p: id, m: '' }), [option(selectedApi, '', defaultLabel), apiOptions]),
    model:
      api &&
      field('Model', t('Modelo'), id => save({ p, m: id }), [option(m, '', t('Modelo padrão da API')), modelOptions]),
  }
}
