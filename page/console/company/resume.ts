const RESUME = 'vx_resume_admin'
/** The tab that a reload of this browser tab comes back to. */
export const resume = {
  get() {
    try {
      return sessionStorage.getItem(RESUME)
    } catch {
      return null
    }
  },
  set(tab: string | null) {
    try {
      if (tab) sessionStorage.setItem(RESUME, tab)
      else sessionStorage.removeItem(RESUME)
    } catch {
      // Where storage is blocked, a reload comes back to the app.
    }
  },
}
