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

/** Why a prompt isn't accepted, as people read it; or its answer, if something other than a model gives that. */
type Kept = string | { answer: Promise<Outcome> }

/**
 * The checks before a prompt is added to its thread, in this order: 10 to 30 whether prompts are allowed at all, 40 the thread's
 * kind, 50 commands that no model answers, 60 the turn in a room. Nothing reaches a model before.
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
      // If the text has changed since, the person is still writing.
      const send = () => activeThread() === thread && state.promptText.trim() === text && void sendMessage()
      return exigirEscolhaDeTipo(thread, isTyped ? send : undefined)
    }
    thread.kind = 'sync'
    return false
  },
})

/** What can handle a prompt once it is in its thread. The first entry that `takes` it gets it. */
export const promptRoutes = newTable<
  Row & {
    takes(prompt: Prompt): boolean
    /** Resolves when all is done. Failures are shown in the thread. */
    run(prompt: Prompt): Promise<Outcome>
  }
>()

promptRoutes.add({
  name: 'reply',
  order: 100,
  takes: () => true,
  run: prompt => requestAIResponse(prompt),
})

/** What features do after a prompt was sent, in the background. */
export const promptFollowers = newTable<Row & { follow(prompt: Prompt): unknown }>()

/** Adds a command that no model answers to its thread, and so to its room. */
export const sayCommand = ({ thread, text, message, isTyped }: Prompt) => {
  followEnd(thread)
  sayIn(thread, message)
  if (isTyped) clearPrompt(thread, text)
}

/** A prompt's first words, for the list of prompts. */
const inShort = (text: string) => {
  const words = text.split(' ')
  return words.length > 10 ? `${words.slice(0, 10).join(' ')}...` : text
}

/** Whether a prompt is passing the gates. No other one is accepted meanwhile. */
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

/** Sends a prompt, and resolves to its outcome. If the prompt isn't accepted, `refused` gets the reason. */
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
    // Another answer has begun while the gates waited for the room.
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
  // People want to see what they have sent, wherever they were reading.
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
 * Sends a prompt in any thread, and resolves to its outcome. `files` are the ids of the thread's files to send with it. The
 * prompt box stays as it is.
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

/** Sends a prompt by a certain route, whatever the thread's mode. Text that looks like a command isn't one. */
export const sendAlong = (route: string, thread: Thread, text: string): Promise<Outcome> =>
  submit({ ...promptFor(thread, text.trim()), isMade: true, route })

const tellRefusal = (reason: string) => (state.answering ? tellTaken() : coopToast(reason))

/** Sends a button's text as the person's prompt. `fields` are added to its message. */
export const sendWords = (thread: Thread, text: string, fields?: Partial<ChatMessage>) =>
  submit(promptFor(thread, text.trim(), fields), tellRefusal)

/** Sends the contents of the prompt box. They stay there if they are refused, or while the thread is being answered. */
export const sendMessage = async () => {
  const open = activeThread()
  if (asking || (open && state.answering === open) || !hasPrompt(open)) return
  if (state.answering) return tellTaken()
  const thread = open ?? beginOpenChat()
  await submit({ ...promptFor(thread, state.promptText.trim()), isTyped: true }, tellRefusal)
}
