import './dialog.css'
import { saidIn } from '../../chat/transcript'
import { openQuestion } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { asKnown, askIn, coopTagOutgoing, isKnown, isPrivate } from './marks'
import { isShared, readable } from './record'

const shortened = (text: string) => (text.length > 160 ? `${text.slice(0, 160).trimEnd()}…` : text)

/** Asks whether a reopened room also gets what was said outside of it. Null if the person cancels. */
const asksToShow = (said: ChatMessage[]) =>
  openQuestion<boolean>(answer => {
    const first = said.find(({ role }) => role === 'user') ?? said[0]
    return {
      title: t('Mostrar também o que foi dito fora da sala?'),
      body: () => html`
        <p>${t('Mensagens de fora da sala nesta thread: {n}. Começam assim:', { n: said.length })}</p>
        <blockquote class="coop-alone" dir="auto">${shortened(readable(first))}</blockquote>`,
      footer: () => html`
        <button class="btn" @click=${() => answer(true)}>Mostrar à sala</button>
        <button class="btn go" autofocus @click=${() => answer(false)}>Manter só comigo</button>`,
    }
  })

/** The messages that the thread's earlier room doesn't have, but could. */
const aside = ({ coopRoom, messages }: Thread) =>
  coopRoom ? messages.filter(message => !message.inactive && isShared(message) && !isKnown(coopRoom, message)) : []

/**
 * Whether a room that opens on a thread gets all of its messages. The first room does, as the dialog says. A later one gets those
 * of the earlier room, and the person is asked about the rest. Null if they cancel.
 */
export const bringsAll = async (thread: Thread) => {
  const said = aside(thread)
  return !said.length || asksToShow(said)
}

/**
 * Whether a message is never for others: a file that a model read in a linked folder, or the greeting of the first thread, which
 * repeats what the person told about themselves.
 */
const isForOne = ({ onbSeed }: Thread, { isWorkspaceContext, greeting }: ChatMessage) =>
  isWorkspaceContext || (onbSeed && greeting)

/** Marks the messages that a newly opened room gets, and returns those that the earlier room didn't have. */
export const bringIn = (thread: Thread, room: string, all: boolean) => {
  const shown = all ? aside(thread) : []
  for (const message of thread.messages) {
    const shared = thread.coopRoom ? asKnown(thread.coopRoom, message) : !isForOne(thread, message) && message
    if (shared && !isPrivate(shared)) shared.coopRoom = room
  }
  for (const message of shown) coopTagOutgoing(thread, message, room)
  const { autoResumo: summary } = thread
  const summed = saidIn(thread).slice(0, summary?.ate)
  // The room can use the thread's summary if that only covers messages that the room has.
  if (summary?.ate && !summary.manual && !summary.written && summed.every(message => isKnown(room, message))) {
    thread.coopResumo ??= { ...summary }
  }
  // If the last prompt is in the room, an answer that is being written goes there too.
  const prompt = thread.messages.findLast(({ role }) => role === 'user')
  if (prompt && isKnown(room, prompt)) askIn(thread, room)
  return shown
}
