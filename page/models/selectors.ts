import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'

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
