import { listApis } from '../../common/models'
import { callService } from '../account/call-service'
import { newSource } from '../account/source'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { onCatalogo } from '../models/providers'
import { changedApiNames } from './api-list'
import { isSettingsTabOpen, openSettingsModal } from './dialog'

export const storedOwnApis = async () => (await callService(listApis, {})).providers

export const ownApiSource = newSource('own-apis', storedOwnApis)

addEventListener('online', () => {
  if (ownApiSource.failure && isSettingsTabOpen('ia')) void ownApiSource.load()
})

/** After a sign-in, shows a notice if an API has other models than before. */
const checarApisAtualizadas = async () => {
  await ownApiSource.load()
  const x = changedApiNames(ownApiSource.value ?? [])
  if (!x || isSettingsTabOpen('ia')) return
  coopToast(t('Sua API {x} atualizou os modelos disponíveis — veja.', { x }), () => openSettingsModal('ia'))
}

let checkedEpoch = -1

onCatalogo(registry => {
  if (!registry) return
  if (checkedEpoch !== state.featuresEpoch) void checarApisAtualizadas()
  else if (isSettingsTabOpen('ia')) void ownApiSource.load()
  checkedEpoch = state.featuresEpoch
})
