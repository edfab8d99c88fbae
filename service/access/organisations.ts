import { randomUUID } from 'node:crypto'
import type { Grants, Switches } from '../../common/access'
import type { OrganisationProfile } from '../../common/console/organisations'
import type { Role } from '../../common/invites'
import type { Store } from '../store'
import type { AccessSettings } from './rights'

/** People who work together, with what all of them may use at most. */
export interface OrganisationRecord {
  id: string
  name: string
  ceiling: Grants
  features: Switches
  profile: OrganisationProfile
}

type Changes = Partial<Omit<OrganisationRecord, 'id' | 'name'>> & {
  /** The account that was named to run it. */
  adminUid?: string
}

export const NO_PROFILE: OrganisationProfile = { site: '', setor: '', tamanho: '', times: [] }

export const openOrganisations = async (store: Store) => {
  await store.makeTables({
    organisations: `id text primary key, name text not null, admin_uid text, ceiling text not null default '{}',
        features text not null default '{}', profile text not null default '{}', created_at integer not null`,
    role_profiles:
      'org_id text not null, role text not null, grants text not null, features text not null, primary key (org_id, role)',
  })
  const read = async (where = '', args: string[] = []): Promise<OrganisationRecord[]> => {
    const { rows } = await store.execute(`select * from organisations ${where} order by created_at, id`, args)
    return rows.map(({ id, name, ceiling, features, profile }) => ({
      id,
      name,
      ceiling: JSON.parse(ceiling),
      features: JSON.parse(features),
      profile: { ...NO_PROFILE, ...JSON.parse(profile) },
    }))
  }

  return {
    all: () => read(),
    /** Undefined for an organisation that only an invitation has named: it sets no limits for its people. */
    get: async (id: string) => (await read('where id = ?', [id])).at(0),
    async create(name: string): Promise<string> {
      const id = randomUUID()
      await store.execute('insert into organisations (id, name, created_at) values (?, ?, ?)', [id, name, Date.now()])
      return id
    },
    /** Creates the records of organisations that only invitations have named, so that they can be administered. */
    async addMissing() {
      await store.execute(
        `insert into organisations (id, name, created_at)
          select org_id, org_id, min(joined_at) from members where org_id is not null group by org_id
          on conflict do nothing`,
      )
    },
    /** Fields that are left out keep their value. */
    async change(id: string, { adminUid, ceiling, features, profile }: Changes) {
      const json = (value?: object) => (value ? JSON.stringify(value) : null)
      await store.execute(
        `update organisations set admin_uid = coalesce(?, admin_uid), ceiling = coalesce(?, ceiling),
          features = coalesce(?, features), profile = coalesce(?, profile) where id = ?`,
        [adminUid ?? null, json(ceiling), json(features), json(profile), id],
      )
    },
    /** What each role in an organisation may use. Roles without settings are absent. */
    async profiles(id: string): Promise<Partial<Record<Role, AccessSettings>>> {
      const { rows } = await store.execute('select role, grants, features from role_profiles where org_id = ?', [id])
      return Object.fromEntries(
        rows.map(({ role, grants, features }) => [
          role,
          { grants: JSON.parse(grants), features: JSON.parse(features) },
        ]),
      )
    },
    async saveProfile(id: string, role: Role, { grants, features }: AccessSettings) {
      await store.execute('insert or replace into role_profiles values (?, ?, ?, ?)', [
        id,
        role,
        JSON.stringify(grants),
        JSON.stringify(features),
      ])
    },
  }
}
