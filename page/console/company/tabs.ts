import type { Role } from '../../../common/invites'
import type { IconName } from '../../kernel/icon'
import { newTable, type Row } from '../../kernel/table'

/** A part of the console: it asks for what it shows at each visit. */
export interface ConsolePart extends Row {
  /** Portuguese; translated when shown. */
  label: string
  icon: IconName
  /** Runs at each visit. */
  enter?: () => unknown
  view: () => unknown
}

/** A tab stands in the console's sidebar. */
export interface ConsoleTab extends ConsolePart {
  /** Whether somebody of this role sees it. Without a word, everybody does who may open the console. */
  when?: (role: Role | '') => boolean
}

export const consoleTabs = newTable<ConsoleTab>()

/** What only a SuperAdmin has, below the tab "Plataforma". */
export const platformParts = newTable<ConsolePart>()
