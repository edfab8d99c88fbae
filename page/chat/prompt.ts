import { focusUnlessTyping } from '../kernel/focus'
import { redraw, redrawNow } from '../kernel/markup'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { changeDraft, draftOf, saveTypedText } from '../threads/drafts'
import type { ChatMessage } from '../threads/message'
import { saveDraftSoon } from '../threads/open'
import { activeThread, type Thread } from '../threads/thread'

/** A prompt that is being sent. */
export interface Prompt {
  thread: Thread
  text: string
  /** The message that the prompt becomes in the thread. */
  message: ChatMessage
  /** Composed by the program: a text that sounds like a request to rename the thread isn't one. */
  isByProgram?: boolean
  /** Sent from the prompt box, with the files and other parts that are waiting there. */
  isTyped?: boolean
  /** The caller wants an answer in words, so no plan is begun. */
  isWithoutPlan?: boolean
  /** The name of the entry of `promptRoutes` that has to handle the prompt, if the caller wants a certain one. */
  route?: string
}

/** What features add to a prompt: files, pictures, a tool's result. Most of them can be sent without a text. */
export const promptParts = newTable<
  Row & {
    /** This part can't be sent alone, only with a text or another part. */
    isExtra?: boolean
    /** Whether something waits to go with the thread's next prompt. */
    waits(thread: Thread): boolean
    /** Moves the part into the message, once the prompt has passed all gates. */
    join(prompt: Prompt): void
    /** Shows the part in the prompt box, above the text. */
    view?(thread: Thread): unknown
  }
>()

/** Whether there is anything to send, in this thread or, without one, on the start screen. */
export const hasPrompt = (thread?: Thread) =>
  !!state.promptText.trim() || (!!thread && promptParts.rows.some(part => !part.isExtra && part.waits(thread)))

export const promptField = () => document.getElementById('promptInput') as HTMLTextAreaElement | null

/** Adds a text below what is written already, but only once, in case of a double click. */
export const appendOnce = (written: string, text: string) => {
  const before = written.trimEnd()
  return `\n\n${before}`.endsWith(`\n\n${text}`) ? before : [before, text].filter(Boolean).join('\n\n')
}

/** Adds a text to the prompt box. */
export type FillPrompt = (text: string) => void

/** Adds a text to a thread's next prompt, for the person to go on with. */
export const fillPrompt = (text: string, thread = activeThread()) => {
  const newText = appendOnce(thread ? promptTextOf(thread) : state.promptText, text)
  if (thread !== activeThread()) return changeDraft(thread!.id, { text: newText })
  state.promptText = newText
  saveDraftSoon()
  redrawNow()
  const field = promptField()
  if (focusUnlessTyping(field)) field!.setSelectionRange(state.promptText.length, state.promptText.length)
}

/** The text in a thread's prompt box, or its draft if another thread is open. */
export const promptTextOf = (thread: Thread) => (thread === activeThread() ? state.promptText : draftOf(thread.id).text)

/** Whether a prompt that had to wait is still in the prompt box. If the person has removed it meanwhile, it isn't sent. */
export const isStillInPromptBox = (thread: Thread, text: string) =>
  text ? promptTextOf(thread).includes(text) : promptParts.rows.some(part => !part.isExtra && part.waits(thread))

/** Removes a sent prompt from the prompt box. Text that was typed since then stays. */
export const clearPrompt = (thread: Thread, sent = state.promptText) => {
  const remaining = promptTextOf(thread).replace(sent, '').trimStart()
  if (thread === activeThread()) {
    state.promptText = remaining
    saveTypedText(thread.id, remaining)
  } else changeDraft(thread.id, { text: remaining })
  redraw()
}
