import { services } from '../kernel/services'
import { openTrackerView } from './dialog'
import { trackerStepsHtml } from './steps'

declare module '../kernel/services' {
  interface Services {
    /** Shows a reply's reasoning step by step: in a dialog, or as a short list. */
    tracker?: { openTrackerView: typeof openTrackerView; trackerStepsHtml: typeof trackerStepsHtml }
  }
}
services.tracker = { openTrackerView, trackerStepsHtml }
