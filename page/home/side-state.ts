import { redraw } from '../kernel/markup'
import { deviceState, state } from '../kernel/state'

declare module '../kernel/state' {
  interface State {
    /** What of the sidebar is open, for all threads, until the page reloads. */
    side: {
      submenuOpen: boolean
      /** Folded to a rail of icons. */
      rail: boolean
      foldersSectionOpen: boolean
      sidebarActivitiesCollapsed: boolean
      sidebarActivitiesExpanded: boolean
    }
  }
}
deviceState({
  side: {
    submenuOpen: false,
    rail: false,
    foldersSectionOpen: true,
    sidebarActivitiesCollapsed: true,
    sidebarActivitiesExpanded: false,
  },
})

export const toggleSide = (part: keyof typeof state.side, to = !state.side[part]) => {
  state.side[part] = to
  redraw()
}
