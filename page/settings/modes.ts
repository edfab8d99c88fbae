import { live } from 'lit-html/directives/live.js'
import { type AiMode, type AiModeChoice, type Choices, saveChoices } from '../../common/models'
import { ask } from '../account/ask'
import { tell } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { invalidateUserFeatures } from '../models/features'
import { aiModes, inheritedAiMode } from '../models/modes'
import { getProviderModels } from '../models/providers'

const cloud = () => state.localSettings.providers.filter(one => one.provider !== 'local')
const named = (id: string) => cloud().find(one => one.provider === id)?.name ?? id

/** What the person chose for a kind of work; empty where they left it to the default. */
export const ownChoice = (mode: AiMode): AiModeChoice => ({ p: '', m: '', ...state.aiModosRaw.user?.[mode] })

/** The saves reach the service one after the other, so that it ends with what was chosen last. */
let saves: Promise<unknown> = Promise.resolve()

/** Takes the person's choices over at once, and back again when the service refuses them. */
export const settingsAiModoSave = async (choices: Choices): Promise<boolean> => {
  const { featuresEpoch: epoch } = state
  const take = () => {
    state.aiModosRaw = { ...state.aiModosRaw, user: { ...state.aiModosRaw.user, ...choices } }
    redraw()
  }
  take()
  const saved = saves.then(async () => {
    if (epoch === state.featuresEpoch) await ask(saveChoices, choices)
  })
  const mine = saved.catch(() => {})
  saves = mine
  try {
    await saved
    if (epoch !== state.featuresEpoch) return false
    // A load that was on its way may have brought the old ones back.
    if (saves === mine) take()
    coopToast(t('Preferência de IA salva.'))
    return true
  } catch (error) {
    if (epoch !== state.featuresEpoch) return false
    void invalidateUserFeatures()
    await tell((error as Error).message)
    return false
  }
}

const save = (mode: AiMode, choice: AiModeChoice) => {
  const all = Object.fromEntries(aiModes.rows.map(({ name }) => [name, ownChoice(name)]))
  void settingsAiModoSave({ ...all, [mode]: choice })
}

const value = (event: Event) => (event.currentTarget as HTMLSelectElement).value

const row = ({ name: id, label }: (typeof aiModes.rows)[number]) => {
  const { p, m } = ownChoice(id)
  const inherited = inheritedAiMode(id)
  const standard = inherited ? `${t('Padrão da equipe')}: ${named(inherited.p)}` : t('Padrão (primeira API ativa)')
  const models = getProviderModels(cloud().find(one => one.provider === p))
  const offered = m && !models.includes(m) ? [...models, m] : models
  return html`<div class="mode-row ${p ? '' : 'plain'}">
    <span id="saiLabel-${id}">${t(label)}</span>
    <select
      class="field"
      id="saiModoProv-${id}"
      aria-labelledby="saiLabel-${id}"
      @change=${(event: Event) => save(id, { p: value(event), m: '' })}
    >
      <option value="" .selected=${live(!p)}>${standard}</option>
      ${cloud().map(one => html`<option value=${one.provider} .selected=${live(one.provider === p)}>${one.name}</option>`)}
    </select>
    ${
      p &&
      html`<select
        class="field"
        id="saiModoModel-${id}"
        aria-label="Modelo"
        @change=${(event: Event) => save(id, { p, m: value(event) })}
      >
        <option value="" .selected=${live(!m)}>Modelo padrão da API</option>
        ${offered.map(one => html`<option value=${one} .selected=${live(one === m)}>${one}</option>`)}
      </select>`
    }
  </div>`
}

export const modeRows = (unreachable: boolean) => {
  if (state.providersRegistroCarregado) return html`<div class="mode-rows">${aiModes.rows.map(row)}</div>`
  return unreachable
    ? html`<p class="says-bad">Falha de conexão. Verifique sua internet.</p>`
    : html`<p class="muted row mode-wait">${icon('loader-circle', 'ic-spin')}</p>`
}
