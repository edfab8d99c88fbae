import type { InviteEntry, MemberEntry } from '../../../common/console/people'
import { ownState } from '../../kernel/state'
import { bare } from '../../kernel/text'
import { invites, members } from './lists'

/** Which people the list shows. "todos" lets everybody through. */
export const memberFilter = ownState('memberFilter', () => ({ termo: '', papel: 'todos', status: 'todos' }))

export const loadMembers = () => Promise.all([members.load(), invites.load()])

/** Whoever was invited by their address and hasn't come yet. */
const isPending = ({ active, email, uses }: InviteEntry) => active && !!email && !uses

/**
 * Whom a filter leaves, those who were only invited first. Within an organisation the platform's own people are there too,
 * since they help everywhere.
 */
export const filterMembers = (
  people: MemberEntry[],
  codes: InviteEntry[],
  { termo, papel, status }: typeof memberFilter,
  orgId: string | null,
): (InviteEntry | MemberEntry)[] => {
  const wanted = bare(termo.trim())
  const found = (...texts: string[]) => !wanted || texts.some(text => bare(text).includes(wanted))
  const hasRole = (role: string) => papel === 'todos' || role === papel
  return [
    ...codes.filter(
      code =>
        isPending(code) &&
        status !== 'desativado' &&
        (!orgId || code.orgId === orgId) &&
        hasRole(code.role) &&
        found(code.email!, code.code),
    ),
    ...people.filter(
      one =>
        (!orgId || one.orgId === orgId || one.role === 'superadmin') &&
        hasRole(one.role) &&
        (status === 'todos' || one.disabled === (status === 'desativado')) &&
        found(one.name, one.email, one.uid),
    ),
  ]
}

export const memberName = ({ name, uid }: Pick<MemberEntry, 'name' | 'uid'>) => name || uid.slice(0, 10)
