import './prompt-box.css'
import { leadFocus, writeOn } from '../kernel/focus'
import { icon, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Piece, pieces } from '../kernel/table'
import { intoText, textBox } from '../kernel/text-box'
import { promptPlaceholder } from '../threads/modes'
import { keepPromptSoon, onThreadChange } from '../threads/open'
import { activeThread } from '../threads/thread'
import { aiChip, trackerSwitch } from './ai-chip'
import { hasPrompt, promptField, promptParts } from './prompt'
import { sendMessage } from './send'
import { abortAIStream, answersHere, asksForChannel } from './turn'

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
const isReader = () => !!services.guests?.coopGuestLockAtivo()

/** Whether nothing can be sent now: in a room, one person asks at a time, and guests only while their host is there. */
const isHeldUp = () => services.coop?.coopCanRequest(activeThread()) === false || isReader()

/** The id of a file or folder in the text. */
const FILE_ID = /([fp]id#[a-z0-9]{5})/i

/** Opening a thread focuses the prompt box. Not on a phone, where the keyboard would cover the conversation. */
onThreadChange(thread => {
  if (!thread || !matchMedia('(hover: hover)').matches) return
  redraw(() => state.view === 'chat' && leadFocus(promptField(), { preventScroll: true }))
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

const typed = (text: string) => {
  state.promptText = text
  keepPromptSoon()
  coopPublishTypingThrottled(text)
}

const pressed = (act: () => unknown) => () => {
  writeOn(promptField())
  act()
}

const sendButton = () => {
  const thread = activeThread()
  const isChecking = asksForChannel(thread)
  if (answersHere()) {
    return html`<button
      class="send stop-mode"
      id="sendBtn"
      title="Parar a resposta da IA"
      aria-label="Parar a resposta da IA"
      @click=${pressed(() => abortAIStream(thread))}
    >${icon('square')}</button>`
  }
  return html`<button
    class="send"
    id="sendBtn"
    title="Enviar"
    aria-label="Enviar"
    ?disabled=${isChecking || !hasPrompt(thread) || isHeldUp()}
    @click=${pressed(sendMessage)}
  >${isChecking ? spinner() : icon('arrow-up')}</button>`
}

const hint = () => (isReader() ? t('Crie sua conta gratuita para continuar a conversar') : promptPlaceholder())

const marked = () =>
  html`<span id="promptHighlight">${state.promptText
    .split(FILE_ID)
    .map((part, at) => (at % 2 ? html`<mark class="fid-token">${part}</mark>` : part))}</span>`

const parts = () => {
  const thread = activeThread()
  return thread && promptParts.rows.map(part => part.view?.(thread))
}

export const promptBox = () => html`<div class="prompt-place">
  ${pieces(promptEdge)}
  <div class="prompt" @click=${intoText}>
    ${parts()}
    ${textBox({
      id: 'promptInput',
      text: state.promptText,
      typed,
      send: sendMessage,
      hint: hint(),
      label: t('Digite seu prompt...'),
      disabled: isHeldUp(),
      marked: marked(),
    })}
    <div class="row">${pieces(promptTools)}<span class="grow"></span>${sendButton()}</div>
  </div>
</div>`
