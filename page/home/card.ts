import './card.css'
import { confirmArchiveThread, downloadThreadHtml } from '../chat/archive'
import { icon } from '../kernel/icon'
import { fmtDateTime, t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { abrirVinculo, acharThreadPorCodigo, corDoPar } from '../threads/branch'
import { threadCode } from '../threads/code'
import { folderDisplayName } from '../threads/folder'
import { continueThread } from '../threads/open'
import { type Thread, threadDateMs } from '../threads/thread'
import { assignThreadToFolder, deleteThread, restoreThread, toggleFav, togglePin, updateThread } from './card-actions'
import { typed } from './card-field'
import { coopMembers } from './card-members'
import { hasActions, hasTrigger, toggleArchiveReveal } from './card-reveal'
import { cardTags } from './card-tags'

const TITLE_WORDS = 10

/** Cuts a title that is being typed after its tenth word. */
const limitWords = (event: Event) => {
  const field = event.target as HTMLTextAreaElement
  const words = field.value.trim().split(/\s+/)
  if (words.length > TITLE_WORDS) field.value = words.slice(0, TITLE_WORDS).join(' ')
}

/** An empty title is no name, so the last one stays. */
const storeTitle = (thread: Thread, event: Event) => {
  const field = event.target as HTMLTextAreaElement
  const text = field.value.trim()
  if (text) updateThread(thread.id, 'title', text)
  else field.value = thread.title
}

const leaveOnEnter = (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.isComposing) return
  event.preventDefault()
  ;(event.target as HTMLElement).blur()
}

/** A text that is longer than its field was scrolled while somebody wrote in it. */
const showBeginning = (event: Event) => (event.target as Element).scrollTo(0, 0)

/** The card moves, and the focus with it; the page only follows somebody who uses the keyboard. */
const pin = (id: number, event: MouseEvent) => {
  togglePin(id)
  const moved = () => document.querySelector<HTMLElement>(`.card[data-id="${id}"] .pin`)
  redraw(() => moved()?.focus({ preventScroll: event.detail > 0 }))
}

const kindBadge = ({ kind }: Thread) => {
  if (!kind) return ''
  return kind === 'cofre'
    ? html`<span class="kind" title="Modo Cofre: IA local, fica só neste aparelho">${icon('lock')}<span>Cofre</span></span>`
    : html`<span class="kind" title="Sincronizada: IA na nuvem">${icon('cloud')}<span>Sincronizada</span></span>`
}

const linkBadge = ({ branchOf, privateBranch }: Thread) => {
  if (branchOf) {
    return html`<button
      class="chip link"
      title="Abrir a thread de origem"
      @click=${() => abrirVinculo(branchOf.code, 'origem')}
    >${icon('git-branch')}${t('Ramo de: {titulo}', { titulo: branchOf.title?.slice(0, 22) || t('origem') })}</button>`
  }
  if (!privateBranch) return ''
  const here = acharThreadPorCodigo(privateBranch.code)
  return html`<button
    class="chip link ${here ? '' : 'elsewhere'}"
    title=${here ? t('Abrir o ramo privado') : t('O ramo privado está em outro aparelho')}
    @click=${() => abrirVinculo(privateBranch.code, 'ramo')}
  >${icon('lock')}<span>Ramo privado</span></button>`
}

const downloadButton = ({ id, lastDownloaded }: Thread) => {
  const title = lastDownloaded ? t('Último: {data}', { data: lastDownloaded }) : t('Nunca baixado')
  return html`<button class="icon ${lastDownloaded ? 'on' : ''}" title=${title} aria-label=${title} @click=${() => downloadThreadHtml(id)}>
    ${icon('download')}
  </button>`
}

const folderPicker = ({ id, folder }: Thread) => html`<label class="folder-pick">
  ${icon('folder')}
  <select
    aria-label="Pasta"
    @change=${(event: Event) => assignThreadToFolder(id, (event.target as HTMLSelectElement).value)}
  >
    <option value="" .selected=${!state.folders.some(one => one.id === folder)}>Sem pasta</option>
    ${state.folders.map(
      one => html`<option value=${one.id} .selected=${one.id === folder}>${folderDisplayName(one)}</option>`,
    )}
  </select>
</label>`

const deleteButton = ({ id }: Thread) => html`<button
  class="icon delete-button-tile"
  title="Excluir permanentemente"
  aria-label="Excluir permanentemente"
  @click=${() => deleteThread(id)}
>${icon('trash-2')}</button>`

const archivedFooter = (thread: Thread) => html`
  <button class="btn small" @click=${() => restoreThread(thread.id)}>${icon('undo')}<span>Restaurar</span></button>
  <span class="grow"></span>
  ${deleteButton(thread)}`

const footer = (thread: Thread) => html`
  ${folderPicker(thread)} ${coopMembers(thread)}
  ${
    hasActions(thread.id)
      ? html`<button class="btn small archive-button" @click=${() => confirmArchiveThread(thread.id)}>Arquivar</button>
          ${deleteButton(thread)}`
      : html`<button
          class="icon archive-trigger"
          title="Arquivar ou excluir"
          aria-label="Arquivar ou excluir"
          @click=${() => toggleArchiveReveal(thread.id)}
        >${icon('archive')}</button>`
  }
  <button class="btn small continue-btn" @click=${() => continueThread(thread.id)}>Abrir</button>`

/** A thread of the grid. Its texts are edited where they stand, and "Abrir" opens it. */
export const renderThreadCard = (thread: Thread) => {
  const { id } = thread
  const pair = corDoPar(thread)
  const classes = [
    thread.pinned && 'pinned-card',
    pair && 'tem-par',
    thread.branchOf && 'ramo-privado',
    hasTrigger(id) && 'archive-peek',
    hasActions(id) && 'archive-active',
  ]
  return html`<article
    class="card ${classes.filter(Boolean).join(' ')}"
    data-id=${id}
    aria-label=${thread.title}
    style=${pair ? `--pair: ${pair}` : ''}
    @focusout=${showBeginning}
  >
    <header>
      <textarea
        class="title"
        rows="1"
        maxlength="120"
        spellcheck="false"
        aria-label="Título"
        title=${thread.title}
        .value=${typed(thread.title)}
        @input=${limitWords}
        @keydown=${leaveOnEnter}
        @change=${(event: Event) => storeTitle(thread, event)}
      ></textarea>
      ${services.exporting ? downloadButton(thread) : ''}
      <button
        class="icon ${thread.fav ? 'love' : ''}"
        title="Favorito"
        aria-label="Favorito"
        aria-pressed=${!!thread.fav}
        @click=${() => toggleFav(id)}
      >${icon('heart')}</button>
      <button
        class="icon pin ${thread.pinned ? 'on' : ''}"
        title="Fixar"
        aria-label="Fixar"
        aria-pressed=${!!thread.pinned}
        @click=${(event: MouseEvent) => pin(id, event)}
      >${icon('pin')}</button>
    </header>
    <div class="meta">
      <span title="Identificador desta thread">#${threadCode(thread)}</span>
      ${kindBadge(thread)}
      <span>${t('{n} mensagens', { n: thread.messages.length })}</span>
    </div>
    <div class="meta">${t('Atualizado:')} ${fmtDateTime(threadDateMs(thread))}</div>
    <textarea
      class="about"
      rows="2"
      maxlength="140"
      placeholder="Descrição"
      aria-label="Descrição"
      .value=${typed(thread.desc)}
      @change=${(event: Event) => updateThread(id, 'desc', (event.target as HTMLTextAreaElement).value)}
    ></textarea>
    ${linkBadge(thread)}
    ${
      thread.branchOf
        ? html`<div class="meta seal">${icon('shield-half')}<span>Só neste aparelho · sem cópia na nuvem</span></div>`
        : ''
    }
    ${cardTags(thread)}
    <footer>${thread.archived ? archivedFooter(thread) : footer(thread)}</footer>
  </article>`
}
