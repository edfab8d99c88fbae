import type { Role } from '../../../common/invites'
import { fmtNumber, t } from '../../kernel/language'
import { accountState, state } from '../../kernel/state'

/** A SuperAdmin looks at the program as somebody of an organisation. */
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

/** The role whose screens and buttons show: the account's own, or the one that a SuperAdmin tries out. */
export const shownRole = () => (state.viewAs?.role ?? state.adminRole) as Role | ''
export const seesPlatform = () => shownRole() === 'superadmin'
/** Who looks as somebody of one organisation sees what is of that one. */
export const isSeen = ({ orgId }: { orgId?: string | null }) => !state.viewAs || orgId === state.viewAs.orgId
export const mayOpenConsole = () => ['superadmin', 'orgadmin'].includes(shownRole())

/** The organisation to name to the service: the one that a SuperAdmin looks at, or has chosen. Who runs one never names it. */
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

/** A count in few signs. */
export const fmtNum = (count: unknown) => {
  const n = Number(count) || 0
  if (n >= 1_000_000) return `${fmtNumber(n / 1_000_000, 1)}M`
  return n >= 1000 ? `${fmtNumber(n / 1000, 1)}k` : String(n)
}
