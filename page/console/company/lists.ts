import {
  listOrganisations,
  type Organisation,
  type RoleProfiles,
  roleProfiles,
} from '../../../common/console/organisations'
import { listInvites, listUsers, type MemberEntry } from '../../../common/console/people'
import { listFeatures } from '../../../common/console/platform'
import { callService } from '../../account/call-service'
import { newSource } from '../../account/source'
import { ownState } from '../../kernel/state'
import { isVisible, seesPlatform, viewedScope } from './role'

/** The accounts that the signed-in admin sees: all, or those of their organisation and the SuperAdmins. */
export const members = newSource('members', async () => (await callService(listUsers, {})).users)
export const invites = newSource('invites', async () => (await callService(listInvites, {})).invites)
export const organisations = newSource('organisations', async () =>
  withDistinctNames((await callService(listOrganisations, {})).orgs),
)

/** Adds the start of its id to each name that several organisations have: most lists show only the name. */
const withDistinctNames = (all: Organisation[]) => {
  const times = new Map<string, number>()
  for (const { name } of all) times.set(name, (times.get(name) ?? 0) + 1)
  return all.map(one => (times.get(one.name) === 1 ? one : { ...one, name: `${one.name} (${one.orgId.slice(0, 8)})` }))
}

export const visibleOrganisations = () => (organisations.value ?? []).filter(isVisible)

export const organisationName = (orgId: string) => organisations.value?.find(one => one.orgId === orgId)?.name || orgId

/** A person's organisation, if the admin sees more than one, and their e-mail address. */
export const organisationAndEmail = ({ email, orgId }: MemberEntry) =>
  [seesPlatform() && orgId && organisationName(orgId), email].filter(Boolean).join(' · ')

/**
 * What can be limited for the people of an organisation, and the present limits of its roles. Null means people without an
 * organisation, whom the platform limits. An organisation's admin always gets the limits of their own.
 */
export const limitsOf = (orgId: string | null) => {
  const scope = viewedScope(orgId)
  const isPlatform = seesPlatform() && !orgId
  return newSource(`limits/${scope.orgId ?? ''}`, async (): Promise<RoleProfiles> => {
    if (!isPlatform) return callService(roleProfiles, scope)
    return { ...(await callService(listFeatures, {})), roleGrants: {}, roleFeatures: {} }
  })
}

/** The organisation that a SuperAdmin has chosen in the tabs that show a single one. */
export const chosenOrganisation = ownState('organisation', () => ({ orgId: '' }))

/** The organisation that the tabs for a single one show: the chosen one, or else the first. Null if there is none. */
export const focusedOrganisation = (): string | null => {
  const all = visibleOrganisations()
  return (all.find(({ orgId }) => orgId === chosenOrganisation.orgId) ?? all[0])?.orgId ?? null
}
