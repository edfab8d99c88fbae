import './panel.css'
import { guard } from 'lit-html/directives/guard.js'
import { addTo, closeDrawers } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { activeThread, type Thread } from './thread'

declare module '../kernel/services' {
  interface Services {
    /** What the lists beside a conversation do to it; positions are those of the thread's own lists. */
    messageActions?: {
      navigateToFavorite(messageIndex: number): void
      removeFavoriteFromList(at: number): void
      restoreToActivity(at: number): void
      restoreAllMessages(): void
      reopenPreview(at: number): void
    }
  }
}

/** The right panel of an open thread. Features add their sections with `addTo` when they load. */
export const threadPanel: { order: number; view: () => unknown }[] = []

/** The first words of a text, without a model's marks. */
const cutText = (text: string) => {
  const words = text.slice(0, 200).replace(/\*\*|`+|^#+ |\[\[\/?\w+\]\]/gm, '')
  return words.length > 60 ? `${words.slice(0, 60)}...` : words
}

const goTo = (messageIndex: number) => {
  closeDrawers()
  services.messageActions?.navigateToFavorite(messageIndex)
}

const promptList = (thread: Thread | undefined, hidden: boolean) => {
  const act = services.messageActions
  return html`<section class="panel" id="promptsContent">
    <h2>${icon('history')}<span>Prompts</span></h2>
    ${thread?.favorites.map((favorite, at) => {
      const mine = favorite.kind === 'user'
      return html`<div class="panel-line">
        ${
          mine
            ? html`<button class="icon love" title="Seu prompt favoritado" @click=${() => act?.removeFavoriteFromList(at)}>${icon('heart')}</button>`
            : html`<button class="icon on" title="Resposta favoritada" @click=${() => act?.removeFavoriteFromList(at)}>${icon('star')}</button>`
        }
        <button class="text" title=${favorite.content} @click=${() => goTo(favorite.messageIndex)}>
          <span class="cut">${cutText(favorite.content)}</span><small>${favorite.timestamp}</small>
        </button>
      </div>`
    })}
    ${
      hidden
        ? html`<button class="btn quiet small" @click=${() => act?.restoreAllMessages()}>
            ${icon('history')}<span>Restaurar todas as mensagens ocultadas</span>
          </button>`
        : ''
    }
    ${thread?.activities.map(
      (activity, at) => html`<div class="panel-line">
        <div class="text"><span class="cut" title=${activity.summary}>${activity.summary}</span><small>${activity.timestamp}</small></div>
        ${
          act
            ? html`<button
                class="icon"
                title="Voltar a este ponto (as mensagens seguintes ficam ocultas, não são apagadas)"
                aria-label="Voltar"
                @click=${() => act.restoreToActivity(at)}
              >${icon('undo')}</button>`
            : ''
        }
      </div>`,
    )}
    ${thread?.favorites.length || thread?.activities.length ? '' : html`<p class="faint">Nenhum prompt.</p>`}
  </section>`
}

/** A long thread has hundreds of them: they are only drawn again when they changed. */
const prompts = () => {
  const thread = activeThread()
  const { activities, favorites } = thread ?? {}
  const hidden = !!activities?.length && state.currentChatMessages.some(message => message.inactive)
  const from = [thread, activities, activities?.length, favorites, favorites?.length, hidden, state.i18nLang]
  return guard(from, () => promptList(thread, hidden))
}

const previews = () => {
  const list = activeThread()?.previews ?? []
  const act = services.messageActions
  return html`<section class="panel" id="previewsContent">
    <h2>${icon('eye')}<span>Previews</span></h2>
    ${list
      .map(
        (preview, at) => html`<div class="panel-line">
          ${icon('code')}
          <div class="text">
            <span>Preview</span> ${at === list.length - 1 ? html`<span class="chip accent">MAIS RECENTE</span>` : ''}
            <small>${preview.timestamp}</small>
          </div>
          ${act ? html`<button class="btn quiet small" @click=${() => act.reopenPreview(at)}>Reabrir</button>` : ''}
        </div>`,
      )
      .reverse()}
    ${list.length ? '' : html`<p class="faint">Nenhum preview.</p>`}
  </section>`
}

addTo(threadPanel, 50, previews)
addTo(threadPanel, 60, prompts)
