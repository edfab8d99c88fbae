import { announce } from '../kernel/announce'
import { now } from '../kernel/clock'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { coopToast } from '../kernel/toast'
import { needsKind } from '../threads/kind'
import { type ChatMessage, newMessage } from '../threads/message'
import { beginOpenChat } from '../threads/open'
import { putMessage } from '../threads/put-message'
import { activeThread, addLog, dateText, type Thread } from '../threads/thread'
import { stoppedText } from './errors'
import { asksForKind, exigirEscolhaDeTipo } from './kind-chooser'
import { followEnd } from './message-lists'
import { clearPrompt, hasPrompt, isStillInPromptBox, type Prompt, promptParts } from './prompt'
import { requestAIResponse } from './reply'
import { type Outcome, tellBusy, waitForReplyText } from './turn'

/** Why a prompt isn't accepted, as people read it; or its outcome, if it is a command. */
type GateResult = string | { answer: Promise<Outcome> }

/**
 * The checks before a prompt is added to its thread, in this order: 10 to 30 whether prompts are allowed at all, 40 the thread's
 * kind, 45 whether the prompt is complete, and "/task", 50 other commands, 60 the turn in a room, 90 what has to load first. The
 * prompt only goes to a model after all of them. A command ends the checks, and may ask a model itself.
 */
export const promptGates = newTable<
  Row & { check(prompt: Prompt): GateResult | false | undefined | Promise<GateResult | false | undefined> }
>()

promptGates.add({
  name: 'kind',
  order: 40,
  check({ thread, text, isTyped }) {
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
export const promptFollowUps = newTable<Row & { follow(prompt: Prompt): unknown }>()

/** Adds a command, which gets no ordinary reply, to its thread, and so to its room. */
export const addCommand = ({ thread, text, message, isTyped }: Prompt) => {
  followEnd(thread)
  putMessage(thread, message)
  if (isTyped) clearPrompt(thread, text)
}

/** A prompt's first words, for the list of prompts. */
const inShort = (text: string) => {
  const words = text.split(' ')
  return words.length > 10 ? `${words.slice(0, 10).join(' ')}...` : text
}

/** Whether a prompt is passing the gates. No other one is accepted meanwhile. */
let isAtGates = false

const passGates = async (prompt: Prompt) => {
  isAtGates = true
  try {
    for (const gate of promptGates.rows) {
      const result = await gate.check(prompt)
      if (result) return result
    }
  } finally {
    isAtGates = false
  }
}

/** Sends a prompt, and resolves to its outcome. If the prompt isn't accepted, `onRefusal` gets the reason. */
const submit = async (prompt: Prompt, onRefusal?: (reason: string) => void): Promise<Outcome> => {
  const { thread, text, message, isTyped } = prompt
  const refuse = (reason: string) => {
    onRefusal?.(reason)
    return { reason }
  }
  if (isAtGates || state.answering) return refuse(waitForReplyText())
  const result = await passGates(prompt)
  if (typeof result === 'string') return refuse(result)
  if (result) return result.answer
  if (!state.threads.includes(thread)) return { reason: stoppedText() }
  if (state.answering) {
    // Another answer has begun while the gates waited for the room.
    services.coop?.coopReleaseTurn()
    return refuse(waitForReplyText())
  }

  if (isTyped && !isStillInPromptBox(thread, text)) {
    services.coop?.coopReleaseTurn()
    return { reason: stoppedText() }
  }

  if (isTyped) for (const part of promptParts.rows) if (part.waits(thread)) part.join(prompt)
  const time = dateText()
  const summary = inShort(text || (message.attachedFiles ?? []).map(({ name }) => name).join(', '))
  thread.activities.push({ summary, timestamp: time, messageIndex: thread.messages.length })
  addLog(thread, 'prompt', 'Prompt enviado')
  // People want to see what they have sent, wherever they were reading.
  followEnd(thread)
  thread.updatedAt = time
  putMessage(thread, message)
  if (isTyped) clearPrompt(thread, text)
  for (const { follow } of promptFollowUps.rows) void follow(prompt)
  const route = prompt.route ? promptRoutes.get(prompt.route) : promptRoutes.rows.find(route => route.takes(prompt))
  return route!.run(prompt)
}

const promptFor = (thread: Thread, text: string, fields?: Partial<ChatMessage>): Prompt => ({
  thread,
  text,
  message: newMessage({ ...fields, role: 'user', content: text, ts: now() }),
  isByProgram: !!fields,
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
  const prompt: Prompt = { ...promptFor(thread, text.trim()), isWithoutPlan: true }
  if (isUnsearched) prompt.message.isUnsearched = true
  if (files.length) await services.documents?.attach(prompt, files)
  return submit(prompt)
}

/** Sends a prompt by a certain route, whatever the thread's mode. Only "/task" still counts as a command in it. */
export const sendByRoute = (route: string, thread: Thread, text: string): Promise<Outcome> =>
  submit({ ...promptFor(thread, text.trim()), isByProgram: true, route })

const tellRefusal = (reason: string) => (state.answering ? tellBusy() : coopToast(reason))

/**
 * Sends a button's text as the person's prompt. With `fields`, which are added to its message, only "/task" counts as a command
 * in it.
 */
export const sendButtonText = (thread: Thread, text: string, fields?: Partial<ChatMessage>) =>
  submit(promptFor(thread, text.trim(), fields), tellRefusal)

/** Sends the contents of the prompt box. They stay there if they are refused, or while the thread is being answered. */
export const sendMessage = async () => {
  const open = activeThread()
  if (isAtGates || !hasPrompt(open)) return
  // On the screen, the Stop button shows it.
  if (open && state.answering === open) return announce(waitForReplyText())
  if (state.answering) return tellBusy()
  const thread = open ?? beginOpenChat()
  await submit({ ...promptFor(thread, state.promptText.trim()), isTyped: true }, tellRefusal)
}
