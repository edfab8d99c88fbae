import './room-chat.css'
import { live } from 'lit-html/directives/live.js'
import { ref } from 'lit-html/directives/ref.js'
import { fmtMsgTime } from '../../chat/bubble'
import { coopFace, inColorOf } from '../../chat/face'
import { fillPrompt } from '../../chat/prompt'
import { conversationSide } from '../../chat/screen'
import { announce } from '../../kernel/announce'
import { fieldValue } from '../../kernel/fields'
import { refocusField } from '../../kernel/focus'
import { frame } from '../../kernel/frame'
import { type IconName, icon, iconButton } from '../../kernel/icon'
import { fmtNumber, t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { coopSafeColor } from '../../kernel/person'
import { ownState, state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { changeDraft, draftOf } from '../../threads/drafts'
import { onActiveThreadChange } from '../../threads/open'
import type { Room } from './room'
import { type ChatLine, type CoopSession, coopParticipant, coopSelf, openThreadSession, sessionParts } from './session'
import { coopPublishTyping } from './typing'

type BoxState = 'closed' | 'open' | 'minimized'

/** The participants' chat box, and how many of its lines this person has seen. */
const chatBox = ownState('coopTalk', () => ({ shown: 'closed' as BoxState, seen: 0 }))

const setBoxState = (shown: BoxState) => {
  if (chatBox.shown === 'open') chatBox.seen = state.coopSession?.chatLog.length ?? 0
  chatBox.shown = shown
}

const show = (shown: BoxState) => {
  setBoxState(shown)
  redraw(() => shown === 'open' && document.getElementById('coopChatInput')?.focus())
}

// The box is closed when the person returns to the thread.
onActiveThreadChange(() => setBoxState('closed'))

/** The most characters that a room accepts in a line. */
const MAX_LINE_CHARS = 20_000

/** How long a line may take to reach the room before it is marked as unsent, in ms. */
const SENDING_MS = 1000

/** A line that hasn't reached its room. It is kept with the thread's draft, in case this page ends before the connection is back. */
interface PendingLine {
  room: string
  /** Its key in the room's log, where a second try finds the first. */
  key: string
  text: string
}
declare module '../../threads/drafts' {
  interface Draft {
    roomLines?: PendingLine[]
  }
}

/** The keys of the lines that this window is sending, with whether they take longer than `SENDING_MS`. */
const sending = new Map<string, boolean>()

const sendLine = async (session: CoopSession, { live, at }: Room, { key, text }: PendingLine) => {
  const { selfId: by, thread } = session
  sending.set(key, false)
  const timer = setTimeout(() => {
    sending.set(key, true)
    redraw()
  }, SENDING_MS)
  const line = { by, byName: coopSelf()?.name ?? t('Você'), text, ts: live.serverTimestamp() }
  const entry = at(`chat/${key}`)
  const isStored = async () => (await live.get(entry)).exists()
  // A refused line may have arrived before, if the connection broke before the room could confirm it.
  const hasArrived = await live
    .set(entry, line)
    .then(() => true, isStored)
    .catch(() => false)
  clearTimeout(timer)
  sending.delete(key)
  // After a sign-out, the line waits until the person enters the room again.
  if (!hasArrived && state.coopSession !== session && !session.isOver) return
  changeDraft(thread.id, { roomLines: draftOf(thread.id).roomLines?.filter(line => line.key !== key) })
  if (!hasArrived) {
    session.unsentLine ||= text
    coopToast(t('A mensagem não foi enviada.'))
  }
  redraw()
}

/** Sends what an earlier page couldn't. `session.chatLog` must have arrived. */
const sendLeftLines = (session: CoopSession, room: Room) => {
  for (const line of draftOf(session.thread.id).roomLines ?? []) {
    if (line.room === room.code && !sending.has(line.key)) void sendLine(session, room, line)
  }
}

const send = (event: SubmitEvent) => {
  const field = (event.currentTarget as HTMLFormElement).querySelector('input')!
  const text = field.value.trim()
  const session = openThreadSession()
  if (!text || !session) return
  if (text.length > MAX_LINE_CHARS) {
    return coopToast(t('A mensagem é longa demais: cabem {n} caracteres.', { n: fmtNumber(MAX_LINE_CHARS) }))
  }
  field.value = ''
  session.unsentLine = ''
  refocusField(field)
  const { selfId: by, room, thread } = session
  if (!room) {
    const { name: byName = t('Você'), color } = coopSelf() ?? {}
    session.chatLog.push({ by, byName, color, text, ts: Date.now() })
    return redraw()
  }
  const line = { room: room.code, key: room.live.push(room.at('chat')).key!, text }
  changeDraft(thread.id, { roomLines: [...(draftOf(thread.id).roomLines ?? []), line] })
  void sendLine(session, room, line)
}

const nameOf = ({ by, byName }: ChatLine) => coopParticipant(by)?.name || byName || ''

/** Copies a line into the prompt box, with the name of who wrote it. */
const toPrompt = (line: ChatLine) => {
  const name = nameOf(line)
  fillPrompt(`${line.text}\n\n(${t('sugestão de {nome}', { nome: name })})`)
  coopPublishTyping(state.promptText)
  coopToast(t('Mensagem de {nome} adicionada ao prompt.', { nome: name }))
}

/** A web address within a text, without punctuation that only ends the sentence. */
const ADDRESS = /(https?:\/\/(?:\([^\s()<>"]*\)|[^\s()<>"])*(?:\([^\s()<>"]*\)|[^\s()<>".,;:!?\]}']))/

/** Makes links of the web addresses in a text. */
const withLinks = (text: string) =>
  text
    .split(ADDRESS)
    .map((part, at) => (at % 2 ? html`<a href=${part} target="_blank" rel="noopener noreferrer">${part}</a>` : part))

const lineView = (line: ChatLine, selfId: string) => {
  if (line.system) return html`<p class="fine coop-chat-system">${line.text}</p>`
  const mine = line.by === selfId
  const author = coopParticipant(line.by)
  const color = author?.color ?? coopSafeColor(line.color)
  const name = nameOf(line)
  return html`<div class="coop-chat-line ${mine ? 'mine' : ''}" style=${inColorOf(color)}>
    ${mine ? nothing : coopFace({ name, color, avatar: author?.avatar })}
    <div dir="auto">
      ${mine ? nothing : html`<span class="coop-name">${name}</span>`}${withLinks(line.text)}
      ${iconButton('upload', t('Usar como prompt para a IA'), () => toPrompt(line))}
    </div>
    <small>${sending.get(line.key!) ? t('Ainda não enviada') : fmtMsgTime(line.ts)}</small>
  </div>`
}

/** How many lines the log had when it last scrolled to its end. */
let shownLines = 0
const scrollToEnd = (lines: number) => (log?: Element) => {
  if (!log || lines === shownLines) return
  shownLines = lines
  queueMicrotask(() => log.scrollTo({ top: log.scrollHeight }))
}

const unread = ({ chatLog, selfId }: CoopSession) =>
  chatLog.slice(chatBox.seen).filter(({ by, system }) => by !== selfId && !system).length

const box = (session: CoopSession) => {
  const { chatLog, selfId } = session
  const minimized = chatBox.shown === 'minimized'
  const button = (picture: IconName, label: string, to: BoxState) =>
    iconButton(picture, t(label), event => {
      // A click on the header around the button would open the box.
      event.stopPropagation()
      show(to)
    })
  return html`<section class="coop-chat-box ${minimized ? 'minimized' : ''}" id="coopChatBox" aria-label="Chat da Sessão">
    <header class="row" @click=${() => minimized && show('open')}>
      ${icon('messages-square', 'faint')}<span class="grow">Chat da Sessão</span>
      ${minimized ? badge(unread(session)) : nothing}
      ${minimized ? button('chevron-up', 'Abrir', 'open') : button('minus', 'Minimizar', 'minimized')}
      ${button('x', 'Fechar', 'closed')}
    </header>
    ${
      minimized
        ? nothing
        : html`<div class="coop-chat-log" id="coopChatLog" tabindex="0" ${ref(scrollToEnd(chatLog.length))}>
              ${
                chatLog.length
                  ? chatLog.map(line => lineView(line, selfId))
                  : html`<p class="empty">${icon('messages-square')}<span>Aqui vocês conversam entre si, sem a IA.</span></p>`
              }
            </div>
            <form @submit=${send}>
              <input
                id="coopChatInput"
                autocomplete="off"
                dir="auto"
                placeholder="Mensagem para a equipe..."
                aria-label="Mensagem para a equipe..."
                .value=${live(session.unsentLine ?? '')}
                @input=${(event: Event) => {
                  session.unsentLine = fieldValue(event)
                }}
              />
              <button class="icon" title="Enviar" aria-label="Enviar">${icon('send')}</button>
            </form>`
    }
  </section>`
}

const badge = (count: number) =>
  count ? html`<span class="coop-chat-badge" id="coopChatBadge">${count > 9 ? '9+' : count}</span>` : nothing

conversationSide.add({
  name: 'coop-chat',
  view() {
    const session = openThreadSession()
    if (!session || chatBox.shown !== 'closed') return nothing
    shownLines = 0
    const unreadCount = unread(session)
    return html`<button
      class="icon coop-chat-btn"
      id="coopChatBtn"
      title="Chat da Sessão"
      aria-label=${t('Chat da Sessão') + (unreadCount ? ` (${unreadCount})` : '')}
      @click=${() => show('open')}
    >${icon('messages-square')}${badge(unreadCount)}</button>`
  },
})

// In the frame, not in the conversation: the box may cover the panel beside that.
frame.float.add({
  name: 'coop-chat',
  order: 5,
  view() {
    const session = openThreadSession()
    return session && state.view === 'chat' && chatBox.shown !== 'closed' ? box(session) : nothing
  },
})

/** Has screen readers announce what others write, whether the box is open or not. */
const announceNew = ({ selfId, chatLog }: CoopSession, seen: number) => {
  for (const line of chatLog.slice(seen)) {
    if (line.by !== selfId) announce(line.system ? line.text : `${nameOf(line)}: ${line.text.slice(0, 200)}`)
  }
}

sessionParts.add({
  name: 'talk',
  order: 50,
  begin(session, room) {
    let isFirst = true
    room.follow('chat', lines => {
      const previousCount = session.chatLog.length
      const stored = Object.entries<ChatLine>(lines ?? {}).map(([key, line]) => ({ ...line, key }))
      session.chatLog = stored
        .filter(({ text }) => typeof text === 'string')
        .sort((one, other) => (one.ts ?? 0) - (other.ts ?? 0))
      // What was said before this person came isn't news.
      if (isFirst) chatBox.seen = session.chatLog.length
      else announceNew(session, previousCount)
      if (isFirst) sendLeftLines(session, room)
      isFirst = false
      redraw()
    })
  },
})
