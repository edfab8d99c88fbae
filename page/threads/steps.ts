import { storage } from '../kernel/storage'
import { noteChanges } from './changes'
import { parsed, write } from './device'
import { type ChatMessage, storedForm } from './message'
import { insertBefore } from './places'
import { type Thread, type Unsent, wholeThread } from './thread'

/**
 * What was written of single messages since a thread was last written whole. While a thread is being answered, this has a
 * small record beside the thread's own, so that a step of an answer costs the same in a long thread as in a short one.
 */
export interface Steps {
  /** The state of the thread's own record that they go on from. With any other they say nothing. */
  base: string
  /** The name of the state that they make of it. */
  copy: string
  unsent?: Unsent
  /** `next` is the message before which a new one came. */
  messages: { message: ChatMessage; next?: string }[]
}

/** Where the steps stand that go with a thread's record. */
export const stepsKey = (key: string) => key.replace('pendrel-threads', 'pendrel-steps')

/** A thread's record and its steps, as far as there are any. */
export type Stored<Gone = never> = [record?: string | Gone, steps?: string | Gone]

/** Reads both as they stood on the device in one moment. */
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
 * A thread as the device keeps it, under this name of its state. While it is being answered, steps go on from there: there are
 * none yet, only what the messages that are being written say.
 */
export const wholeRecord = (thread: Thread, copy: string): Stored<null> => {
  const { unsent, messages } = thread
  const record = JSON.stringify({ ...thread, messages: messages.map(storedForm), copy })
  const growing = messages.filter(({ isStreaming }) => isStreaming)
  if (!growing.length) return [record, null]
  const steps: Steps = { base: copy, copy, unsent, messages: growing.map(one => ({ message: storedForm(one) })) }
  return [record, JSON.stringify(steps)]
}

/** The steps with the present state of these messages, and notes as a save does what was changed in them. */
export const furtherSteps = (steps: Steps, thread: Thread, changed: Set<ChatMessage>, copy: string): Steps => {
  const known = new Map(steps.messages.map(step => [step.message.mid, step]))
  const messages = thread.messages.filter(message => changed.has(message))
  const part = { ...thread, messages }
  noteChanges(part, { ...thread, messages: messages.flatMap(({ mid }) => known.get(mid)?.message ?? []) })
  thread.unsent = part.unsent
  // From the last one on, so that each finds the one before which it comes.
  for (const message of messages.toReversed()) {
    const next = thread.messages[thread.messages.indexOf(message) + 1]?.mid
    known.set(message.mid, { next, ...known.get(message.mid), message: storedForm(message) })
  }
  return { ...steps, copy, unsent: thread.unsent, messages: [...known.values()] }
}

/** Brings a stored thread to where its steps have led. */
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

/** A thread as it stood on the device, and the name of that state. */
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
