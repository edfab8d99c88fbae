import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { normalizarLocalUrl, refreshLocalLlmCatalog } from '../models/local-server'
import { loadBases } from './knowledge'

/** Asks anew what the top bar offers: models, those of the person's own server, knowledge bases. The account's models come first. */
export const loadChoices = async () => {
  loadBases()
  const url = normalizarLocalUrl(state.LOCAL_LLM_URL)
  // It may be off.
  if (url) void refreshLocalLlmCatalog(url, () => true).catch(() => {})
  await services.models?.loadUserFeatures()
}
