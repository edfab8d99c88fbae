import { services } from '../kernel/services'
import type { ChatMessage } from '../threads/message'
import { saveThread, willSave } from '../threads/store'
import type { Thread } from '../threads/thread'
import { planOf, type StructurePlan, setPlan } from './plan'

/** How long somebody has to pause before what they write in a plan is saved, in ms. */
const PAUSE = 1200

let pending: { thread: Thread; timer: ReturnType<typeof setTimeout> } | undefined

/** Saves what was written in a plan, if anything waits for it. */
export const saveEdits = () => {
  if (!pending) return
  const { thread, timer } = pending
  pending = undefined
  clearTimeout(timer)
  void saveThread(thread)
}

/** Changes some fields of a plan, as they are on its card. Nothing is drawn for it: the person is writing there. */
export const editPlan = (
  thread: Thread,
  message: ChatMessage,
  change: (plan: StructurePlan) => Partial<StructurePlan>,
) => {
  services.coop?.planChanges(thread, message)
  const plan = planOf(message)
  setPlan(message, { ...plan, ...change(plan) })
  willSave(thread)
  services.coop?.planChanged(message)
  clearTimeout(pending?.timer)
  pending = { thread, timer: setTimeout(saveEdits, PAUSE) }
}
