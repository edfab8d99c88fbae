import { isDeepStrictEqual } from 'node:util'
import { type Grant, type Grants, INTEGRATIONS, type IntegrationId, type Switches } from '../../common/access'
import type { ModelProvider } from '../../common/models'

/** Settings for one person, or for everybody with a role or in an organisation. */
export interface AccessSettings {
  grants: Grants
  features: Switches
}

/** All settings that apply to somebody, from the most specific to the most general. */
export interface AccessLayers {
  /** Set for this person alone. */
  own: AccessSettings
  /** Set for their role in their organisation. */
  role?: AccessSettings
  /** What the platform gives their role. */
  standard: Switches
  /** The most that any one person of their organisation may use. */
  ceiling?: AccessSettings
}

const UNLIMITED: Grant = { enabled: true, dailyMessages: 0, dailyTokens: 0, dailyImages: 0 }

/** The smaller of two budgets, where 0 means unlimited. */
const lowerLimit = (one: number, other: number) => (one && other ? Math.min(one, other) : one || other)

export const limitedBy = (grant: Grant, ceiling: Grant = UNLIMITED): Grant => ({
  enabled: grant.enabled && ceiling.enabled,
  dailyMessages: lowerLimit(grant.dailyMessages, ceiling.dailyMessages),
  dailyTokens: lowerLimit(grant.dailyTokens, ceiling.dailyTokens),
  dailyImages: lowerLimit(grant.dailyImages, ceiling.dailyImages),
})

/** The quotas in which somebody differs from their role. Only these are stored, so that all others follow the role later on. */
export const differingGrants = (own: Grants, role: Grants = {}): Grants =>
  Object.fromEntries(Object.entries(own).filter(([api, grant]) => !isDeepStrictEqual(grant, role[api] ?? UNLIMITED)))

/** What somebody may use, all layers taken together. A budget of 0 is unlimited. */
export const effectiveRights = ({ own, role, standard, ceiling }: AccessLayers) => {
  const quota = (api: string) => limitedBy(own.grants[api] ?? role?.grants[api] ?? UNLIMITED, ceiling?.grants[api])
  const isOn = (id: IntegrationId) =>
    (own.features[id] ?? role?.features[id] ?? standard[id] ?? true) && ceiling?.features[id] !== false
  return {
    quota,
    features: Object.fromEntries(INTEGRATIONS.map(({ id }) => [id, isOn(id)])) as Record<IntegrationId, boolean>,
    mayUse: ({ id, kind }: Pick<ModelProvider, 'id' | 'kind'>) =>
      quota(id).enabled && (kind !== 'image' || quota('image').enabled) && (kind !== 'code' || isOn('code')),
  }
}
