import { live } from 'lit-html/directives/live.js'
import { html, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import {
  getCurrentImageModel,
  getCurrentImageProvider,
  getCurrentModel,
  getCurrentProvider,
  getProviderModels,
} from './providers'

/** In the Image mode the selectors offer the image APIs, whose choice stands apart. */
export const isImageMode = () => state.currentMode === 'imagem'

/** From now on the account's own choice for text leaves the selection alone. */
const personChose = () => {
  state.aiModoTextoAplicado = true
  state.catalogoLocalAutomatico = false
}

/** Selects a provider of the mode that shows, with its default model. */
export const chooseProvider = (id: string) => {
  personChose()
  if (isImageMode()) {
    state.currentImageProviderId = id
    state.currentImageModelId = ''
  } else {
    state.currentProviderId = id
    state.currentModelId = ''
  }
  redraw()
}

export const chooseModel = (model: string) => {
  personChose()
  if (isImageMode()) state.currentImageModelId = model
  else state.currentModelId = model
  redraw()
}

/** Hands over what was picked, and shows the selection again as it then stands: the choice may have been refused. */
const picked = (onChoose: (value: string) => void) => (event: Event) => {
  onChoose((event.currentTarget as HTMLSelectElement).value)
  redraw()
}

/**
 * The select "IA". It changes nothing itself: `onChoose` gets the id of the picked provider, and takes it over with
 * `chooseProvider` or doesn't.
 */
export const providerSelect = (onChoose: (id: string) => void) => {
  const image = isImageMode()
  const list = image ? state.localSettings.imageProviders : state.localSettings.providers
  const current = image ? getCurrentImageProvider() : getCurrentProvider()
  return html`<select class="field" id="providerSelector" aria-label="IA" ?disabled=${!list.length} @change=${picked(onChoose)}>
    ${list.map(one => html`<option value=${one.id} .selected=${live(one === current)}>${one.name}</option>`)}
    ${!list.length && (image ? html`<option value="">Nenhuma API de imagem</option>` : html`<option value="">Nenhum provedor</option>`)}
  </select>`
}

/** The select "Modelo", as `providerSelect`; `onChoose` gets the model's id, for `chooseModel`. Nothing without models. */
export const modelSelect = (onChoose: (model: string) => void) => {
  const provider = isImageMode() ? getCurrentImageProvider() : getCurrentProvider()
  const current = isImageMode() ? getCurrentImageModel() : getCurrentModel()
  const models = getProviderModels(provider)
  // An API that doesn't tell all its models may have a chosen one that is on no list.
  const offered = current && !models.includes(current) ? [...models, current] : models
  if (!offered.length) return ''
  return html`<select class="field" id="modelSelector" aria-label="Modelo" @change=${picked(onChoose)}>
    ${offered.map(one => html`<option value=${one} .selected=${live(one === current)}>${one}</option>`)}
  </select>`
}
