import { leadFocus } from '../kernel/focus'
import { redraw, redrawNow } from '../kernel/markup'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { changeDraft, draftOf, keepTyped } from '../threads/drafts'
import type { ChatMessage } from '../threads/message'
import { keepPromptSoon } from '../threads/open'
import { activeThread, type Thread } from '../threads/thread'

/** A prompt on its way into its thread. */
export interface Prompt {
  thread: Thread
  text: string
  /** What it becomes in the conversation. */
  message: ChatMessage
  /** A button put it together: what sounds like a command in it is none. */
  isMade?: boolean
  /** It stands in the prompt box, and takes along what waits there. */
  isTyped?: boolean
  /** Whoever sent it waits for an answer in words: it begins no plan. */
  isDirect?: boolean
  /** Nothing of it gets farther than to the model that answers: nobody searches the web for it. */
  isUnsearched?: boolean
  /** The name of the way that it takes, where whoever sent it wants a certain one. */
  route?: string
}

/** What features add to a prompt: files, pictures, a tool's result. A prompt may consist of most of them alone. */
export const promptParts = newTable<
  Row & {
    /** It says nothing by itself: a text or another part has to come with it. */
    isExtra?: boolean
    /** Whether something waits to go with the thread's next prompt. */
    waits(thread: Thread): boolean
    /** Puts it into the message, once nothing refuses the prompt any more. Then nothing waits. */
    join(prompt: Prompt): void
    /** Shows it in the box, above the text. */
    view?(thread: Thread): unknown
  }
>()

/** Whether the thread's next prompt would say anything. Without a thread, it begins one. */
export const hasPrompt = (thread?: Thread) =>
  !!state.promptText.trim() || (!!thread && promptParts.rows.some(part => !part.isExtra && part.waits(thread)))

export const promptField = () => document.getElementById('promptInput') as HTMLTextAreaElement | null

/** A text after what somebody has written, of which nothing goes. Who clicks twice for it means it once. */
export const below = (written: string, text: string) => {
  const before = written.trimEnd()
  return `\n\n${before}`.endsWith(`\n\n${text}`) ? before : [before, text].filter(Boolean).join('\n\n')
}

/** Brings a text to where the person writes. */
export type FillPrompt = (text: string) => void

/** Adds a text to a thread's next prompt, for the person to go on with. */
export const fillPrompt = (text: string, thread = activeThread()) => {
  const now = below(thread ? writtenIn(thread) : state.promptText, text)
  if (thread !== activeThread()) return changeDraft(thread!.id, { text: now })
  state.promptText = now
  keepPromptSoon()
  redrawNow()
  const field = promptField()
  if (leadFocus(field)) field!.setSelectionRange(state.promptText.length, state.promptText.length)
}

/** What stands in a thread's prompt box, or would if it was open. */
export const writtenIn = (thread: Thread) => (thread === activeThread() ? state.promptText : draftOf(thread.id).text)

/** Whether a prompt that was sent, and had to wait, is still there as it was: whoever took it away meanwhile wants no answer. */
export const stillStands = (thread: Thread, text: string) =>
  text ? writtenIn(thread).includes(text) : promptParts.rows.some(part => !part.isExtra && part.waits(thread))

/** The thread's prompt was taken: nothing of it stays in the box, only what was typed since it was sent. */
export const clearPrompt = (thread: Thread, taken = state.promptText) => {
  const left = writtenIn(thread).replace(taken, '').trimStart()
  if (thread === activeThread()) {
    state.promptText = left
    keepTyped(thread.id, left)
  } else changeDraft(thread.id, { text: left })
  redraw()
}
