import { type Colleague, type Invitation, inviteColleague, listColleagues } from '../../common/coop'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend } from '../api/route'

const text = (value: unknown) => (typeof value === 'string' ? value.slice(0, 200) : '')

/** Routes to invite people of the same organisation into a room. */
export const addColleagues = (backend: Backend) => {
  const { store, live, members } = backend

  /** A member's name, and the address of their account: in their profile in the live database, people can write any address. */
  const asColleague = async ({
    uid,
    name,
    email,
    disabled,
  }: {
    uid: string
    name: string
    email: string
    disabled: number
  }): Promise<Colleague> => {
    // At first, the name of a new member is only in the live database.
    const nome = name || text(await live.get(`users/${uid}/profile/name`, 1000))
    return { uid, nome: nome || email, ...(email && { email }), ...(disabled && { disabled: true }) }
  }

  addRoute(backend, listColleagues, {}, async (_, { uid, member }) => {
    const empresa = member?.orgId ?? null
    const { rows } = await store.execute(
      `select uid, coalesce(name, '') as name, coalesce(email, '') as email, gone.uid is not null as disabled
        from members left join profiles using (uid) left join disabled_members gone using (uid)
        where org_id = ? and uid <> ?`,
      [empresa, uid],
    )
    const membros = await Promise.all(rows.map(asColleague))
    return { empresa, membros: membros.sort((one, other) => one.nome.localeCompare(other.nome)) }
  })

  addRoute(backend, inviteColleague, {}, async ({ roomId, uid }, caller) => {
    const orgId = caller.member?.orgId
    const colleague = await members.get(uid)
    if (!orgId || colleague?.orgId !== orgId) {
      throw new Refusal(403, 'Só colegas da mesma empresa podem ser convidados por aqui.')
    }
    if (colleague.disabled) throw new Refusal(403, 'A conta desta pessoa foi desativada.')
    const [deNome, titulo, code] = await Promise.all(
      [`participants/u_${caller.uid}/name`, 'meta/threadTitle', 'meta/code'].map(place =>
        live.get(`rooms/${roomId}/${place}`),
      ),
    )
    if (typeof deNome !== 'string') throw new Refusal(403, 'Entre na sala antes de convidar alguém.')
    const invitation: Invitation = { deNome, titulo: text(titulo), ...(code === true && { code }) }
    await live.update({ [`users/${uid}/coopInvites/${roomId}`]: invitation })
    return { ok: true } as const
  })
}
