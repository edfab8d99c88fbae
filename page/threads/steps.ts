import { storage } from '../kernel/storage'
import { noteChanges } from './changes'
import { parsed, write } from './device'
import { type ChatMessage, storedForm } from './message'
import { insertBefore } from './places'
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
export type Stored<Gone = never> = [record?: string | Gone, steps?: string | Gone]

/** Reads a thread's record and its steps in one transaction. */
export const readStored = (key: string) => storage.read([key, stepsKey(key)]) as Promise<Stored>

/** Replaces threads' records as `write` does, each together with its steps. */
export const writeWhole = (keys: string[], change: (before: Stored, at: number, isUnread: boolean) => Stored<null>) =>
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
export const wholeRecord = (thread: Thread, copy: string): Stored<null> => {
  const { unsent, messages } = thread
  const record = JSON.stringify({ ...thread, messages: messages.map(storedForm), copy })
  const growing = messages.filter(({ isStreaming }) => isStreaming)
  if (!growing.length) return [record, null]
  const steps: Steps = { base: copy, copy, unsent, messages: growing.map(one => ({ message: storedForm(one) })) }
  return [record, JSON.stringify(steps)]
}

/** Adds the present state of the changed messages to the steps, and notes their changes as a whole write does. */
export const furtherSteps = (steps: Steps, thread: Thread, changed: Set<ChatMessage>, copy: string): Steps => {
  const known = new Map(steps.messages.map(step => [step.message.mid, step]))
  const messages = thread.messages.filter(message => changed.has(message))
  const part = { ...thread, messages }
  noteChanges(part, { ...thread, messages: messages.flatMap(({ mid }) => known.get(mid)?.message ?? []) })
  thread.unsent = part.unsent
  // Backwards: `takeSteps` inserts a new message before its `next`, which has to be there by then.
  for (const message of messages.toReversed()) {
    const next = thread.messages[thread.messages.indexOf(message) + 1]?.mid
    known.set(message.mid, { next, ...known.get(message.mid), message: storedForm(message) })
  }
  return { ...steps, copy, unsent: thread.unsent, messages: [...known.values()] }
}

/** Applies the steps to a thread that was read without them. */
const takeSteps = (thread: Thread, { unsent, messages }: Steps) => {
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
export const readRecord = (key: string, value?: string, more?: string) => {
  const found = value && parsed<Thread & { copy?: string }>(key, value)
  if (!found) return
  const { copy, ...fields } = found
  const record = wholeThread(fields as Thread)
  const steps = more && parsed<Steps>(stepsKey(key), more)
  if (!steps || steps.base !== copy) return { revision: copy, record }
  takeSteps(record, steps)
  return { revision: steps.copy, record }
}
