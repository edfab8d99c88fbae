import type { Role } from '../../../common/invites'
import type { IconName } from '../../kernel/icon'
import { newTable, type Row } from '../../kernel/table'

/** A page of the console: a tab, or a part of the tab "Plataforma". */
export interface ConsolePart extends Row {
  /** Portuguese; translated when shown. */
  label: string
  icon: IconName
  /** Loads the data. It runs at each visit. */
  enter?: () => unknown
  view: () => unknown
}

/** A tab in the console's sidebar. */
export interface ConsoleTab extends ConsolePart {
  /** Whether people with this role see the tab. If absent, all who may open the console do. */
  when?: (role: Role | '') => boolean
}

export const consoleTabs = newTable<ConsoleTab>()

/** The parts of the tab "Plataforma", which only SuperAdmins have. */
export const platformParts = newTable<ConsolePart>()
