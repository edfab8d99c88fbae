import { type AiMode, type AiModeChoice, type Choices, saveChoices } from '../../common/models'
import { callService, offlineError } from '../account/call-service'
import { newAttemptQueue, newSource, type Source } from '../account/source'
import { spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { invalidateUserFeatures, loadUserFeatures } from '../models/features'
import { aiModes, inheritedAiMode } from '../models/modes'
import { modePicks } from './mode-picks'

/** The person's choice for a mode; empty for the default. */
export const ownChoice = (mode: AiMode): AiModeChoice => ({ p: '', m: '', ...state.aiModosRaw.user?.[mode] })

const attemptInOrder = newAttemptQueue()
let last: Choices

/** Applies the person's choices at once, and undoes them if the service refuses them. Resolves to whether they were saved. */
export const settingsAiModoSave = async (choices: Choices): Promise<boolean> => {
  const applyHere = () => {
    state.aiModosRaw = { ...state.aiModosRaw, user: { ...state.aiModosRaw.user, ...choices } }
    redraw()
  }
  last = choices
  applyHere()
  const isSaved = await attemptInOrder(() => callService(saveChoices, choices))
  if (!isSaved) void invalidateUserFeatures()
  else {
    // A response that was on its way may have restored the old choices.
    if (last === choices) applyHere()
    coopToast(t('Preferência de IA salva.'))
  }
  return isSaved
}

const row = (mode: (typeof aiModes.rows)[number]) => {
  const inherited = inheritedAiMode(mode.name)
  const offered = state.llmProviders ?? []
  const labelOf = (id: string) => offered.find(one => one.id === id)?.label || id
  const { api, model } = modePicks({
    idPrefix: 'sai',
    mode,
    chosen: ownChoice(mode.name),
    offered,
    defaultLabel: inherited ? `${t('Padrão da equipe')}: ${labelOf(inherited.p)}` : t('Padrão (primeira API ativa)'),
    save: choice => settingsAiModoSave({ [mode.name]: choice }),
    look: 'field',
  })
  return html`<div class="mode-row ${model ? '' : 'plain'}"><span>${t(mode.label)}</span>${api}${model}</div>`
}

/** Loads what the account may use into `state`. This source only tells whether that failed. */
export const features = newSource('features', async () => {
  if (!(await loadUserFeatures())) throw offlineError()
})

/** Shows that a source is loading, or why it failed. */
export const loadingOrFailure = ({ failure }: Source<unknown>) =>
  failure ? html`<p class="says-bad">${failure}</p>` : html`<p class="muted row mode-wait">${spinner()}</p>`

export const modeRows = () =>
  state.providersRegistroCarregado
    ? html`<div class="mode-rows">${aiModes.rows.map(row)}</div>`
    : loadingOrFailure(features)
