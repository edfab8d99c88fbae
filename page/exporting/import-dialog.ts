import './import-dialog.css'
import { conversationOf, messageText } from '../chat/transcript'
import { openDialog } from '../kernel/dialog'
import { icon, spinner, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { longList } from '../kernel/long-lists'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { messageCountText } from '../threads/cards'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { importMemoryFromFile, importThreadKnowledge } from './importing'

/** The text of the last prompt, or of the last message if there is none. */
const lastPromptText = (messages: ChatMessage[]) => {
  const last = messages.findLast(({ role }) => role === 'user') ?? messages.at(-1)
  const text = last ? messageText(last) : t('Sem mensagens')
  return text.length > 80 ? `${text.slice(0, 80)}…` : text
}

/** Lets the person choose what to import into a thread: another thread, or a file that was saved from one. */
export const openImportModal = (target: Thread) => {
  const list = () => {
    // The threads are still being loaded.
    if (state.cards.length) {
      return html`<p class="row muted" role="status">${spinner()}Lendo suas conversas…</p>`
    }
    const others = state.threads.filter(thread => thread !== target && !thread.archived).reverse()
    return others.length ? longList(others, 80, row) : html`<p class="muted">Nenhuma outra thread disponível.</p>`
  }
  const row = (source: Thread) => {
    const messages = conversationOf(source).filter(({ greeting }) => !greeting)
    const notes = [
      messages.length && messageCountText(messages.length),
      source.tags.length && `${t('Tags:')} ${source.tags.join(', ')}`,
    ]
    return html`<li class="row">
    <div class="grow">
      <strong class="cut">${source.title}</strong>
      <span class="cut muted">${lastPromptText(messages)}</span>
      <small class="cut faint">${notes.filter(Boolean).join(' · ')}</small>
    </div>
    ${wordButton(
      t('Importar'),
      () => {
        close()
        void importThreadKnowledge(source, target)
      },
      'small',
    )}
  </li>`
  }
  const handleFile = (event: Event) => {
    const file = (event.currentTarget as HTMLInputElement).files?.[0]
    if (!file) return
    close()
    void importMemoryFromFile(file, target)
  }
  const close = openDialog({
    title: t('Importar conhecimento'),
    look: 'importing',
    body: () => html`<p class="muted">Selecione uma thread para adicionar tags e resumo ao chat atual.</p>
      <label class="btn">${icon('file-up')}Importar memória de arquivo HTML salvo
        <input type="file" accept=".html,.htm,.txt,.md" @change=${handleFile} />
      </label>
      <p class="faint">Recupera uma thread exportada anteriormente como HTML</p>
      <h3>Ou importe de outra thread:</h3>
      ${list()}`,
    footer: () => wordButton(t('Cancelar'), () => close()),
  })
}
