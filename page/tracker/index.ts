import { services } from '../kernel/services'
import { trackerStepsHtml } from './steps'
import { openTrackerView } from './window'

declare module '../kernel/services' {
  interface Services {
    /** A reply's reasoning, step by step: in a window, and in short. */
    tracker?: { openTrackerView: typeof openTrackerView; trackerStepsHtml: typeof trackerStepsHtml }
  }
}
services.tracker = { openTrackerView, trackerStepsHtml }
