import { deviceState } from '../kernel/state'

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
