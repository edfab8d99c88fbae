import { listOrganisations } from '../../common/console/organisations'
import { ask } from '../account/ask'
import { newSource } from '../console/source'
import { state } from '../kernel/state'
export const organisations = newSource('organisations', async () => (await ask(listOrganisations, {})).orgs)
export const seenOrganisations = () => {
  const { viewAs } = state
  return (organisations.value ?? []).filter(({ orgId }) => !viewAs || orgId === viewAs.orgId)
}
