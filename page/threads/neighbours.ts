/*
 * What the road of a prompt asks of features that come later. Each is absent until its folder fills it, and moves its
 * part of this declaration there.
 */
export {}

declare module '../kernel/services' {
  interface Services {
    /** Temporary accounts of people who were invited to a room. */
    guests?: {
      /** A guest whose time is over: opens the invitation to make an account again, and answers true. */
      coopGuestBloqueiaPrompt(): boolean
    }
  }
}
