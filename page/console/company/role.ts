import type { Role } from '../../../common/invites'
import { fmtNumber, t } from '../../kernel/language'
import { accountState, state } from '../../kernel/state'

/** As whom a SuperAdmin is viewing the program. */
export interface ViewAs {
  role: 'orgadmin' | 'member'
  orgId: string
  orgName: string
}

declare module '../../kernel/state' {
  interface State {
    viewAs: ViewAs | null
  }
}
accountState(() => ({ viewAs: null }))

/** The role whose screens and buttons show: the account's own, or the one as which a SuperAdmin views the program. */
export const shownRole = () => (state.viewAs?.role ?? state.adminRole) as Role | ''
export const seesPlatform = () => shownRole() === 'superadmin'
/** Whether a record shows. As somebody in an organisation, a SuperAdmin only sees the records of that one. */
export const isVisible = ({ orgId }: { orgId?: string | null }) => !state.viewAs || orgId === state.viewAs.orgId
export const mayOpenConsole = () => ['superadmin', 'orgadmin'].includes(shownRole())

/** The `Scope` of a request: what a SuperAdmin views or has chosen. Organisations' admins leave it out. */
export const viewedScope = (chosen?: string | null) => {
  const orgId = state.viewAs?.orgId ?? (seesPlatform() && chosen)
  return orgId ? { orgId } : {}
}

const LABELS: Record<string, string> = {
  superadmin: 'SuperAdmin',
  orgadmin: 'Admin de empresa',
  member: 'Membro',
  domestic: 'Doméstico',
}

export const papelLabel = (role?: string | null) => (role ? t(LABELS[role] ?? role) : '—')

/** A number in short form, such as "1,2k". */
export const fmtNum = (count: unknown) => {
  const n = Number(count) || 0
  if (n >= 1_000_000) return `${fmtNumber(n / 1_000_000, 1)}M`
  return n >= 1000 ? `${fmtNumber(n / 1000, 1)}k` : String(n)
}
