import './card.css'
import { confirmArchiveThread, downloadThreadHtml } from '../chat/archive'
import { askConfirmation } from '../kernel/dialog'
import { type IconName, icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { archiveThread, favouriteThread, pinThread, removeThread } from '../threads/actions'
import { abrirVinculo, corDoPar } from '../threads/branch'
import {
  dateOf,
  isLoaded,
  type ListedThread,
  listedThreads,
  messageCountOf,
  messageCountText,
  shownCode,
} from '../threads/cards'
import { syncBadge } from '../threads/kind'
import { loadThread } from '../threads/load'
import { continueThread } from '../threads/open'
import { formatDate } from '../threads/thread'
import { aboutField, folderField, titleField } from './card-fields'
import { focusAlongRow, focusNextCard } from './card-keys'
import { linesOf } from './card-lines'
import { coopMembers } from './card-members'
import { hasActions, hasFields, hasTrigger, toggleArchiveReveal } from './card-reveal'
import { cardTags } from './card-tags'
import { shortTime, wholeTime } from './card-time'

/**
 * An icon button whose name tells screen readers which thread it is for. With `isSet` it is a toggle, a heart or a pin: the Tab
 * key stops only at the one that is on the card's edge.
 */
const button = (
  thread: ListedThread,
  look: string,
  picture: IconName,
  name: string,
  act: (event: MouseEvent) => void,
  isSet?: boolean,
) => html`<button
    class="icon ${look} ${isSet ? 'set' : ''}"
    tabindex=${isSet !== undefined && (look === 'pin') === !!thread.pinned ? 0 : -1}
    title=${name}
    aria-label="${name}: ${thread.title}"
    aria-pressed=${isSet ?? nothing}
    @click=${act}
  >${icon(picture)}</button>`

/** Pinning moves the card, and the focus goes along. The page only scrolls there for people who use the keyboard. */
const pin = ({ id, pinned }: ListedThread, event: MouseEvent) => {
  void pinThread(id, !pinned)
  const movedPin = () => document.querySelector<HTMLElement>(`.card[data-id="${id}"] .pin`)
  redraw(() => movedPin()?.focus({ preventScroll: event.detail > 0 }))
}

const kindBadge = (thread: ListedThread) => {
  const { kind } = thread
  if (!kind) return ''
  if (isLoaded(thread) && services.coop?.isInRoom(thread)) {
    return html`<span class="kind" role="img" title="Compartilhada numa sala" aria-label="Compartilhada numa sala">${icon('users')}</span>`
  }
  const { iconName, words, about } = syncBadge(thread)
  return kind === 'cofre'
    ? html`<span class="kind" title="Modo Cofre: IA local, fica só neste aparelho">${icon('lock')}<span>Cofre</span></span>`
    : html`<span class="kind" role="img" title=${t('{estado}: {sobre}', { estado: words, sobre: about })} aria-label=${words}>${icon(iconName)}</span>`
}

const linkBadge = ({ branchOf, privateBranch }: ListedThread) => {
  if (branchOf) {
    return html`<button
      class="chip link"
      title="Abrir a thread de origem"
      @click=${() => abrirVinculo(branchOf.code, 'origem')}
    >${icon('git-branch')}<span class="cut">${t('Ramo de: {titulo}', { titulo: branchOf.title?.slice(0, 22) || t('origem') })}</span></button>`
  }
  if (!privateBranch) return ''
  const isHere = listedThreads().some(({ code }) => code === privateBranch.code)
  return html`<button
    class="chip link ${isHere ? '' : 'elsewhere'}"
    title=${isHere ? t('Abrir o ramo privado') : t('O ramo privado está em outro aparelho')}
    @click=${() => abrirVinculo(privateBranch.code, 'ramo')}
  >${icon('lock')}Ramo privado</button>`
}

const downloadButton = (thread: ListedThread) => {
  const { id, lastDownloaded } = thread
  const name = lastDownloaded ? t('Último: {data}', { data: formatDate(lastDownloaded) }) : t('Nunca baixado')
  return button(thread, lastDownloaded ? 'downloaded' : '', 'download', name, () => downloadThreadHtml(id))
}

/** Deletes a thread, after a confirmation. */
const deleteThread = async ({ id, title, archived }: ListedThread) => {
  const text = archived
    ? 'Excluir permanentemente a thread "{titulo}"?\n\nEsta ação não pode ser desfeita. As mensagens e o histórico serão perdidos.'
    : 'Excluir permanentemente a thread "{titulo}"?\n\nEla NÃO está arquivada — você está pulando o arquivo. Esta ação não pode ser desfeita: mensagens, anexos e histórico serão perdidos.'
  const thread = await loadThread(id)
  const knowledgeNote =
    thread &&
    services.knowledge?.isKeptAfterDeletion(thread) &&
    t(
      'O que ela aprendeu com documentos só sai da nuvem quando todos os seus aparelhos se conectarem, ou após 30 dias.',
    )
  const question = [t(text, { titulo: title }), knowledgeNote].filter(Boolean).join('\n\n')
  if (await askConfirmation(question, t('Excluir'), true)) await removeThread(id)
}

const deleteButton = (thread: ListedThread) =>
  button(thread, 'delete-button-tile', 'trash-2', t('Excluir permanentemente'), () => deleteThread(thread))

/** The buttons of a card, from right to left. */
const actionButtons = (thread: ListedThread) => {
  const { id, fav, pinned, archived } = thread
  if (hasActions(id) && !archived) {
    return html`${deleteButton(thread)}
      ${wordButton(t('Arquivar'), () => confirmArchiveThread(id), 'small quiet archive-button')}`
  }
  const heartButton = button(thread, 'heart', 'heart', t('Favorito'), () => favouriteThread(id, !fav), !!fav)
  const pinButton = button(thread, 'pin', 'pin', t('Fixar'), event => pin(thread, event), !!pinned)
  // A button that is set always shows, so it comes first, at the card's edge: hidden ones would leave a gap there.
  return html`
    ${pinned ? [pinButton, heartButton] : [heartButton, pinButton]}
    ${services.exporting ? downloadButton(thread) : ''}
    ${
      archived
        ? deleteButton(thread)
        : button(thread, 'archive-trigger', 'archive', t('Arquivar ou excluir'), () => toggleArchiveReveal(id))
    }`
}

const facts = (thread: ListedThread) => {
  const date = dateOf(thread)
  return html`<div class="meta">
    <time title=${wholeTime(date)}>${shortTime(date)}</time>
    ${kindBadge(thread)}
    <span>${messageCountText(messageCountOf(thread))}</span>
    <span title="Identificador desta thread">#${shownCode(thread)}</span>
  </div>`
}

const archivedFoot = (thread: ListedThread) => html`<footer>
  ${facts(thread)}
  <button
    class="minor continue-btn"
    aria-label="${t('Restaurar')}: ${thread.title}"
    @click=${() => archiveThread(thread.id, false)}
    @keydown=${focusNextCard}
  >Restaurar</button>
</footer>`

/** The footer. A click anywhere in it opens the thread. */
const foot = (thread: ListedThread) => html`<footer class="opens" @click=${() => continueThread(thread.id)}>
  ${facts(thread)}
  <button class="minor continue-btn" aria-label="${t('Abrir')}: ${thread.title}" @keydown=${focusNextCard}>Abrir</button>
</footer>`

/** A thread's card. Its texts are edited in place. The footer comes first in the markup, and so in the order of the Tab key. */
export const renderThreadCard = (thread: ListedThread) => {
  const { id, title, fav, pinned, archived, branchOf } = thread
  const pairColour = corDoPar(thread)
  const { about, filed, seal } = linesOf(thread)
  const classes = [
    pinned && 'pinned-card',
    pairColour && 'tem-par',
    branchOf && 'ramo-privado',
    hasFields(id) && 'has-fields',
    hasTrigger(id) && 'archive-peek',
    hasActions(id) && 'archive-active',
  ]
  const shownMarks = Number(!!pinned) + Number(!!fav)
  return html`<article
    class="card ${classes.filter(Boolean).join(' ')}"
    data-id=${id}
    tabindex="-1"
    aria-label=${title}
    style="--set: ${shownMarks}; ${pairColour ? `--pair: ${pairColour}` : ''}"
  >
    ${archived ? archivedFoot(thread) : foot(thread)}
    <header>
      ${titleField(thread)}
      <div class="marks" role="toolbar" aria-label="Ações" @keydown=${focusAlongRow}>${actionButtons(thread)}</div>
    </header>
    <div class="written">
      ${aboutField(thread, about)}
      <div class="row filing ${filed ? '' : 'none'}">
        ${archived ? '' : folderField(thread)} ${cardTags(thread, linkBadge(thread))} ${coopMembers(thread)}
      </div>
    </div>
    ${seal ? html`<div class="row seal">${icon('shield-half')}Só neste aparelho · sem cópia na nuvem</div>` : ''}
  </article>`
}
