import type { InviteEntry, MemberEntry } from '../../../common/console/people'
import { ownState } from '../../kernel/state'
import { searchable } from '../../kernel/text'
import { invites, members } from './lists'

/** Which people the list shows. "todos" matches everybody. */
export const memberFilter = ownState('memberFilter', () => ({ termo: '', papel: 'todos', status: 'todos' }))

export const loadMembers = () => Promise.all([members.load(), invites.load()])

/** Whether somebody was invited by e-mail address and hasn't joined yet. */
const isPending = ({ active, email, uses }: InviteEntry) => active && !!email && !uses

/**
 * The people who match a filter, after those who were invited but haven't joined. SuperAdmins are in the list of every
 * organisation, since they help everywhere.
 */
export const filterMembers = (
  people: MemberEntry[],
  codes: InviteEntry[],
  { termo, papel, status }: typeof memberFilter,
  orgId: string | null,
): (InviteEntry | MemberEntry)[] => {
  const term = searchable(termo.trim())
  const matches = (...texts: string[]) => !term || texts.some(text => searchable(text).includes(term))
  const hasRole = (role: string) => papel === 'todos' || role === papel
  // Somebody may have been invited twice, and joined with one of the codes.
  const joined = new Set(people.map(({ email }) => email))
  return [
    ...codes.filter(
      code =>
        isPending(code) &&
        !joined.has(code.email!) &&
        status !== 'desativado' &&
        (!orgId || code.orgId === orgId) &&
        hasRole(code.role) &&
        matches(code.email!, code.code),
    ),
    ...people.filter(
      one =>
        (!orgId || one.orgId === orgId || one.role === 'superadmin') &&
        hasRole(one.role) &&
        (status === 'todos' || one.disabled === (status === 'desativado')) &&
        matches(one.name, one.email, one.uid),
    ),
  ]
}

export const memberName = ({ name, uid }: Pick<MemberEntry, 'name' | 'uid'>) => name || uid.slice(0, 10)
