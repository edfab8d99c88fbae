import './panel.css'
import { ref } from 'lit-html/directives/ref.js'
import { addAccountHooks } from '../account/lifecycle'
import { closeOverlay, overlay } from '../kernel/dialog'
import { focusUnlessTyping, refocusField, rememberFocus } from '../kernel/focus'
import { frame } from '../kernel/frame'
import { icon, iconButton, rowAction, spinner, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { textBox } from '../kernel/text-box'
import { activeThread, isVault } from '../threads/thread'
import { ACOES } from './catalogue'
import { interromperCadeia } from './chain'
import { conciergeLines, sendAndScroll, summaryOf } from './conversation'
import { colarArquivosNoConcierge } from './files'
import { executarAcao, needsClick } from './perform'
import { type ActionCard, concierge, type PastedFile, renewTalk, type Talk } from './talk'

const ATALHOS = [
  'Como crio uma nova thread?',
  'Como adiciono um documento à base de conhecimento?',
  'Como convido alguém para uma sessão Co-op?',
  'Como publico uma análise?',
  'Como funcionam os modos de IA?',
]

const field = () => document.getElementById('concInput')
/** Focuses the text box once the dialog is open, since the dialog notes where the focus was before. */
const focusField = () => redraw(() => queueMicrotask(() => field()?.focus()))

let restoreFocus: ReturnType<typeof rememberFocus> | undefined

const fecharConcierge = () => {
  closeOverlay('concOverlay')
  restoreFocus?.('.conc')
  concierge.isShown = false
  redraw()
}

/** Opens the concierge, brings it back to the middle, or closes it. */
export const alternarConcierge = () => {
  if (concierge.isShown && !concierge.floats) return fecharConcierge()
  if (!concierge.isShown) restoreFocus = rememberFocus()
  // If it was closed in its corner, it opens there again.
  if (concierge.isShown) concierge.floats = false
  concierge.isShown = true
  focusField()
}

const novaConversa = () => {
  renewTalk()
  concierge.floats = false
  focusField()
}

const send = () => {
  refocusField(field())
  const { talk } = concierge
  const text = talk.typed.trim()
  if (!text && !talk.colados.length) return
  if (sendAndScroll(text)) talk.typed = ''
}

/** Notes a text from elsewhere, which somebody else may have written. A single word, such as an address, doesn't count. */
const noteText = (data: DataTransfer | null, talk: Talk) => {
  const text = data?.getData('text/plain').replaceAll('\r\n', '\n').trim() ?? ''
  if (text && !/^[!-~]+$/.test(text)) talk.copied.push(text)
}

const paste = (event: ClipboardEvent, talk: Talk) => {
  const files = [...(event.clipboardData?.files ?? [])]
  if (!files.length) return noteText(event.clipboardData, talk)
  event.preventDefault()
  void colarArquivosNoConcierge(talk, files)
}

/** Focuses the text box again after the concierge has moved. Not on phones, where the keyboard would cover the page. */
const refocus = (element?: Element) => {
  queueMicrotask(() => {
    const isFree = !document.activeElement || document.activeElement.matches('body, #concOverlay')
    if (element?.isConnected && isFree && matchMedia('(hover: hover)').matches)
      focusUnlessTyping(field(), { preventScroll: true })
  })
}

const pastedFile = (talk: Talk, file: PastedFile) => {
  const remove = () => {
    talk.colados = talk.colados.filter(one => one !== file)
    redraw()
  }
  const isPicture = file.tipo === 'imagem'
  const detail = isPicture ? t('Imagem') : file.truncado ? t('trecho') : t('{n} caracteres', { n: file.text.length })
  return html`<span class="row pasted" title=${file.name}>
    ${isPicture ? html`<img src=${file.base64} alt="" />` : icon('file-text')}
    <span class="cut">${file.name}</span><small>${detail}</small>
    ${rowAction('x', t('Remover'), file.name, remove)}
  </span>`
}

const form = (talk: Talk) => html`<form
  id="concForm"
  ${ref(refocus)}
  @submit=${send}
  @paste=${(event: ClipboardEvent) => paste(event, talk)}
  @drop=${(event: DragEvent) => noteText(event.dataTransfer, talk)}
>
  ${talk.colados.length ? html`<div class="pasted-row">${talk.colados.map(file => pastedFile(talk, file))}</div>` : nothing}
  ${textBox({
    id: 'concInput',
    text: talk.typed,
    typed: text => {
      talk.typed = text
    },
    send,
    hint: t('Pergunte como usar a plataforma...'),
  })}
  <button class="send" id="concSend" title="Enviar" aria-label="Enviar" ?disabled=${!talk.typed.trim() && !talk.colados.length}>${icon('send-horizontal')}</button>
</form>`

/** While a Vault thread is open, warns that what is written here goes to a model in the cloud. */
const vaultWarning = () =>
  isVault(activeThread())
    ? html`<p class="fine goes">A thread aberta é Modo Cofre, mas o que você escreve aqui vai para a IA na nuvem.</p>`
    : nothing

const closeButton = () => iconButton('x', t('Fechar'), fecharConcierge)

const startView = (talk: Talk) => html`<div class="conc new">
  ${closeButton()} ${icon('sparkles')}
  <h2>Concierge</h2>
  <p>Como posso ajudar você a usar o Velmora?</p>
  ${form(talk)} ${vaultWarning()}
  <div class="wraps ways">
    ${ATALHOS.map(question => html`<button class="chip" @click=${() => sendAndScroll(t(question))}>${t(question)}</button>`)}
  </div>
</div>`

/** The conversation's actions, each once, with the arguments of the latest request. */
const acoesSessao = (talk: Talk) => {
  const { lines } = talk
  const actions = new Map<string, ActionCard>()
  for (const line of lines) if (line.role === 'ai') for (const card of line.actions) actions.set(card.id, card)
  // Actions that need consent are left out: only their cards show all of what would happen.
  return [...actions.values()].filter(card => !needsClick(card, talk))
}

const railAction = (card: ActionCard) => {
  const { icone, rotulo } = ACOES[card.id]
  const isDone = card.status === 'feita'
  return html`<button class=${isDone ? 'soft minor done' : 'soft minor'} title=${summaryOf(card, 34) || nothing} @click=${() => executarAcao(card)}>
    ${icon(isDone ? 'check' : icone)}${t(rotulo)}
  </button>`
}

const sidebar = (talk: Talk) => {
  const actions = acoesSessao(talk)
  return html`<aside>
    <h3 class="fine">Atalhos</h3>
    ${ATALHOS.map(
      question =>
        html`<button class="soft minor" @click=${() => sendAndScroll(t(question))}>${icon('circle-question-mark')}${t(question)}</button>`,
    )}
    ${actions.length ? html`<h3 class="fine">Ações da conversa</h3>${actions.map(railAction)}` : nothing}
  </aside>`
}

const progressText = ({ chain }: Talk) =>
  chain?.doing
    ? `${t('Executando')}: ${t(ACOES[chain.doing.id].rotulo)}${chain.doing.place}`
    : t('Aguardando o assistente')

const status = (talk: Talk) =>
  talk.isBusy && !talk.stop.signal.aborted
    ? html`<div class="row doing">
        ${spinner()}<span class="cut">${progressText(talk)}</span>
        ${iconButton('square', t('Interromper'), interromperCadeia)}
      </div>`
    : nothing

const head = (floats: boolean) => {
  const expand = (event: Event) => {
    if (!floats || (event.target as Element).closest('button')) return
    concierge.floats = false
    focusField()
  }
  return html`<header class="row" @click=${expand}>
    ${icon('sparkles')}<h2 class="grow cut">Concierge</h2>
    ${wordButton(t('Nova conversa'), novaConversa, 'small quiet', 'plus', { title: t('Nova conversa') })}
    ${closeButton()}
  </header>`
}

const conversationColumn = (talk: Talk) =>
  html`<div class="flow">${conciergeLines(talk)} ${form(talk)} ${vaultWarning()}</div>`

/** The concierge as a dialog, which blocks the rest of the page. */
const dialogView = (talk: Talk) =>
  overlay({
    id: 'concOverlay',
    label: 'Concierge',
    leave: () => concierge.isShown && fecharConcierge(),
    content: talk.lines.length
      ? html`<div class="conc">${head(false)} ${sidebar(talk)} ${status(talk)} ${conversationColumn(talk)}</div>`
      : startView(talk),
  })

const cornerView = (talk: Talk) =>
  html`<section class="conc floats" role="dialog" aria-label="Concierge">${head(true)} ${status(talk)} ${conversationColumn(talk)}</section>`

/** Draws the concierge if it is shown in this place: its corner, or the middle. */
const viewAt = (isCorner: boolean, draw: (talk: Talk) => unknown) => () => {
  const { talk, isShown, floats } = concierge
  return isShown && state.currentUser && isCorner === (floats && !!talk.lines.length) ? draw(talk) : nothing
}

frame.float.add({ name: 'concierge', order: 80, view: viewAt(false, dialogView) })
frame.beside.add({ name: 'concierge', view: viewAt(true, cornerView) })

addEventListener('keydown', event => {
  const { isShown, floats } = concierge
  if (event.key !== 'Escape' || !isShown || !floats || event.defaultPrevented) return
  if (!document.querySelector('dialog[open]')) fecharConcierge()
})

addAccountHooks({ name: 'concierge', order: 60, end: () => concierge.talk.end.abort() })
