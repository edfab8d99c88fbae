import { createInvite, listInvites, revokeInvite } from '../../common/console/people'
import { type Invite, listedInvite, newCode } from '../api/invites'
import { Refusal } from '../api/refusal'
import type { Backend } from '../api/route'
import { addAdminRoute, isSuperadmin, listResponse, notYourOrganisation, organisationForRole } from './admin'

/** Routes for the invitation codes with which new people join the platform or an organisation. */
export const addInviteList = (backend: Backend) => {
  const { store, live } = backend

  addAdminRoute(backend, listInvites, {}, async (_, admin) => {
    const { rows } = await store.execute(
      // `json_patch` leaves `email` out where it is null.
      `select json_patch(
          json_object('code', code, 'role', role, 'orgId', org_id, 'uses', uses, 'active', json(iif(active, 'true', 'false'))),
          json_object('email', email)
        ) as entry from invites where ?1 is null or org_id = ?1 order by created_at desc, code`,
      [await admin.organisationId()],
    )
    return listResponse('invites', rows)
  })

  addAdminRoute(backend, createInvite, { once: true }, async ({ code: typed, email, role }, admin) => {
    if (!typed && !email) throw new Refusal(400, 'Digite um código.')
    if (role === 'superadmin') throw new Refusal(400, 'Um convite não dá o papel de SuperAdmin.')
    if (!isSuperadmin(admin) && role === 'domestic') {
      throw new Refusal(403, 'Os convites da sua empresa são para pessoas dela.')
    }
    const orgId = await organisationForRole(admin, role)
    // Codes are for new accounts only, so nobody would ever use this one.
    const sql = 'select 1 from profiles join members using (uid) where email = ?'
    if (email && (await store.execute(sql, [email])).rows.length) {
      throw new Refusal(409, 'Já tem conta. Um SuperAdmin pode incluí-la na empresa.')
    }
    const code = typed ?? newCode()
    // Listed before it works, so that there is never a working code that can't be revoked.
    const { rowsAffected } = await store.execute(
      'insert into invites (code, role, org_id, email, created_at, made_by) values (?, ?, ?, ?, ?, ?) on conflict do nothing',
      [code, role, orgId, email ?? null, Date.now(), admin.uid],
    )
    const invite: Invite = {
      active: true,
      role,
      ...(orgId && { orgId }),
      ...(email && { email, vouched: isSuperadmin(admin) }),
    }
    const write = () => live.transact(`invites/${code}`, old => (old === null ? invite : undefined))
    if (rowsAffected && (await write()).committed) return { code }
    // Codes from older versions are only in the live database.
    if (rowsAffected) await store.execute('delete from invites where code = ?', [code])
    throw new Refusal(409, 'Este código já existe. Escolha outro.')
  })

  addAdminRoute(backend, revokeInvite, {}, async ({ code, active }, admin) => {
    const invite = await listedInvite(store, code)
    if (!invite) throw new Refusal(404, 'Este convite não existe mais.')
    if (!isSuperadmin(admin) && invite.orgId !== admin.member.orgId) throw notYourOrganisation()
    // Writes all fields: if the service ended while it was creating the code, the live database has none of them.
    const fields = Object.entries({ ...invite, active } satisfies Invite)
    await live.update(Object.fromEntries(fields.map(([name, value]) => [`invites/${code}/${name}`, value])))
    // Whoever activates a code answers for it from then on.
    await store.execute('update invites set active = ?, made_by = ? where code = ?', [+active, admin.uid, code])
  })
}
