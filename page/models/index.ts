import type { User } from '../account/user'
import { services } from '../kernel/services'
import { restoreSettings } from './settings'

declare module '../kernel/services' {
  interface Services {
    models?: {
      restoreSettings: typeof restoreSettings
      /** Begins a features session for this person, or ends it. */
      userFeaturesSessionChanged(user?: User): void
      loadUserFeatures(): Promise<unknown>
      invalidateUserFeatures(): Promise<unknown>
    }
  }
}
services.models = {
  restoreSettings,
  userFeaturesSessionChanged() {},
  loadUserFeatures: async () => null,
  invalidateUserFeatures: async () => null,
}
