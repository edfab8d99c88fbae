import './composer.css'
import { live } from 'lit-html/directives/live.js'
import { icon } from '../kernel/icon'
import { html, redraw } from '../kernel/markup'
import { pieces } from '../kernel/table'
import { codePlaces } from './places'
import type { CodeProjectState } from './project'
import { sendCode } from './turn'

const send = (project: CodeProjectState) => {
  const text = project.texto.trim()
  if (!text || !project.sessionId) return
  project.texto = ''
  void sendCode(project, text)
}

const codePromptKey = (event: KeyboardEvent, project: CodeProjectState) => {
  // The Enter that takes over a suggestion of the input method is not ours.
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing || event.keyCode === 229) return
  event.preventDefault()
  send(project)
}

/** Where the person says what they need. */
export const composer = (project: CodeProjectState) => html`<div class="prompt-place">
  <div class="prompt">
    <div class="prompt-text">
      <div class="prompt-highlight" dir="auto" aria-hidden="true">${project.texto}\u200b</div>
      <textarea
        id="codePrompt"
        rows="1"
        dir="auto"
        placeholder="Diga o que precisa nesta pasta…"
        aria-label="Diga o que precisa nesta pasta…"
        ?disabled=${!project.sessionId}
        .value=${live(project.texto)}
        @input=${({ target }: Event) => {
          project.texto = (target as HTMLTextAreaElement).value
          redraw()
        }}
        @keydown=${(event: KeyboardEvent) => codePromptKey(event, project)}
      ></textarea>
    </div>
    <div class="row">
      <div class="chips">${pieces(codePlaces.chips)}</div>
      <span class="grow"></span>
      <button
        class="send"
        id="codeSendBtn"
        title="Enviar"
        aria-label="Enviar"
        ?disabled=${!project.sessionId || !project.texto.trim()}
        @click=${() => send(project)}
      >${icon('arrow-up')}</button>
    </div>
  </div>
  ${pieces(codePlaces.foot)}
</div>`
