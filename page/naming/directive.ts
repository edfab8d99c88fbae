import './directive.css'
import { mergeText } from '../../common/concurrent-edits'
import { SUMMARY_CHARS } from '../../common/side-jobs'
import { appendOnce } from '../chat/prompt'
import { now } from '../kernel/clock'
import { openDialog } from '../kernel/dialog'
import { fmtDateTime, t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { formButtons } from '../kernel/work'
import { saveThread } from '../threads/store'
import type { Thread, ThreadSummary } from '../threads/thread'
import { handwritten } from './summary'

/** The text of a form that has a single text area. */
const formText = (event: Event) => (event.currentTarget as Element).querySelector('textarea')!.value.trim()

const directiveOf = ({ directive, userContext }: Thread) => directive ?? userContext?.context ?? ''

/** `from` is the text that the person edited. If it has changed meanwhile, both versions are kept. */
const saveDirective = (thread: Thread, text: string, from: string) => {
  const context = mergeText(directiveOf(thread), text, from)
  thread.directive = context
  thread.userContext = { name: thread.userContext?.name || state.currentUser?.name || '', context }
  void saveThread(thread)
  coopToast(t('Instrução da thread salva.'))
}

/**
 * Stores a summary that the person edited. It covers what `before` did, even if a model has extended that meanwhile. If the
 * person has also written one in another window or on another device since then, both texts are kept.
 */
const saveSummary = (thread: Thread, text: string, before?: ThreadSummary) => {
  const [other, known] = [thread.autoResumo, before].map(summary => summary && handwritten(summary))
  const isKnown = !other || other.texto === known?.texto
  const texto = isKnown ? text : mergeText(other.texto, text, before?.texto ?? '')
  // Without the earlier states: going back to one would lose the person's text.
  const { earlier, ...latest } = (isKnown ? before : other) ?? {}
  thread.autoResumo = { ...latest, texto, em: now(), manual: true }
  void saveThread(thread)
  coopToast(t('Resumo da thread salvo.'))
}

/** Opens an editor for a thread's summary, which is what the model remembers of it. */
const abrirResumoExpandido = (thread: Thread) => {
  const before = thread.autoResumo
  const save = (event: Event) => {
    const text = formText(event).slice(0, SUMMARY_CHARS)
    if (!text) return
    saveSummary(thread, text, before)
    close()
  }
  const close = openDialog({
    title: t('Resumo automático da conversa'),
    look: 'wide summary-editor',
    body: () => html`<p class="muted">Edite à vontade: este texto é a memória da thread que a IA recebe no prompt.</p>
      <form id="summaryEditor" @submit=${save}>
        <textarea class="field" autofocus maxlength=${SUMMARY_CHARS} aria-label="Resumo automático da conversa" .defaultValue=${before?.texto ?? ''}></textarea>
      </form>`,
    footer: () => formButtons(() => close(), 'summaryEditor', t('Salvar resumo')),
  })
}

const summary = (thread: Thread) => {
  const { texto, em } = thread.autoResumo ?? {}
  return html`<section>
    <h3>Resumo automático da conversa ${em ? html`<small>· ${t('atualizado em')} ${fmtDateTime(em)}</small>` : ''}</h3>
    <div class="minor summary-text" tabindex="0">${
      texto ?? t('Nada ainda — o resumo é gerado sozinho conforme a conversa cresce.')
    }</div>
    <div class="row">
      <p class="faint grow">Gerado e atualizado pela plataforma conforme a thread cresce — expanda para ver tudo e editar.</p>
      <button class="btn small" @click=${() => abrirResumoExpandido(thread)}>Expandir</button>
    </div>
  </section>`
}

/** Opens the dialog for what the model should know and do in a thread: the person's instruction, and the summary. */
export const openThreadContextModal = (thread: Thread) => {
  const text = directiveOf(thread)
  const useProfileContextInThread = () => {
    const area = document.querySelector<HTMLTextAreaElement>('#threadDirective textarea')!
    const context = state.currentUser?.context?.trim() ?? ''
    if (!area.value.includes(context)) area.value = appendOnce(area.value, context)
    area.focus()
  }
  const save = (event: Event) => {
    saveDirective(thread, formText(event), text)
    close()
  }
  const close = openDialog({
    title: t('Instrução desta thread'),
    look: 'directive',
    body: () => html`<p class="muted">O que a IA deve seguir sempre nesta conversa — vale só aqui, não altera o seu perfil.</p>
      <form id="threadDirective" @submit=${save}>
        <label><span>Instrução para esta thread</span>
          <textarea
            class="field"
            rows="5"
            autofocus
            placeholder="Ex.: Responder em tópicos curtos; tratar como reunião com cliente; priorizar prazos."
            .defaultValue=${text}
          ></textarea>
        </label>
      </form>
      <button class="btn small" @click=${useProfileContextInThread}>Usar meu contexto de perfil</button>
      ${summary(thread)}`,
    footer: () => formButtons(() => close(), 'threadDirective', t('Salvar instrução')),
  })
}
