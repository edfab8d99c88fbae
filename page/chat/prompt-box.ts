import './prompt-box.css'
import { focusUnlessTyping, refocusField } from '../kernel/focus'
import { icon, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Piece, pieces } from '../kernel/table'
import { focusTextBox, textBox } from '../kernel/text-box'
import { promptPlaceholder } from '../threads/modes'
import { onActiveThreadChange, saveDraftSoon } from '../threads/open'
import { activeThread } from '../threads/thread'
import { aiChip, trackerSwitch } from './ai-chip'
import { hasPrompt, promptField, promptParts } from './prompt'
import { sendMessage } from './send'
import { abortAIStream, isAnsweringOpenThread, isWaitingForChannel } from './turn'

/** The tools below the text, from the left. In a narrow box, those with `folds` move into the menu of the AI chip. */
export const promptTools = newTable<Piece & { folds?: true }>()
promptTools.add(
  {
    name: 'ai',
    order: 10,
    view: () => aiChip(() => promptTools.rows.filter(({ folds }) => folds).map(tool => tool.view())),
  },
  { name: 'tracker', order: 20, view: trackerSwitch, folds: true },
)

/** Parts on the upper edge of the box, such as what other people are typing. */
export const promptEdge = newTable<Piece>()

/** Whether this is a guest whose host has left. */
const isLockedGuest = () => !!services.guests?.coopGuestLockAtivo()

/** Whether nothing can be sent now: in a room, one person asks at a time, and guests only while their host is there. */
const isSendingBlocked = () => services.coop?.coopCanRequest(activeThread()) === false || isLockedGuest()

/** The id of a file or folder in the text. */
const FILE_ID = /([fp]id#[a-z0-9]{5})/i

/** Opening a thread focuses the prompt box. Not on a phone, where the keyboard would cover the conversation. */
onActiveThreadChange(thread => {
  if (!thread || !matchMedia('(hover: hover)').matches) return
  redraw(() => state.view === 'chat' && focusUnlessTyping(promptField(), { preventScroll: true }))
})

let typing: ReturnType<typeof setTimeout> | undefined

/** Shows the room what is being typed, at most every 400 ms. An empty box is shown at once. */
const coopPublishTypingThrottled = (text: string) => {
  const { coop } = services
  if (!coop?.coopIsActive(activeThread())) return
  if (!text.trim()) {
    clearTimeout(typing)
    typing = undefined
    return coop.coopPublishTyping('')
  }
  typing ??= setTimeout(() => {
    typing = undefined
    // Meanwhile the prompt may have been sent, or another thread opened, whose text this room must not see.
    coop.coopPublishTyping(coop.coopIsActive(activeThread()) ? state.promptText : '')
  }, 400)
}

const handleInput = (text: string) => {
  state.promptText = text
  saveDraftSoon()
  coopPublishTypingThrottled(text)
}

const keepingFocus = (act: () => unknown) => () => {
  refocusField(promptField())
  act()
}

const sendButton = () => {
  const thread = activeThread()
  const isChecking = isWaitingForChannel(thread)
  if (isAnsweringOpenThread()) {
    return html`<button
      class="send stop-mode"
      id="sendBtn"
      title="Parar a resposta da IA"
      aria-label="Parar a resposta da IA"
      @click=${keepingFocus(() => abortAIStream(thread))}
    >${icon('square')}</button>`
  }
  return html`<button
    class="send"
    id="sendBtn"
    title="Enviar"
    aria-label="Enviar"
    ?disabled=${isChecking || !hasPrompt(thread) || isSendingBlocked()}
    @click=${keepingFocus(sendMessage)}
  >${isChecking ? spinner() : icon('arrow-up')}</button>`
}

const hint = () => (isLockedGuest() ? t('Crie sua conta gratuita para continuar a conversar') : promptPlaceholder())

const highlightedText = () =>
  html`<span id="promptHighlight">${state.promptText
    .split(FILE_ID)
    .map((part, at) => (at % 2 ? html`<mark class="fid-token">${part}</mark>` : part))}</span>`

const parts = () => {
  const thread = activeThread()
  return thread && promptParts.rows.map(part => part.view?.(thread))
}

export const promptBox = () => html`<div class="prompt-place">
  ${pieces(promptEdge)}
  <div class="prompt" @click=${focusTextBox}>
    ${parts()}
    ${textBox({
      id: 'promptInput',
      text: state.promptText,
      typed: handleInput,
      send: sendMessage,
      hint: hint(),
      label: t('Digite seu prompt...'),
      disabled: isSendingBlocked(),
      marked: highlightedText(),
    })}
    <div class="row">${pieces(promptTools)}<span class="grow"></span>${sendButton()}</div>
  </div>
</div>`
