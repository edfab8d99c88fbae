import { storage } from '../kernel/storage'
import { noteChanges } from './changes'
import { parseRecord, write } from './device'
import { type ChatMessage, storedForm } from './message'
import { insertBefore } from './message-indexes'
import { type Thread, type Unsent, wholeThread } from './thread'

/**
 * The messages that changed since a thread was last written whole. While a thread is being answered, they are stored in a small
 * record beside its own, so that saving a growing answer costs the same in a long thread as in a short one.
 */
export interface Steps {
  /** The version of the thread's own record that these steps continue. With any other version they are ignored. */
  base: string
  /** The name of the version that the record and these steps make together. */
  copy: string
  unsent?: Unsent
  /** For a new message, `next` is the `mid` of the one that follows it. */
  messages: { message: ChatMessage; next?: string }[]
}

/** The key of the steps that belong to a thread's record. */
export const stepsKey = (key: string) => key.replace('pendrel-threads', 'pendrel-steps')

/** A thread's record and its steps, each only if there is one. */
export type StoredThread<Gone = never> = [record?: string | Gone, steps?: string | Gone]

/** Reads a thread's record and its steps in one transaction. */
export const readStoredThread = (key: string) => storage.read([key, stepsKey(key)]) as Promise<StoredThread>

/** Replaces threads' records as `write` does, each together with its steps. */
export const writeRecords = (
  keys: string[],
  change: (before: StoredThread, at: number, isUnread: boolean) => StoredThread<null>,
) =>
  write(
    keys.flatMap(key => [key, stepsKey(key)]),
    (before, isUnread) =>
      keys.flatMap((_, at) => {
        const [record, steps] = change([before[2 * at], before[2 * at + 1]], at, isUnread)
        return [record, steps]
      }),
    keys,
  )

/**
 * What the device stores when a thread is written whole; `copy` names the version. If the thread is being answered, this includes
 * the first steps, with the messages that are being written.
 */
export const toStoredThread = (thread: Thread, copy: string): StoredThread<null> => {
  const { unsent, messages } = thread
  const record = JSON.stringify({ ...thread, messages: messages.map(storedForm), copy })
  const growing = messages.filter(({ isStreaming }) => isStreaming)
  if (!growing.length) return [record, null]
  const steps: Steps = { base: copy, copy, unsent, messages: growing.map(one => ({ message: storedForm(one) })) }
  return [record, JSON.stringify(steps)]
}

/** Adds the present state of the changed messages to the steps, and notes their changes as a write of the whole thread does. */
export const extendSteps = (steps: Steps, thread: Thread, changed: Set<ChatMessage>, copy: string): Steps => {
  const stepsByMid = new Map(steps.messages.map(step => [step.message.mid, step]))
  const messages = thread.messages.filter(message => changed.has(message))
  const part = { ...thread, messages }
  noteChanges(part, { ...thread, messages: messages.flatMap(({ mid }) => stepsByMid.get(mid)?.message ?? []) })
  thread.unsent = part.unsent
  // Backwards: `applySteps` inserts a new message before its `next`, which has to be there by then.
  for (const message of messages.toReversed()) {
    const next = thread.messages[thread.messages.indexOf(message) + 1]?.mid
    stepsByMid.set(message.mid, { next, ...stepsByMid.get(message.mid), message: storedForm(message) })
  }
  return { ...steps, copy, unsent: thread.unsent, messages: [...stepsByMid.values()] }
}

/** Applies the steps to a thread that was read without them. */
const applySteps = (thread: Thread, { unsent, messages }: Steps) => {
  for (const { message, next } of messages) {
    const at = thread.messages.findIndex(({ mid }) => mid === message.mid)
    if (at < 0)
      insertBefore(
        thread,
        message,
        thread.messages.find(({ mid }) => mid === next),
      )
    else thread.messages[at] = message
  }
  thread.unsent = unsent
}

/** The thread that the record and its steps make together, and the name of that version; undefined if there is none. */
export const parseStoredThread = (key: string, value?: string, stepsValue?: string) => {
  const found = value && parseRecord<Thread & { copy?: string }>(key, value)
  if (!found) return
  const { copy, ...fields } = found
  const record = wholeThread(fields as Thread)
  const steps = stepsValue && parseRecord<Steps>(stepsKey(key), stepsValue)
  if (!steps || steps.base !== copy) return { revision: copy, record }
  applySteps(record, steps)
  return { revision: steps.copy, record }
}
