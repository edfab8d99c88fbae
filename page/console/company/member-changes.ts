import { disableUser, type MemberEntry, setUserRole } from '../../../common/console/people'
import type { EmailCheck } from '../../../common/console/scope'
import { hashOf } from '../../../common/hash'
import type { Role } from '../../../common/invites'
import { askConfirmation, showAlert } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { sendChange, showChange } from './change'
import { members, organisations } from './lists'
import { pickOrganisation } from './organisation-choice'
import { seesPlatform } from './role'

/** Whether the admin may change an account: never their own, and a SuperAdmin's only as a SuperAdmin. */
export const mayChange = ({ uid, role }: MemberEntry) =>
  uid !== state.currentUser?.userId && (seesPlatform() || role !== 'superadmin')

/** Asks before somebody becomes a SuperAdmin: a single key in a list is enough to select that. */
export const confirmPromotion = (email: string) =>
  askConfirmation(
    t('Promover {email} a SuperAdmin? Essa pessoa passa a controlar a plataforma inteira.', { email }),
    t('Promover a SuperAdmin'),
  )

/** Gives rights to the account with an e-mail address. If nobody has confirmed that address, the admin is asked first. */
export const grantByEmail = async <Answer extends EmailCheck>(
  email: string,
  give: (isSure: boolean) => Promise<Answer>,
): Promise<Answer | null> => {
  const answer = await give(false)
  if (!answer.unsure) return answer
  const question = t(
    'A conta com o e-mail {email} é mesmo da pessoa que você quer?\n\nEla entrou com um código que outras pessoas também podem ter, e ninguém confirmou o e-mail. Na dúvida, pergunte a ela antes.',
    { email },
  )
  return (await askConfirmation(question, t('Sim, é ela'))) ? give(true) : null
}

/** Asks for the organisation that goes with a new role, or for a confirmation. Undefined if the admin cancels. */
const organisationFor = async ({ orgId, email, name }: MemberEntry, role: Role): Promise<string | null | undefined> => {
  if (role === 'domestic') {
    const question = t('Remover este usuário da empresa? Ele perde o acesso às APIs e cotas dela.')
    return !orgId || (await askConfirmation(question, t('Remover'), true)) ? null : undefined
  }
  if (role === 'superadmin') return (await confirmPromotion(email || name)) ? null : undefined
  // An organisation's admin only gives roles in their own, which the service knows.
  if (!seesPlatform()) return null
  // Another admin may have created one since: a single organisation is given without a question.
  await organisations.load()
  const all = organisations.value ?? []
  if (!all.length) {
    await showAlert(organisations.failure ?? t('Crie uma empresa antes (aba Organização).'))
    return undefined
  }
  if (all.length === 1) return all[0].orgId
  return (await pickOrganisation(t('Empresa para este usuário:'), orgId)) ?? undefined
}

/** Gives a role, and resolves to whether that worked. For an organisation's admin, `orgId` is null: it is always their own. */
export const giveRole = async (member: MemberEntry, role: Role, orgId: string | null) => {
  const newOrgId = role === 'domestic' ? null : (orgId ?? member.orgId)
  const from = hashOf({ role: member.role, orgId: member.orgId })
  const isDone = await showChange(member, { role, orgId: newOrgId }, () =>
    sendChange(setUserRole, { uid: member.uid, role, orgId, from }),
  )
  void Promise.all([members.load(), organisations.load()])
  return isDone
}

export const adminSetRole = async (member: MemberEntry, role: Role) => {
  const orgId = await organisationFor(member, role)
  // Puts the list back to the role that the person still has.
  if (orgId === undefined) redraw()
  else await giveRole(member, role, orgId)
}

export const adminToggleDisable = async (member: MemberEntry, disabled: boolean) => {
  const question = t('Desativar esta conta? A pessoa perde o acesso até você reativar.')
  if (disabled && !(await askConfirmation(question, t('Desativar'), true))) return
  const { uid } = member
  await showChange(member, { disabled }, () => sendChange(disableUser, { uid, disabled }))
  await members.load()
}
