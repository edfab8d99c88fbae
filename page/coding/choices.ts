import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { refreshLocalLlmCatalog } from '../models/local-server'
import { loadBases } from './knowledge'

/** Asks anew what the top bar offers: models, those of the person's own server, knowledge bases. The account's models come first. */
export const loadChoices = async () => {
  loadBases()
  // It may be off.
  void refreshLocalLlmCatalog(state.LOCAL_LLM_URL, () => true).catch(() => {})
  await services.models?.loadUserFeatures()
}
