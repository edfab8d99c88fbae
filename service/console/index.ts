import { compress } from 'hono/compress'
import { listInvites, listUsers } from '../../common/console/people'
import type { Backend } from '../api/route'
import type { Models } from '../models/models'
import { addInviteList } from './invites'
import { addOrganisations } from './organisations'
import { addPeople } from './people'
import { addPlatform } from './platform'

/** Routes for administrators: accounts, invitations, organisations and the platform. */
export const addConsole = (backend: Backend, models: Models) => {
  // Ten thousand accounts are three megabytes, and compressed a tenth of that.
  for (const { path } of [listUsers, listInvites]) backend.app.use(path, compress())
  addInviteList(backend)
  addPeople(backend)
  addOrganisations(backend, models)
  addPlatform(backend, models)
}
