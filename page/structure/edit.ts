import { services } from '../kernel/services'
import type { ChatMessage } from '../threads/message'
import { markUnwritten, saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'
import { planOf, type StructurePlan, setPlan } from './plan'

/** Changes to a plan are saved after this pause in typing, in ms. */
const SAVE_DELAY_MS = 1200

let pending: { thread: Thread; timer: ReturnType<typeof setTimeout> } | undefined

/** Saves changes to a plan that are still waiting for the pause, if there are any. */
export const saveEdits = () => {
  if (!pending) return
  const { thread, timer } = pending
  pending = undefined
  clearTimeout(timer)
  void saveThread(thread)
}

/** Changes fields of a plan. Nothing is redrawn, since the person may be typing on its card. */
export const editPlan = (
  thread: Thread,
  message: ChatMessage,
  change: (plan: StructurePlan) => Partial<StructurePlan>,
) => {
  // A run of another thread's plan may end while the person is typing here.
  if (pending?.thread !== thread) saveEdits()
  services.coop?.beforePlanEdit(thread, message)
  const plan = planOf(message)
  setPlan(message, { ...plan, ...change(plan) })
  markUnwritten(thread)
  services.coop?.afterPlanEdit(message)
  clearTimeout(pending?.timer)
  pending = { thread, timer: setTimeout(saveEdits, SAVE_DELAY_MS) }
}
