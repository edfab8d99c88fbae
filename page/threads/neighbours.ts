import type { Thread } from './thread'

/*
 * What the road of a prompt asks of features that come later. Each is absent until its folder fills it, and moves its
 * part of this declaration there.
 */
declare module '../kernel/services' {
  interface Services {
    /** Rooms, in which several people work on one thread. */
    coop?: {
      /** Whether a room runs on this thread. */
      coopIsActive(thread?: Thread | null): boolean
      /** A guest whose time is over: opens the invitation to make an account again, and answers true. */
      coopGuestBloqueiaPrompt(): boolean
      /** Something was answered, or could not be: the next participant may ask. */
      coopReleaseTurn(): void
      coopParticipants(): { id: string; name: string; color: string; guest?: boolean }[]
      coopPublishTyping(text: string): void
      /** The language that the room's replies come in. */
      hostLang(): string | undefined
      onEnterChat(): void
      onLeaveChat(): void
    }
  }
}
