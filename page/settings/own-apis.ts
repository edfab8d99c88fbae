import { listApis } from '../../common/models'
import { ask } from '../account/ask'
import { newSource } from '../account/source'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { onCatalogo } from '../models/providers'
import { changedApis } from './api-list'
import { openSettingsModal, settingsTabShows } from './dialog'

export const own = newSource('own-apis', async () => (await ask(listApis, {})).providers)

addEventListener('online', () => {
  if (own.failure && settingsTabShows('ia')) void own.load()
})

/** After a sign-in, shows a notice if an API has other models than before. */
const checarApisAtualizadas = async () => {
  await own.load()
  const x = changedApis(own.value ?? [])
  if (!x || settingsTabShows('ia')) return
  coopToast(t('Sua API {x} atualizou os modelos disponíveis — veja.', { x }), () => openSettingsModal('ia'))
}

let checkedIn = -1

onCatalogo(registry => {
  if (!registry) return
  if (checkedIn !== state.featuresEpoch) void checarApisAtualizadas()
  else if (settingsTabShows('ia')) void own.load()
  checkedIn = state.featuresEpoch
})
