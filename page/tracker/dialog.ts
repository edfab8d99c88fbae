import './dialog.css'
import { messageText } from '../chat/transcript'
import { openDialog, showAlert } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { longText } from '../kernel/long-text'
import { html, redraw } from '../kernel/markup'
import { ownState } from '../kernel/state'
import { type ChatMessage, isPrompt } from '../threads/message'
import { parseLocaleDateMs, type Thread } from '../threads/thread'
import { type Step, trackerKindMeta, trackerParseSteps } from './steps'

/** Whether the dialog shows the reasoning as plain text. */
const shown = ownState('tracker', () => ({ raw: false }))

const toggleTrackerRaw = () => {
  shown.raw = !shown.raw
  redraw()
}

/** The files of the prompt, or else the readable files that the thread had at that time. */
const trackerAttachmentsInfo = (thread: Thread, question?: ChatMessage) => {
  const askedAt = question?.ts ?? Number.POSITIVE_INFINITY
  const files = question?.attachedFiles?.length
    ? question.attachedFiles
    : thread.attachments.filter(
        ({ date, generated, extractError }) => !generated && !extractError && !(parseLocaleDateMs(date) > askedAt),
      )
  if (!files.length) return ''
  return html`<div class="row files"><span>Arquivos usados:</span>
    ${files.slice(0, 5).map(({ name }) => html`<span class="chip">${icon('paperclip')}${name || t('arquivo')}</span>`)}
  </div>`
}

const MAX_QUESTION_CHARS = 140

const questionNode = (thread: Thread, question?: ChatMessage) => {
  const files = trackerAttachmentsInfo(thread, question)
  if (!question && !files) return ''
  const text = question ? messageText(question) : ''
  return html`<li style="--kind: #1a8a4f">
    <div class="row head"><span class="badge">${icon('circle-help')}</span><strong>Pergunta</strong></div>
    <p>${text.slice(0, MAX_QUESTION_CHARS)}${text.length > MAX_QUESTION_CHARS ? '…' : ''}</p>
    ${files}
  </li>`
}

const node = ({ text, kind }: Step, at: number) => {
  const { colour, icon: sign, label } = trackerKindMeta(kind)
  return html`<li style="--kind: ${colour}">
    <div class="row head"><span class="badge">${icon(sign)}</span><strong>${t(label)}</strong><small>#${at + 1}</small></div>
    <p>${text}</p>
  </li>`
}

/** Shows a reply's reasoning step by step, in a dialog. */
export const openTrackerView = (message: ChatMessage, thread: Thread) => {
  const { reasoning } = message
  if (!reasoning) return void showAlert(t('Sem raciocínio registrado para esta resposta.'))
  const steps = trackerParseSteps(reasoning)
  const { messages } = thread
  const question = messages.slice(0, messages.indexOf(message)).findLast(isPrompt)
  openDialog({
    title: t('Tracker — caminho do raciocínio'),
    look: 'wide tracker',
    body: () => html`<div class="row">
        <p class="muted grow">Como a IA chegou à resposta, passo a passo.</p>
        <button class="btn small" aria-pressed=${shown.raw} @click=${toggleTrackerRaw}>Ver texto puro</button>
      </div>
      ${
        shown.raw
          ? html`<pre>${longText(reasoning)}</pre>`
          : steps.length
            ? html`<ol>${questionNode(thread, question)} ${steps.map(node)}</ol>`
            : html`<p>Não foi possível estruturar o raciocínio.</p>`
      }`,
  })
}
