import { redraw } from '../kernel/markup'
import { deviceState } from '../kernel/state'

/** Which parts of the sidebar are open, for all threads, until the page reloads. */
export const { side } = deviceState({
  side: {
    submenuOpen: false,
    /** Whether the sidebar is folded to a rail of icons. */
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
