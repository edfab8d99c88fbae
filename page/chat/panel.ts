import './panel.css'
import { guard } from 'lit-html/directives/guard.js'
import { displayKey } from '../kernel/appearance'
import { closeDrawers } from '../kernel/frame'
import { icon, iconButton, wordButton } from '../kernel/icon'
import { fmtDateTime, t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { newTable, type Piece } from '../kernel/table'
import { activeThread, formatDate, type Thread } from '../threads/thread'
import { removeFavoriteFromList, restoreAllMessages, restoreToActivity } from './actions'
import { navigateToFavorite } from './conversation'
import { reopenPreview } from './preview'

/** The sections of the right panel of an open thread. */
export const threadPanel = newTable<Piece>()

/** The first words of a text, without Markdown. */
const cutText = (text: string) => {
  const words = text.slice(0, 200).replace(/\*\*|`+|^#+ |\[\[\/?\w+\]\]/gm, '')
  return words.length > 60 ? `${words.slice(0, 60)}...` : words
}

const goTo = (thread: Thread, messageIndex: number) => {
  closeDrawers()
  navigateToFavorite(thread, messageIndex)
}

/** The time of a prompt's message. The time that is stored beside it has no time zone: it may come from a device in another one. */
const promptTime = ({ messages }: Thread, { messageIndex, timestamp }: Thread['activities'][number]) =>
  fmtDateTime(messages[messageIndex]?.ts ?? Number.NaN) || formatDate(timestamp)

const promptList = (thread: Thread, hidden: boolean) =>
  html`<section class="panel" id="promptsContent">
    <h2>${icon('history')}Prompts</h2>
    ${thread.favorites.map((favorite, at) => {
      const [iconName, label, look] =
        favorite.kind === 'user'
          ? (['heart', t('Seu prompt favoritado'), 'love'] as const)
          : (['star', t('Resposta favoritada'), 'on'] as const)
      return html`<div class="row panel-line">
        ${iconButton(iconName, label, () => removeFavoriteFromList(thread, at), { look, pressed: true })}
        <button class="grow" title=${favorite.content} @click=${() => goTo(thread, favorite.messageIndex)}>
          <span class="cut">${cutText(favorite.content)}</span><small>${formatDate(favorite.timestamp)}</small>
        </button>
      </div>`
    })}
    ${
      hidden
        ? wordButton(
            t('Restaurar todas as mensagens ocultadas'),
            () => restoreAllMessages(thread),
            'quiet small',
            'history',
          )
        : ''
    }
    ${thread.activities.map(
      (activity, at) => html`<div class="row panel-line">
        <div class="grow"><span class="cut" title=${activity.summary}>${activity.summary}</span><small>${promptTime(thread, activity)}</small></div>
        ${iconButton('undo', `${t('Voltar')}: ${activity.summary}`, () => restoreToActivity(thread, at), {
          title: t('Voltar a este ponto (as mensagens seguintes ficam ocultas, não são apagadas)'),
        })}
      </div>`,
    )}
    ${thread.favorites.length || thread.activities.length ? '' : html`<p class="faint">Nenhum prompt.</p>`}
  </section>`

/** A long thread has hundreds of prompts, so they are only redrawn after a change. */
const prompts = () => {
  const thread = activeThread()
  if (!thread) return nothing
  const { activities, favorites, messages } = thread
  const hidden = !!activities.length && messages.some(message => message.inactive)
  const shown = [thread, activities, activities.length, favorites, favorites.length, hidden, displayKey()]
  return guard(shown, () => promptList(thread, hidden))
}

const previews = () => {
  const thread = activeThread()
  if (!thread) return nothing
  const { previews: list } = thread
  return html`<section class="panel" id="previewsContent">
    <h2>${icon('eye')}Previews</h2>
    ${list
      .map(
        (preview, at) => html`<div class="row panel-line">
          ${icon('code')}
          <div class="grow">
            Preview ${at === list.length - 1 ? html`<span class="chip accent">MAIS RECENTE</span>` : ''}
            <small>${formatDate(preview.timestamp)}</small>
          </div>
          ${wordButton(t('Reabrir'), () => reopenPreview(thread, at), 'quiet small')}
        </div>`,
      )
      .reverse()}
    ${list.length ? '' : html`<p class="faint">Nenhum preview.</p>`}
  </section>`
}

threadPanel.add({ name: 'previews', order: 50, view: previews }, { name: 'prompts', order: 60, view: prompts })
