import './dialog.css'
import { openDialog } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { isKnown } from './marks'
import { isShared, readable } from './record'

const shortened = (text: string) => (text.length > 160 ? `${text.slice(0, 160).trimEnd()}…` : text)

/** Whether a room that opens again gets what its person has said alone since; null where they open none after all. */
const asksToShow = (said: ChatMessage[]) =>
  new Promise<boolean | null>(done => {
    let answer: boolean | null = null
    const choose = (shows: boolean) => () => {
      answer = shows
      close()
    }
    const first = said.find(({ role }) => role === 'user') ?? said[0]
    const close = openDialog({
      title: t('Mostrar também o que foi dito fora da sala?'),
      body: () => html`
        <p>${t('Mensagens de fora da sala nesta thread: {n}. Começam assim:', { n: said.length })}</p>
        <blockquote class="coop-alone" dir="auto">${shortened(readable(first))}</blockquote>`,
      footer: () => html`
        <button class="btn" @click=${choose(true)}>Mostrar à sala</button>
        <button class="btn go" autofocus @click=${choose(false)}>Manter só comigo</button>`,
      onClose: () => done(answer),
    })
  })

/**
 * Whether all of a thread goes into a room that opens on it: so it is for its first one, as the dialog says. Later, what was said
 * in a room goes by itself, and of the rest its person is asked.
 */
export const bringsAll = async ({ coopRoom, messages }: Thread) => {
  const alone = coopRoom ? messages.filter(message => isShared(message) && !isKnown(coopRoom, message)) : []
  return !alone.length || asksToShow(alone)
}
