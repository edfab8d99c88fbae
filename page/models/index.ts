import { addAccountHooks } from '../account/lifecycle'
import { services } from '../kernel/services'
import { invalidateUserFeatures, isFeaturesSession, loadUserFeatures, userFeaturesSessionChanged } from './features'
import { restoreLocalLlmCatalog } from './local-server'
import { restoreSettings } from './settings'

const models = {
  /** Restores what this device has stored: the settings, the local server's address and its models. */
  restoreSettings(stored?: object) {
    restoreSettings(stored)
    restoreLocalLlmCatalog()
  },
  loadUserFeatures,
  invalidateUserFeatures,
}

declare module '../kernel/services' {
  interface Services {
    models?: typeof models
  }
}
services.models = models

addAccountHooks({
  name: 'models',
  order: 10,
  restore: userFeaturesSessionChanged,
  begin(user) {
    if (!isFeaturesSession(user)) userFeaturesSessionChanged(user)
    void loadUserFeatures()
  },
  shown: loadUserFeatures,
  end: () => userFeaturesSessionChanged(),
})
