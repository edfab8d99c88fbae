import './dialog.css'
import { conversationOf } from '../../chat/transcript'
import { openQuestion } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { type ChatMessage, isPrompt } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { coopTagOutgoing, isMessageInRoom, isPrivate, setPromptRoom, versionInRoom } from './message-rooms'
import { canBeShared, readableText } from './room-message'

const shortened = (text: string) => (text.length > 160 ? `${text.slice(0, 160).trimEnd()}…` : text)

/** Asks whether a reopened room also gets what was said outside of it. Null if the person cancels. */
const askToShare = (unshared: ChatMessage[]) =>
  openQuestion<boolean>(answer => {
    const first = unshared.find(({ role }) => role === 'user') ?? unshared[0]
    return {
      title: t('Mostrar também o que foi dito fora da sala?'),
      isReadOut: true,
      body: () => html`
        <p>${t('Mensagens de fora da sala nesta thread: {n}. Começam assim:', { n: unshared.length })}</p>
        <blockquote class="coop-alone" dir="auto">${shortened(readableText(first))}</blockquote>`,
      footer: () => html`
        <button class="btn" @click=${() => answer(true)}>Mostrar à sala</button>
        <button class="btn go" autofocus @click=${() => answer(false)}>Manter só comigo</button>`,
    }
  })

/** The messages that the thread's earlier room doesn't have, but could. */
const unsharedMessages = ({ coopRoom, messages }: Thread) =>
  coopRoom
    ? messages.filter(message => !message.inactive && canBeShared(message) && !isMessageInRoom(coopRoom, message))
    : []

/**
 * The messages that a room which opens on a thread may get beside those of the thread's earlier room: all that were there when
 * the person was asked, or none if they keep them. More may follow from another window before they answer. Null if they cancel.
 */
export const askWhatToShare = async (thread: Thread): Promise<ChatMessage[] | null> => {
  const present = [...thread.messages]
  const unshared = unsharedMessages(thread)
  const isAllowed = !unshared.length || (await askToShare(unshared))
  return isAllowed ? present : isAllowed === false ? [] : null
}

/** Whether a room gets all of a thread's messages, and not only the `allowed` ones. */
export const isAllShared = (thread: Thread, allowed: ChatMessage[]) =>
  unsharedMessages(thread).every(message => allowed.includes(message))

/**
 * Whether a message is never for others: a file that a model read in a linked folder, or the greeting of the first thread, which
 * repeats what the person told about themselves.
 */
const isNeverShared = ({ onbSeed }: Thread, { isWorkspaceContext, greeting }: ChatMessage) =>
  isWorkspaceContext || (onbSeed && greeting)

/** Marks the messages that a room gets of a thread, and returns those that the thread's earlier room didn't have. */
export const shareWithRoom = (thread: Thread, room: string, allowed: ChatMessage[]) => {
  const newlyShared = unsharedMessages(thread).filter(message => allowed.includes(message))
  for (const message of thread.messages) {
    const version = thread.coopRoom
      ? versionInRoom(thread.coopRoom, message)
      : !isNeverShared(thread, message) && message
    if (version && !isPrivate(version)) version.coopRoom = room
  }
  for (const message of newlyShared) coopTagOutgoing(thread, message, room)
  const { autoResumo: summary } = thread
  const summarised = conversationOf(thread).slice(0, summary?.ate)
  // The room can use the thread's summary if that only covers messages that the room has.
  if (
    summary?.ate &&
    !summary.manual &&
    !summary.written &&
    summarised.every(message => isMessageInRoom(room, message))
  ) {
    thread.coopResumo ??= { ...summary }
  }
  // If the last prompt is in the room, an answer that is being written goes there too.
  const prompt = thread.messages.findLast(isPrompt)
  if (prompt && isMessageInRoom(room, prompt)) setPromptRoom(thread, room)
  return newlyShared
}
