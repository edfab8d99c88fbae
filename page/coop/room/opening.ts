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

/** Whether a room that opens again gets what its person has said alone since; null where they open none after all. */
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

/** What was said in a thread beside the room that it had, as far as others could read it. */
const aside = ({ coopRoom, messages }: Thread) =>
  coopRoom ? messages.filter(message => !message.inactive && isShared(message) && !isKnown(coopRoom, message)) : []

/**
 * Whether all that was said in a thread goes into a room that opens on it: so it is for its first one, as the dialog says. Later,
 * what was said in a room goes by itself, and of the rest its person is asked. Null: they open none after all.
 */
export const bringsAll = async (thread: Thread) => {
  const said = aside(thread)
  return !said.length || asksToShow(said)
}

/**
 * What a model has read of a linked folder stays with whoever linked it. The first thread's greeting repeats what the person
 * told about themselves.
 */
const isForOne = ({ onbSeed }: Thread, { isWorkspaceContext, greeting }: ChatMessage) =>
  isWorkspaceContext || (onbSeed && greeting)

/** Marks what a room that opens on a thread knows of it, and answers what no room knew before. */
export const bringIn = (thread: Thread, room: string, all: boolean) => {
  const shown = all ? aside(thread) : []
  for (const message of thread.messages) {
    const heard = thread.coopRoom ? asKnown(thread.coopRoom, message) : !isForOne(thread, message) && message
    if (heard && !isPrivate(heard)) heard.coopRoom = room
  }
  for (const message of shown) coopTagOutgoing(thread, message, room)
  const { autoResumo: summary } = thread
  const summed = saidIn(thread).slice(0, summary?.ate)
  // A summary of nothing but messages that the room has is the room's, too.
  if (summary?.ate && !summary.manual && !summary.written && summed.every(message => isKnown(room, message))) {
    thread.coopResumo ??= { ...summary }
  }
  // What is being answered was asked for all of them then.
  const prompt = thread.messages.findLast(({ role }) => role === 'user')
  if (prompt && isKnown(room, prompt)) askIn(thread, room)
  return shown
}
