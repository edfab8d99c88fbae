import { services } from '../kernel/services'
import type { ChatMessage } from '../threads/message'
import { trackerStepsHtml } from './steps'
import { openTrackerView } from './window'

declare module '../kernel/services' {
  interface Services {
    /** A reply's reasoning, step by step: in a window, and in short. */
    tracker?: { openTrackerView(message: ChatMessage): void; trackerStepsHtml(reasoning: string): string }
  }
}
services.tracker = { openTrackerView, trackerStepsHtml }
