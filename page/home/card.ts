import './card.css'
import { confirmArchiveThread, downloadThreadHtml } from '../chat/archive'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { archiveThread, favourThread, pinThread } from '../threads/actions'
import { abrirVinculo, corDoPar } from '../threads/branch'
import { countOf, dateOf, type Listed, listedThreads, shownCode } from '../threads/cards'
import { continueThread } from '../threads/open'
import { aboutField, folderField, titleField } from './card-fields'
import { coopMembers } from './card-members'
import { hasActions, hasTrigger, toggleArchiveReveal } from './card-reveal'
import { cardTags } from './card-tags'
import { shortTime, wholeTime } from './card-time'
import { deleteThread } from './deletion'

/** A button that is a picture alone, and says to screen readers which thread it is for. */
const button = (thread: Listed, look: string, picture: string, name: string, act: (event: MouseEvent) => void) =>
  html`<button class="icon ${look}" title=${name} aria-label="${name}: ${thread.title}" @click=${act}>${icon(picture)}</button>`

const mark = (
  thread: Listed,
  look: string,
  picture: string,
  name: string,
  on: boolean,
  act: (event: MouseEvent) => void,
) =>
  html`<button
    class="icon ${look} ${on ? 'set' : ''}"
    title=${name}
    aria-label="${name}: ${thread.title}"
    aria-pressed=${on}
    @click=${act}
  >${icon(picture)}</button>`

/** The card moves, and the focus with it; the page only follows somebody who uses the keyboard. */
const pin = ({ id, pinned }: Listed, event: MouseEvent) => {
  void pinThread(id, !pinned)
  const moved = () => document.querySelector<HTMLElement>(`.card[data-id="${id}"] .pin`)
  redraw(() => moved()?.focus({ preventScroll: event.detail > 0 }))
}

/** Something that may take the card away. Whoever was on it goes on from the next one. */
const leaving = async (event: Event, act: () => unknown) => {
  const card = (event.currentTarget as Element).closest('.card')!
  const all = [...document.querySelectorAll('.card[data-id]')]
  const at = all.indexOf(card)
  await act()
  redraw(() => {
    if (card.isConnected || document.activeElement !== document.body) return
    const next = [...all.slice(at + 1), ...all.slice(0, at).reverse()].find(one => one.isConnected)
    next?.querySelector<HTMLElement>('footer .btn')?.focus({ preventScroll: true })
  })
}

const kindBadge = ({ kind }: Listed) => {
  if (!kind) return ''
  return kind === 'cofre'
    ? html`<span class="kind" title="Modo Cofre: IA local, fica só neste aparelho">${icon('lock')}<span>Cofre</span></span>`
    : html`<span class="kind" role="img" title="Sincronizada: IA na nuvem" aria-label="Sincronizada">${icon('cloud')}</span>`
}

const linkBadge = ({ branchOf, privateBranch }: Listed) => {
  if (branchOf) {
    return html`<button
      class="chip link"
      title="Abrir a thread de origem"
      @click=${() => abrirVinculo(branchOf.code, 'origem')}
    >${icon('git-branch')}<span class="cut">${t('Ramo de: {titulo}', { titulo: branchOf.title?.slice(0, 22) || t('origem') })}</span></button>`
  }
  if (!privateBranch) return ''
  const here = listedThreads().some(({ code }) => code === privateBranch.code)
  return html`<button
    class="chip link ${here ? '' : 'elsewhere'}"
    title=${here ? t('Abrir o ramo privado') : t('O ramo privado está em outro aparelho')}
    @click=${() => abrirVinculo(privateBranch.code, 'ramo')}
  >${icon('lock')}<span>Ramo privado</span></button>`
}

const downloadButton = (thread: Listed) => {
  const { id, lastDownloaded } = thread
  const name = lastDownloaded ? t('Último: {data}', { data: lastDownloaded }) : t('Nunca baixado')
  return button(thread, lastDownloaded ? 'set' : '', 'download', name, () => downloadThreadHtml(id))
}

const facts = (thread: Listed) => {
  const [count, date] = [countOf(thread), dateOf(thread)]
  return html`<div class="meta">
    <span title="Identificador desta thread">#${shownCode(thread)}</span>
    ${kindBadge(thread)}
    <span>${count === 1 ? t('1 mensagem') : t('{n} mensagens', { n: count })}</span>
    <time title=${wholeTime(date)}>${shortTime(date)}</time>
  </div>`
}

const deleteButton = (thread: Listed) =>
  button(thread, 'delete-button-tile', 'trash-2', t('Excluir permanentemente'), event =>
    leaving(event, () => deleteThread(thread.id)),
  )

const archivedFooter = (thread: Listed) => html`
  <span class="grow"></span>
  ${deleteButton(thread)}
  <button
    class="btn small continue-btn"
    @click=${(event: Event) => leaving(event, () => archiveThread(thread.id, false))}
  >Restaurar</button>`

const footer = (thread: Listed) => {
  const { id, title } = thread
  return html`
    ${folderField(thread)}
    ${
      hasActions(id)
        ? html`<button
              class="btn small archive-button"
              @click=${(event: Event) => leaving(event, () => confirmArchiveThread(id))}
            >Arquivar</button>
            ${deleteButton(thread)}`
        : button(thread, 'archive-trigger', 'archive', t('Arquivar ou excluir'), () => toggleArchiveReveal(id))
    }
    ${coopMembers(thread)}
    <button class="btn small continue-btn" aria-label="${t('Abrir')}: ${title}" @click=${() => continueThread(id)}>Abrir</button>`
}

/** A thread of the grid. Its texts are edited where they stand, and "Abrir" opens it. */
export const renderThreadCard = (thread: Listed) => {
  const { id, title, fav, pinned, branchOf } = thread
  const pair = corDoPar(thread)
  const marks = [...(services.exporting ? [thread.lastDownloaded] : []), fav, pinned]
  const first = marks.findIndex(Boolean)
  const classes = [
    pinned && 'pinned-card',
    pair && 'tem-par',
    branchOf && 'ramo-privado',
    hasTrigger(id) && 'archive-peek',
    hasActions(id) && 'archive-active',
  ]
  // A tap on it gives it the focus, and shows what can be done with it.
  return html`<article
    class="card ${classes.filter(Boolean).join(' ')}"
    data-id=${id}
    tabindex="-1"
    aria-label=${title}
    style=${pair ? `--pair: ${pair}` : ''}
  >
    <header>
      ${titleField(thread)}
      <span class="marks" style="--marks: ${first < 0 ? marks.length : first}">
      ${services.exporting ? downloadButton(thread) : ''}
      ${mark(thread, 'heart', 'heart', t('Favorito'), !!fav, event => leaving(event, () => favourThread(id, !fav)))}
      ${mark(thread, 'pin', 'pin', t('Fixar'), !!pinned, event => pin(thread, event))}
      </span>
    </header>
    ${aboutField(thread)} ${cardTags(thread, linkBadge(thread))} ${facts(thread)}
    ${
      branchOf && thread.kind === 'cofre'
        ? html`<div class="meta seal">${icon('shield-half')}<span>Só neste aparelho · sem cópia na nuvem</span></div>`
        : ''
    }
    <footer>${thread.archived ? archivedFooter(thread) : footer(thread)}</footer>
  </article>`
}
