import { redraw } from '../kernel/markup'
import { deviceState } from '../kernel/state'

/** What of the sidebar is open, for all threads, until the page reloads. */
export const { side } = deviceState({
  side: {
    submenuOpen: false,
    /** Folded to a rail of icons. */
    rail: false,
    foldersSectionOpen: true,
    sidebarActivitiesCollapsed: true,
    sidebarActivitiesExpanded: false,
  },
})

export const toggleSide = (part: keyof typeof side) => {
  side[part] = !side[part]
  redraw()
}
