import { wordsOf } from '../../chat/transcript'
import { openDialog } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { isKnown } from './marks'
import { isShared } from './record'

/** Whether a room that opens again gets what its person has said alone since; null where they open none after all. */
const asksToShow = (said: ChatMessage[]) =>
  new Promise<boolean | null>(done => {
    let answer: boolean | null = null
    const choose = (shows: boolean) => () => {
      answer = shows
      close()
    }
    const first = wordsOf(said[0]).replace(/\s+/g, ' ').trim()
    const close = openDialog({
      title: t('Mostrar também o que você escreveu sozinho?'),
      body: () => html`
        <p>Desde a última sessão, esta thread tem mensagens que só você leu:</p>
        <blockquote class="coop-alone" dir="auto">${first.slice(0, 160)}${first.length > 160 ? '…' : ''}</blockquote>
        ${said.length > 1 ? html`<p class="faint">${t('mais {n}', { n: said.length - 1 })}</p>` : nothing}`,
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
