import { listApis, type ModelProvider } from '../../common/models'
import { ask } from '../account/ask'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { onCatalogo } from '../models/providers'
import { changedApis } from './api-list'
import { openSettingsModal, settingsTabShows } from './dialog'

/** The person's own APIs as the service last told them. */
export const own = {
  /** Null until it did. */
  apis: null as ModelProvider[] | null,
  failure: '',
}
let asked = 0

const list = async () => (await ask(listApis, {})).providers

/** Asks for them again. Of several answers the one that was asked for last stands. */
export const settingsApisListRefresh = async () => {
  const mine = ++asked
  try {
    const apis = await list()
    if (mine === asked) Object.assign(own, { apis, failure: '' })
  } catch (error) {
    if (mine === asked) own.failure = (error as Error).message
  }
  redraw()
}

addEventListener('online', () => {
  if (own.failure && settingsTabShows('ia')) void settingsApisListRefresh()
})

/** Tells after a sign-in that models came or went. */
const checarApisAtualizadas = async () => {
  const { featuresEpoch: epoch } = state
  try {
    const x = changedApis(await list())
    if (!x || epoch !== state.featuresEpoch || settingsTabShows('ia')) return
    coopToast(t('Sua API {x} atualizou os modelos disponíveis — veja.', { x }), () => openSettingsModal('ia'))
  } catch {
    // The settings tell it too.
  }
}

let checkedIn = -1

onCatalogo(registry => {
  if (!registry) {
    asked++
    Object.assign(own, { apis: null, failure: '' })
    return
  }
  if (settingsTabShows('ia')) void settingsApisListRefresh()
  if (checkedIn !== state.featuresEpoch) void checarApisAtualizadas()
  checkedIn = state.featuresEpoch
})
