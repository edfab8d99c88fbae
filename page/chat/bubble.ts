import './bubble.css'
import './first-tap'
import { ref } from 'lit-html/directives/ref.js'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { renderResumoBlock, withoutMarkers } from '../content/markers'
import { now } from '../kernel/clock'
import { icon, iconButton, spinner, wordButton } from '../kernel/icon'
import { cachedPerLocale, t } from '../kernel/language'
import { longText } from '../kernel/long-text'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { type ChatMessage, failureOf, hasFailed } from '../threads/message'
import { isWrittenElsewhere, watchLock } from '../threads/message-locks'
import type { Thread } from '../threads/thread'
import { copyResponse, rateResponse, toggleFavoriteMessage, toggleMessageActive } from './actions'
import { showCard } from './cards'
import { coopFace, inColorOf } from './face'
import { drawPendingText, showText } from './growing-text'
import { recheckButton } from './kind-chooser'
import { requestNewResponse } from './reply'
import { openSourcesView } from './sources'
import { tellBusy } from './turn'
import { restoreVersion } from './versions'

/** The name that the AI answers under. */
export const getAILabel = () => 'Wendric'

const timeFormats = cachedPerLocale(locale => ({
  hours: new Intl.DateTimeFormat(locale, { hour: '2-digit', minute: '2-digit' }),
  days: new Intl.DateTimeFormat(locale, { day: '2-digit', month: '2-digit' }),
}))

/** Hours and minutes, with the day in front when it isn't today. */
export const fmtMsgTime = (ts?: number) => {
  const date = new Date(ts ?? Number.NaN)
  if (Number.isNaN(date.getTime())) return ''
  const { hours, days } = timeFormats()
  const today = date.toDateString() === new Date(now()).toDateString()
  return (today ? '' : `${days.format(date)} `) + hours.format(date)
}

const askers = new WeakMap<ChatMessage, string>()

/** The name of the person whom a reply is for. Once their room is closed, it comes from their messages. */
const askerOf = ({ messages }: Thread, message: ChatMessage) => {
  const { coopReplyTo } = message
  if (!coopReplyTo) return
  const name =
    services.coop?.coopParticipants().find(({ id }) => id === coopReplyTo)?.name ??
    askers.get(message) ??
    messages.findLast(({ coopAuthor, coopName }) => coopName && coopAuthor === coopReplyTo)?.coopName ??
    (coopReplyTo === `u_${state.currentUser?.userId}` ? (state.currentUser?.name ?? '') : '')
  askers.set(message, name)
  return name
}

/** All that a bubble shows besides its message's fields. Bubbles read such values only here, and are redrawn when one changes. */
export const bubbleContext = (thread: Thread, message: ChatMessage, at: number) => ({
  asker: askerOf(thread, message),
  rating: thread.ratings[at] ?? 0,
  isLoved: thread.favorites.some(({ messageIndex }) => messageIndex === at),
  isUnshared: !message.isStreaming && services.coop?.isUnshared(thread, message),
  isWrittenElsewhere: isWrittenElsewhere(message) || (!!message.failure && services.sync?.isAnsweredElsewhere(message)),
  mayAnswerAgain: services.coop?.mayAnswerAgain(thread, message) !== false,
  followsAnswer: thread.messages[at - 1]?.role === 'ai',
})
type BubbleContext = ReturnType<typeof bubbleContext>

/** Marks a message that the people in the thread's room don't get. */
const ownMark = ({ isUnshared }: BubbleContext) =>
  isUnshared
    ? html`<span class="fine own-mark" title="A sala desta thread não lê isto">${icon('lock')}Só você</span>`
    : nothing

const heart = (thread: Thread, message: ChatMessage, { isLoved }: BubbleContext) => {
  const label = message.role === 'ai' ? t('Favoritar esta resposta') : t('Favoritar este prompt')
  const look = `fav-btn ${isLoved ? 'love favorited' : ''}`
  return iconButton('heart', label, () => toggleFavoriteMessage(thread, message), { look, pressed: isLoved })
}

const stars = (
  thread: Thread,
  message: ChatMessage,
  { rating }: BubbleContext,
) => html`<span class="bubble-rating ${rating ? 'rated' : ''}" role="group" aria-label="Avaliar resposta">
  ${[1, 2, 3, 4, 5].map(value => {
    const label = t('Avaliar com {n} de 5', { n: value })
    return html`<button
      class="icon ${value <= rating ? 'active' : ''}"
      data-value=${value}
      title=${label}
      aria-label=${label}
      aria-pressed=${value === rating}
      @click=${() => rateResponse(thread, message, value)}
    >${icon('star')}</button>`
  })}
</span>`

const answerAgain = (thread: Thread, message: ChatMessage) => {
  if (state.answering) return tellBusy()
  if (services.guests?.coopGuestBloqueiaPrompt()) return
  return (kindOf(message)?.again ?? requestNewResponse)(message, thread)
}

/** What "Desfazer" below a reply can undo: the answer itself, or something that it did. */
export const undoers = newTable<
  Row & { undoes(message: ChatMessage): boolean; undo(thread: Thread, message: ChatMessage): unknown }
>()
undoers.add({ name: 'answer', undoes: ({ earlier }) => !!earlier?.length, undo: restoreVersion })

const undo = (thread: Thread, message: ChatMessage) => {
  const undoer = undoers.rows.find(one => one.undoes(message))
  const title = t('Desfazer: volta o que estava antes')
  return undoer ? iconButton('undo', t('Desfazer'), () => undoer.undo(thread, message), { title }) : nothing
}

const actions = (thread: Thread, message: ChatMessage, context: BubbleContext) => html`<div class="row bubble-actions">
  ${
    message.sources?.length
      ? html`<button class="btn quiet small sources-btn" @click=${() => openSourcesView(message)}>
          ${icon('globe')}Fontes<span class="sources-count">${message.sources.length}</span>
        </button>`
      : nothing
  }
  ${
    message.reasoning && services.tracker
      ? wordButton(
          t('Visualizar Tracker'),
          () => services.tracker?.openTrackerView(message, thread),
          'quiet small tracker-view-btn',
          'network',
        )
      : nothing
  }
  ${iconButton('copy', t('Copiar'), () => (kindOf(message)?.copy ?? copyResponse)(message))}
  ${
    // A greeting answers no prompt, nor does a message that follows another answer, such as an imported one.
    message.greeting || context.followsAnswer || kindOf(message)?.again === null || !context.mayAnswerAgain
      ? nothing
      : iconButton('refresh-cw', t('Nova resposta'), () => answerAgain(thread, message))
  }
  ${context.mayAnswerAgain ? undo(thread, message) : nothing}
  ${heart(thread, message, context)} ${stars(thread, message, context)}
</div>`

/** Says why a reply failed or is incomplete. For an incomplete one, the usual buttons can ask again. */
const failureNotice = (
  thread: Thread,
  message: ChatMessage,
  { mayAnswerAgain }: BubbleContext,
) => html`<div class="row reply-failure">
  ${icon('circle-alert')}<span>${failureOf(message)}</span>
  ${
    hasFailed(message) && mayAnswerAgain
      ? wordButton(t('Tentar novamente'), () => answerAgain(thread, message), 'small', 'refresh-cw')
      : nothing
  }
</div>`

const reasoning = (message: ChatMessage) => html`<details class="minor tracker-live" open @toggle=${drawPendingText}>
  <summary>${icon('network')}Raciocínio (Tracker)${icon('chevron-right', 'turns')}</summary>
  <div class="tracker-live-body" ${ref(host => showText(host, 'reasoning', message))}></div>
</details>`

/** Messages that features show in their own way, such as cards. */
export const messageKinds = newTable<
  Row & {
    draws(message: ChatMessage): boolean
    view(message: ChatMessage, at: number, thread: Thread): unknown
    /** Shown without a bubble. Otherwise `view` takes the place of the text in the bubble. */
    alone?: boolean
    /** Classes of the bubble around it. */
    look?: string
    /** Replace the usual "Copiar" and "Nova resposta". If `again` is null, the message can't be answered anew. */
    copy?(message: ChatMessage): unknown
    again?: ((message: ChatMessage, thread: Thread) => unknown) | null
    /** The text for its line while it is hidden, if that isn't the beginning of `content`. */
    brief?(message: ChatMessage): string
  }
>()

export const kindOf = (message: ChatMessage) => messageKinds.rows.find(kind => kind.draws(message))

const body = (thread: Thread, message: ChatMessage, at: number) => {
  const kind = kindOf(message)
  if (kind) return kind.view(message, at, thread)
  if (message.isHtml) return html`<div class="stored" ${ref(host => showCard(host, message.content ?? ''))}></div>`
  return message.role === 'ai'
    ? html`<div class="bubble-content prose" ${ref(host => showText(host, 'content', message))}></div>`
    : longText(message.content)
}

const knowledge = (items: NonNullable<ChatMessage['knowledge']>) => html`<div class="row knowledge-chips">
  <span class="fine knowledge-chips-label">${icon('brain')}Base:</span>
  ${items.map(
    item =>
      html`<span class="chip knowledge-chip">${typeof item === 'string' ? item : (item.name ?? item.title ?? item.url)}</span>`,
  )}
</div>`

const aiBubble = (thread: Thread, message: ChatMessage, at: number) => {
  const context = bubbleContext(thread, message, at)
  const color = message.coopReplyColor
  if (message.failure) void watchLock(message)
  const isGrowing = message.isStreaming || context.isWrittenElsewhere
  const isPlain = isGrowing || hasFailed(message)
  const look = [message.isStreaming && 'streaming', color && 'coop-reply', kindOf(message)?.look]
  return html`<div
    class="bubble ai ${look.filter(Boolean).join(' ')}"
    role="article"
    aria-label=${getAILabel()}
    data-message-index=${at} style=${color ? inColorOf(color) : nothing}>
    <div class="row who">
      <strong>${getAILabel()}</strong>
      ${color ? html`<span class="coop-name">→ ${context.asker || t('usuário')}</span>` : nothing}
      <span class="fine bubble-time">${fmtMsgTime(message.ts)}</span> ${ownMark(context)}
      ${isGrowing ? html`<span class="streaming-badge">${spinner()}gerando...</span>` : nothing}
    </div>
    ${message.reasoning ? reasoning(message) : nothing} ${hasFailed(message) ? nothing : body(thread, message, at)}
    ${message.resumo ? html`<div class="prose after">${unsafeHTML(renderResumoBlock(message.resumo))}</div>` : nothing}
    ${message.failure && !isGrowing ? failureNotice(thread, message, context) : nothing}
    ${isPlain ? nothing : actions(thread, message, context)}
    ${message.knowledge?.length ? knowledge(message.knowledge) : nothing}
  </div>`
}

const userBubble = (thread: Thread, message: ChatMessage, at: number) => {
  const context = bubbleContext(thread, message, at)
  const time = fmtMsgTime(message.ts)
  if (message.coopAuthor && message.coopColor) {
    return html`<div class="user-wrap coop-wrap">
      <div class="row coop-row">
        <div class="bubble user coop-authored" role="article" aria-label=${message.coopName || t('Alguém')} dir="auto">${body(thread, message, at)}</div>
        ${coopFace({ name: message.coopName, color: message.coopColor, avatar: message.coopAvatar })}
      </div>
      <div class="fine bubble-time coop-signature">
        ${time ? html`<span class="coop-sig-time">${time}</span>` : nothing}
        ${time && message.coopName ? html`<span class="coop-sig-sep">|</span>` : nothing}
        <span class="coop-sig-name">${message.coopName}</span>
      </div>
    </div>`
  }
  const unsharedMark = ownMark(context)
  return html`<div class="user-wrap">
    <div class="row user-row">
      ${message.isHtml ? nothing : heart(thread, message, context)}
      <div class="bubble user" role="article" aria-label="Você" dir="auto" data-message-index=${at}>${body(thread, message, at)}</div>
    </div>
    ${time || unsharedMark !== nothing ? html`<div class="fine bubble-time">${time} ${unsharedMark}</div>` : nothing}
  </div>`
}

const MAX_PREVIEW = 70

/** Shows a hidden message as one line. A click restores it. */
const hiddenLine = (thread: Thread, message: ChatMessage, at: number) => {
  const author = message.role === 'user' ? message.coopName || t('Você') : getAILabel()
  const words = (kindOf(message)?.brief?.(message) ?? withoutMarkers(message.content ?? '')).replace(/\s+/g, ' ').trim()
  // The message is a card, or has only files.
  const text = message.isHtml || !words ? t('[conteúdo]') : words.slice(0, MAX_PREVIEW)
  return html`<button
    class="row bubble-inactive"
    data-message-index=${at}
    title="Clique para restaurar esta mensagem"
    @click=${() => toggleMessageActive(thread, message)}
  >
    ${icon('eye-off')}<span class="grow cut"><strong>${author}:</strong> ${text}${text.length >= MAX_PREVIEW ? '…' : ''}</span>
    <span class="restore">${icon('undo')}Restaurar</span>
  </button>`
}

/** Says that nothing was sent, because the person's own model server didn't answer. */
const vaultNotice = (message: ChatMessage) => html`<div class="cofre-block-notice">
  ${icon('shield-half')}
  <div>
    <strong>Modo Cofre — envio bloqueado</strong>
    <p>${failureOf(message) ?? message.content}</p>
    ${recheckButton()}
  </div>
</div>`

/** Renders a message. One of a kind that this version doesn't know isn't shown, unless it has a text. */
export const bubble = (message: ChatMessage, at: number, thread: Thread) => {
  if (message.isWorkspaceContext) return nothing
  if (message.inactive) return hiddenLine(thread, message, at)
  if (message.isCofreBlock) return vaultNotice(message)
  const kind = kindOf(message)
  if (kind?.alone) return kind.view(message, at, thread)
  if (message.role === 'ai') return aiBubble(thread, message, at)
  if (message.role !== 'user' && !message.content) return nothing
  return userBubble(thread, message, at)
}
