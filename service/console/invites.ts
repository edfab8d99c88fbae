import type { Hono } from 'hono'
import { createInvite, listInvites, revokeInvite } from '../../common/console/people'
import { draw, type Invite } from '../api/invites'
import { type Backend, Refusal } from '../api/route'
import { listOf, onlyYours, placeIn, postForAdmins, runsPlatform } from './admin'

/** The codes that open the platform, or an organisation, to new people. */
export const addInviteList = (app: Hono, backend: Backend) => {
  const { store, live } = backend

  postForAdmins(app, backend, listInvites, {}, async (_, admin) => {
    const { rows } = await store.execute({
      // A patch leaves out what is null.
      sql: `select json_patch(
          json_object('code', code, 'role', role, 'orgId', org_id, 'uses', uses, 'active', json(iif(active, 'true', 'false'))),
          json_object('email', email)
        ) as entry from invites where ?1 is null or org_id = ?1 order by created_at desc, code`,
      args: [runsPlatform(admin) ? null : admin.member.orgId],
    })
    return listOf('invites', rows)
  })

  postForAdmins(app, backend, createInvite, {}, async ({ code: typed, email, role, orgId: asked }, admin) => {
    if (!typed && !email) throw new Refusal(400, 'Digite um código.')
    if (role === 'superadmin') throw new Refusal(400, 'Um convite não dá o papel de SuperAdmin.')
    if (!runsPlatform(admin) && role === 'domestic') {
      throw new Refusal(403, 'Os convites da sua empresa são para pessoas dela.')
    }
    const orgId = await placeIn(backend, admin, role, asked)
    // Codes are for those who sign up: this one would wait for ever.
    const sql = 'select 1 from profiles join members using (uid) where email = ?'
    if (email && (await store.execute({ sql, args: [email] })).rows.length) {
      throw new Refusal(409, 'Já tem conta. Um SuperAdmin pode incluí-la na empresa.')
    }
    const code = typed ?? `${draw(4)}-${draw(4)}-${draw(4)}`
    const invite: Invite = { active: true, role, ...(orgId && { orgId }), ...(email && { email }) }
    // The live database decides: what stands there is what lets people in.
    const { committed } = await live.transact(`invites/${code}`, old => (old === null ? invite : undefined))
    if (!committed) throw new Refusal(409, 'Este código já existe. Escolha outro.')
    await store.execute({
      sql: 'insert or replace into invites (code, role, org_id, email, created_at) values (?, ?, ?, ?, ?)',
      args: [code, role, orgId, email ?? null, Date.now()],
    })
    return { code }
  })

  postForAdmins(app, backend, revokeInvite, {}, async ({ code, active }, admin) => {
    const [invite] = (await store.execute({ sql: 'select org_id from invites where code = ?', args: [code] })).rows
    if (!invite) throw new Refusal(404, 'Este convite não existe mais.')
    if (!runsPlatform(admin) && invite.org_id !== admin.member.orgId) throw onlyYours()
    await live.update({ [`invites/${code}/active`]: active })
    await store.execute({ sql: 'update invites set active = ? where code = ?', args: [+active, code] })
  })
}
