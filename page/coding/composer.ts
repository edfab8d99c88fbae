import './composer.css'
import { appendOnce, type FillPrompt } from '../chat/prompt'
import { focusUnlessTyping, refocusField } from '../kernel/focus'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { newMenu } from '../kernel/menu'
import { ownState } from '../kernel/state'
import { focusTextBox, textBox } from '../kernel/text-box'
import { agentChips } from './agent'
import { type CodeProjectState, isBusy, returnToPrompt } from './project'
import { codeIniciarSessao } from './session'
import { statsLine } from './trajectory'
import { queuePrompt, sendNext, steer } from './turn'

/** Whether the agent is asked to weigh a text that interrupts it, instead of simply following it. */
const moduleState = ownState('codeComposer', () => ({ codeSteerInteligente: true }))

const promptBox = () => document.getElementById('codePrompt') as HTMLTextAreaElement | null
export const focusPrompt = () => redraw(() => focusUnlessTyping(promptBox()))

/** Puts a text into the prompt box. The text that was there becomes a draft. */
export const setPromptText = (project: CodeProjectState, text: string) => {
  const oldText = project.texto
  project.texto = text
  returnToPrompt(project, oldText)
  focusPrompt()
}

/** Lets buttons in the agent's answers add a text to the prompt box. */
export const addToPrompt =
  (project: CodeProjectState): FillPrompt =>
  text => {
    project.texto = appendOnce(project.texto, text)
    focusPrompt()
  }

/** Empties the prompt box, and returns its text. */
const takeText = (project: CodeProjectState) => {
  const text = project.texto.trim()
  project.texto = ''
  return text
}

/** Whether there is something to send: a text, or a queue that has stopped after a failure. */
const canSend = (project: CodeProjectState) => !!project.texto.trim() || (!isBusy(project) && project.fila.length > 0)

const codeEnviar = async (project: CodeProjectState) => {
  if (!canSend(project)) return
  // Without a session, the text stays in the box.
  if (!project.suggestToHost && !project.sessionId && !(await codeIniciarSessao(project))) return
  project.lista?.followEnd()
  if (!project.texto.trim()) return void sendNext(project)
  const text = takeText(project)
  if (!project.suggestToHost) return void queuePrompt(project, text)
  project.suggestToHost(text)
  project.mensagens.push({ tipo: 'pedido', texto: text })
  redraw()
}

const codeFilaRemover = (project: CodeProjectState) => {
  const last = project.fila.pop()
  redraw()
  return last
}

const codeFilaEditar = (project: CodeProjectState) => setPromptText(project, codeFilaRemover(project)!.shown)

/** The last prompt of the queue, on the upper edge of the prompt box. */
const queue = (project: CodeProjectState) => {
  const { length } = project.fila
  if (!length) return nothing
  return html`<div class="minor row queue" id="codeFilaPreview">
    ${icon('corner-down-right')}<b>${t('{n} na fila', { n: length })}</b><span class="grow cut">${project.fila.at(-1)!.shown}</span>
    ${iconButton('pencil', t('Editar mensagem na fila'), () => codeFilaEditar(project))}
    ${iconButton('x', t('Remover da fila'), () => codeFilaRemover(project))}
  </div>`
}

/** An unsent text that was put aside, above the prompt box. */
const draft = (project: CodeProjectState, text: string, at: number) => html`<div class="minor row queue">
  ${icon('file-pen')}<b>Rascunho</b><span class="grow cut">${text}</span>
  ${iconButton('pencil', t('Continuar este rascunho'), () => setPromptText(project, project.rascunhos.splice(at, 1)[0]))}
</div>`

const menu = newMenu('#codeEnvioMenu')

const codeAlternarSteerInteligente = (project: CodeProjectState) => {
  const isOn = (moduleState.codeSteerInteligente = !moduleState.codeSteerInteligente)
  menu.toggle(false)
  const texto = isOn
    ? 'Steer inteligente ativado — o agente vai avaliar a prioridade da mensagem.'
    : 'Steer direto ativado — a mensagem será enviada imediatamente.'
  project.mensagens.push({ tipo: 'aviso', texto })
  redraw()
}

/** The button that interrupts the agent, with its options. It shows while prompts wait in the queue. */
const steerButton = (project: CodeProjectState) =>
  isBusy(project) && project.fila.length
    ? html`<button
          class="btn small"
          id="codeSteerBtn"
          title="Interromper agente e enviar agora"
          @click=${() => {
            project.lista?.followEnd()
            void steer(project, takeText(project), moduleState.codeSteerInteligente)
          }}
        >Steer</button>
        <div class="envio" id="codeEnvioMenu">
          ${iconButton('ellipsis', t('Opções'), () => menu.toggle(), { expanded: menu.open })}
          ${
            menu.open
              ? html`<div class="menu">
                  <button
                    role="menuitemcheckbox"
                    aria-checked=${moduleState.codeSteerInteligente}
                    @click=${() => codeAlternarSteerInteligente(project)}
                  >
                    <i class="check">${moduleState.codeSteerInteligente ? icon('check') : nothing}</i><span>Steer inteligente</span>
                  </button>
                </div>`
              : nothing
          }
        </div>`
    : nothing

export const composer = (project: CodeProjectState) => html`<div class="prompt-place">
    ${project.rascunhos.map((text, at) => draft(project, text, at))} ${queue(project)}
    <div class="prompt" @click=${focusTextBox}>
      ${textBox({
        id: 'codePrompt',
        text: project.texto,
        typed: text => {
          project.texto = text
        },
        send: () => void codeEnviar(project),
        hint: project.suggestToHost ? t('Sugerir ao anfitrião…') : t('Diga o que precisa nesta pasta…'),
      })}
      <div class="row">
        <div class="chips">${agentChips(project)}</div>
        <span class="grow"></span>
        ${steerButton(project)}
        <button
          class="send"
          id="codeSendBtn"
          title="Enviar"
          aria-label="Enviar"
          ?disabled=${!canSend(project)}
          @click=${() => {
            refocusField(promptBox())
            void codeEnviar(project)
          }}
        >${icon('arrow-up')}</button>
      </div>
    </div>
    ${statsLine(project)}
  </div>`
