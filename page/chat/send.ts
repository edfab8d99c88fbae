import { now } from '../kernel/clock'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { needsKind } from '../threads/kind'
import { type ChatMessage, newMessage } from '../threads/message'
import { beginOpenChat } from '../threads/open'
import { sayIn } from '../threads/say'
import { activeThread, addLog, dateText, type Thread } from '../threads/thread'
import { stoppedEarly } from './errors'
import { asksForKind, exigirEscolhaDeTipo } from './kind-chooser'
import { clearPrompt, hasPrompt, type Prompt, promptParts, stillStands } from './prompt'
import { requestAIResponse } from './reply'
import { followEnd } from './shown'
import { type Outcome, tellTaken, waitForReply } from './turn'

/** Why a prompt stays outside its thread, for people; or the answer that something else than a model gives it. */
type Kept = string | { answer: Promise<Outcome> }

/**
 * What a prompt has to pass, in order, before it stands in its thread: 10 to 30 whether there may be one at all, 40 that
 * the thread's kind is known, 50 commands that are no question to a model, 60 a room's turn. Nothing reaches a model before.
 */
export const promptGates = newTable<
  Row & { keeps(prompt: Prompt): Kept | false | undefined | Promise<Kept | false | undefined> }
>()

promptGates.add({
  name: 'kind',
  order: 40,
  keeps({ thread, text, isTyped }) {
    if (!needsKind(thread)) return false
    if (asksForKind(thread)) {
      // Somebody who went on writing hasn't finished.
      const send = () => activeThread() === thread && state.promptText.trim() === text && void sendMessage()
      return exigirEscolhaDeTipo(thread, isTyped ? send : undefined)
    }
    thread.kind = 'sync'
    return false
  },
})

/** The ways that a prompt can take, once it stands in its thread. The first one that takes it gets it. */
export const promptRoutes = newTable<
  Row & {
    takes(prompt: Prompt): boolean
    /** Runs to the end of what was asked for, and tells its failures in the thread. */
    run(prompt: Prompt): Promise<Outcome>
  }
>()

promptRoutes.add({
  name: 'reply',
  order: 100,
  takes: () => true,
  run: prompt => requestAIResponse(prompt),
})

/** Those that follow a prompt that was just sent. Nobody waits for them. */
export const promptFollowers = newTable<Row & { follow(prompt: Prompt): unknown }>()

/** Puts a command into its thread, where something else than a reply answers it. A room reads it too. */
export const sayCommand = ({ thread, text, message, isTyped }: Prompt) => {
  followEnd(thread)
  sayIn(thread, message)
  if (isTyped) clearPrompt(thread, text)
}

/** What the list of prompts shows of one. */
const inShort = (text: string) => {
  const words = text.split(' ')
  return words.length > 10 ? `${words.slice(0, 10).join(' ')}...` : text
}

/** A prompt that is at the gates. No other one follows it there. */
let asking = false

const atGates = async (prompt: Prompt) => {
  asking = true
  try {
    for (const gate of promptGates.rows) {
      const kept = await gate.keeps(prompt)
      if (kept) return kept
    }
  } finally {
    asking = false
  }
}

/** Brings a prompt into its thread, and answers what came of it. Where it stays outside, `refused` hears why. */
const submit = async (prompt: Prompt, refused?: (reason: string) => void): Promise<Outcome> => {
  const { thread, text, message, isTyped } = prompt
  const refuse = (reason: string) => {
    refused?.(reason)
    return { reason }
  }
  if (asking || state.answering) return refuse(waitForReply())
  const kept = await atGates(prompt)
  if (typeof kept === 'string') return refuse(kept)
  if (kept) return kept.answer
  if (!state.threads.includes(thread)) return { reason: stoppedEarly() }
  if (state.answering) {
    // Another answer was begun while a room took its time.
    services.coop?.coopReleaseTurn()
    return refuse(waitForReply())
  }

  if (isTyped && !stillStands(thread, text)) {
    services.coop?.coopReleaseTurn()
    return { reason: stoppedEarly() }
  }

  if (isTyped) for (const part of promptParts.rows) if (part.waits(thread)) part.join(prompt)
  const time = dateText()
  const summary = inShort(text || (message.attachedFiles ?? []).map(({ name }) => name).join(', '))
  thread.activities.push({ summary, timestamp: time, messageIndex: thread.messages.length })
  addLog(thread, 'prompt', 'Prompt enviado')
  // Whoever sends something wants to see it, wherever they were reading.
  followEnd(thread)
  thread.updatedAt = time
  sayIn(thread, message)
  if (isTyped) clearPrompt(thread, text)
  for (const { follow } of promptFollowers.rows) void follow(prompt)
  const way = prompt.route ? promptRoutes.get(prompt.route) : promptRoutes.rows.find(route => route.takes(prompt))
  return way!.run(prompt)
}

const promptFor = (thread: Thread, text: string, fields?: Partial<ChatMessage>): Prompt => ({
  thread,
  text,
  message: newMessage({ ...fields, role: 'user', content: text, ts: now() }),
  isMade: !!fields,
})

/**
 * Asks something in a thread, whichever one is open, and answers with the reply, or with the reason why there is none.
 * `files` are those of the thread that go with it, by their ids. What stands in the prompt box stays there.
 */
export const sendPrompt = async (
  thread: Thread,
  text: string,
  files: string[] = [],
  isUnsearched = false,
): Promise<Outcome> => {
  const prompt: Prompt = { ...promptFor(thread, text.trim()), isDirect: true, isUnsearched }
  if (files.length) await services.documents?.attach(prompt, files)
  return submit(prompt)
}

/** The same for a prompt that takes a certain way, whatever the thread's mode. What sounds like a command in it is none. */
export const sendAlong = (route: string, thread: Thread, text: string): Promise<Outcome> =>
  submit({ ...promptFor(thread, text.trim()), isMade: true, route })

const tellRefusal = (reason: string) => (state.answering ? tellTaken() : coopToast(reason))

/** Says what a button stands for, in the person's place. `fields` are what its message has besides the text. */
export const sendWords = (thread: Thread, text: string, fields?: Partial<ChatMessage>) =>
  submit(promptFor(thread, text.trim(), fields), tellRefusal)

/** Sends what stands in the prompt box. What is refused stays there, as all does while the thread is answered. */
export const sendMessage = async () => {
  const open = activeThread()
  if (asking || (open && state.answering === open) || !hasPrompt(open)) return
  if (state.answering) return tellTaken()
  const thread = open ?? beginOpenChat()
  await submit({ ...promptFor(thread, state.promptText.trim()), isTyped: true }, tellRefusal)
}
