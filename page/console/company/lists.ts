import { listOrganisations, type RoleProfiles, roleProfiles } from '../../../common/console/organisations'
import { listInvites, listUsers, type MemberEntry } from '../../../common/console/people'
import { listFeatures } from '../../../common/console/platform'
import { ask } from '../../account/ask'
import { newSource } from '../../account/source'
import { ownState } from '../../kernel/state'
import { isSeen, seesPlatform, viewedScope } from './role'

/** Everybody whom the signed-in person administers. */
export const members = newSource('members', async () => (await ask(listUsers, {})).users)
export const invites = newSource('invites', async () => (await ask(listInvites, {})).invites)
export const organisations = newSource('organisations', async () => (await ask(listOrganisations, {})).orgs)

export const seenOrganisations = () => (organisations.value ?? []).filter(isSeen)

export const organisationName = (orgId: string) => organisations.value?.find(one => one.orgId === orgId)?.name || orgId

/** For those who see more than one organisation, where somebody belongs; and how to reach them. */
export const placeOf = ({ email, orgId }: MemberEntry) =>
  [seesPlatform() && orgId && organisationName(orgId), email].filter(Boolean).join(' · ')

/**
 * What can be limited for the people of an organisation, and what its roles have so far; for people without one, what the
 * platform has. An organisation's own administrator always means theirs.
 */
export const limitsOf = (orgId: string | null) => {
  const scope = viewedScope(orgId)
  const isPlatform = seesPlatform() && !orgId
  return newSource(`limits/${scope.orgId ?? ''}`, async (): Promise<RoleProfiles> => {
    if (!isPlatform) return ask(roleProfiles, scope)
    return { ...(await ask(listFeatures, {})), roleGrants: {}, roleFeatures: {} }
  })
}

/** The organisation whose people and roles a SuperAdmin looks at; the first one until they choose. */
export const chosen = ownState('organisation', () => ({ orgId: '' }))

/** The organisation that the tabs about one are about. Null while there is none. */
export const focusedOrganisation = (): string | null => {
  const all = seenOrganisations()
  return (all.find(({ orgId }) => orgId === chosen.orgId) ?? all[0])?.orgId ?? null
}
