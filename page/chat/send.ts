import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { needsKind } from '../threads/kind'
import { addLog } from '../threads/log'
import { type ChatMessage, newMessage } from '../threads/message'
import { beginOpenChat } from '../threads/open'
import { saveThread } from '../threads/store'
import { activeThread, dateText } from '../threads/thread'
import { exigirEscolhaDeTipo } from './kind-chooser'
import { followEnd } from './list-scroll'
import { clearPrompt, hasPrompt, type Prompt, promptParts } from './prompt'
import { requestAIResponse } from './reply'
import { abortAIStream, answersHere, tellTaken } from './turn'

/**
 * What a prompt has to pass, in order, before it stands in its thread: 10 to 30 whether there may be one at all, 40 that
 * the thread's kind is known, 50 commands that are no question to a model, 60 a room's turn. Nothing reaches a model before.
 * One that keeps the prompt for itself answers true: it has said why, or has cleared the box and does the rest.
 */
export const promptGates = newTable<Row & { keeps(prompt: Prompt): boolean | Promise<boolean> }>()

promptGates.add({
  name: 'kind',
  order: 40,
  keeps({ thread }) {
    if (needsKind(thread)) exigirEscolhaDeTipo()
    return needsKind(thread)
  },
})

/** The ways that a prompt can take, once it stands in its thread. The first one that takes it gets it. */
export const promptRoutes = newTable<
  Row & {
    takes(prompt: Prompt): boolean
    /** Runs to the end of what was asked for, and tells its failures in the thread. */
    run(prompt: Prompt): Promise<unknown>
  }
>()

promptRoutes.add({
  name: 'reply',
  order: 100,
  takes: () => true,
  run: prompt => requestAIResponse(prompt.thread, prompt),
})

/** Those that follow a prompt that was just sent. Nobody waits for them. */
export const promptFollowers = newTable<Row & { follow(prompt: Prompt): unknown }>()

/** Puts a command into its thread, where something else than a reply answers it. A room reads it too. */
export const sayCommand = ({ thread, text, message }: Prompt) => {
  services.coop?.coopSay(thread, message)
  thread.messages.push(message)
  followEnd(thread)
  void saveThread(thread)
  clearPrompt(thread, text)
}

/** What the list of prompts shows of one. */
const inShort = (text: string) => {
  const words = text.split(' ')
  return words.length > 10 ? `${words.slice(0, 10).join(' ')}...` : text
}

/** A prompt that is at the gates. No other one follows it there. */
let asking = false

const passes = async (prompt: Prompt) => {
  asking = true
  try {
    for (const gate of promptGates.rows) if (await gate.keeps(prompt)) return false
    return true
  } finally {
    asking = false
  }
}

/**
 * Sends what stands in the prompt box; while the thread is answered, stops that. What is refused stays in the box. Other words
 * than those, `given` by a button, leave the box as it is; `fields` are what their message has besides them.
 */
export const sendMessage = async (given?: string, fields?: Partial<ChatMessage>) => {
  if (answersHere()) return abortAIStream()
  const open = activeThread()
  if (asking || (open && state.answering === open) || !(given || hasPrompt(open))) return
  if (state.answering) return tellTaken()
  const thread = open ?? beginOpenChat()
  const text = (given ?? state.promptText).trim()
  const message = newMessage({ ...fields, role: 'user', content: text, ts: Date.now() })
  const prompt: Prompt = { thread, text, message, isMade: !!fields }
  if (!(await passes(prompt)) || !state.threads.includes(thread)) return
  if (state.answering) {
    // Another answer was begun while a room took its time.
    services.coop?.coopReleaseTurn()
    return tellTaken()
  }

  if (!given) for (const part of promptParts.rows) if (part.waits(thread)) part.join(prompt)
  const time = dateText()
  const summary = inShort(text || (message.attachedFiles ?? []).map(({ name }) => name).join(', '))
  thread.activities.push({ summary, timestamp: time, messageIndex: thread.messages.length })
  addLog(thread, 'prompt', 'Prompt enviado')
  thread.messages.push(message)
  // Whoever sends something wants to see it, wherever they were reading.
  followEnd(thread)
  thread.updatedAt = time
  void saveThread(thread)
  if (!given) clearPrompt(thread, text)
  for (const { follow } of promptFollowers.rows) void follow(prompt)
  await promptRoutes.rows.find(route => route.takes(prompt))!.run(prompt)
}
