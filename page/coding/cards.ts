import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { askEngine } from './engine'
import { isOpen, type PermissionCard, type QuestionCard } from './message'
import type { CodeProjectState } from './project'
import { codeRenderStatus } from './status'

type Reply = 'once' | 'always' | 'reject'

const REPLIES: Record<Reply, string> = { once: 'Permitir uma vez', always: 'Sempre', reject: 'Recusar' }

/** Sends an answer of the person's to the engine. Until it has that, the card stays open. */
const send = async (project: CodeProjectState, answer: () => Promise<unknown>, failure: string, done: () => void) => {
  try {
    await answer()
    done()
  } catch (error) {
    codeRenderStatus(t(failure) + (error as Error).message, 'erro', project)
  }
  redraw()
}

export const codeResponderPermissao = (project: CodeProjectState, card: PermissionCard, reply: Reply) => {
  const { id: request, sessionID: id } = card.pedido
  return send(
    project,
    () => askEngine('POST /api/session/{id}/permission/{request}/reply', { id, request }, { reply }),
    'Não consegui responder a permissão: ',
    () => {
      card.respondida = reply
    },
  )
}

/** What is asked, and what it is about on a line of its own. */
const askedOf = ({ words, title, action, resources }: PermissionCard['pedido']) => {
  const { alvo, ...values } = words?.values ?? {}
  if (alvo === undefined) return [words ? t(words.text, values) : title || action, resources.join(', ')]
  return [t(words.text, { ...values, alvo: '' }).replace(/[\s:：]+$/, ''), `${alvo}`]
}

const answered = (text: string) => html`<p class="answered"><span>Você respondeu:</span> ${text}</p>`

const closing = (card: PermissionCard | QuestionCard, text: () => string) =>
  card.expirou ? html`<p class="answered">O turno terminou antes da resposta.</p>` : answered(text())

export const permissionCard = (project: CodeProjectState, card: PermissionCard) => {
  const [title, target] = askedOf(card.pedido)
  const button = (reply: Reply, look = '') =>
    html`<button class="btn small ${look}" @click=${() => codeResponderPermissao(project, card, reply)}>${t(REPLIES[reply])}</button>`
  return html`<section class="chat-card ${isOpen(card) ? 'asks-you' : ''}">
    <header>${icon('shield')}<strong>${title}</strong></header>
    <div class="chat-card-body">
      ${target ? html`<pre>${target}</pre>` : nothing}
      ${isOpen(card) ? nothing : closing(card, () => (card.respondida === 'auto' ? t('aprovado (auto)') : t(REPLIES[card.respondida!])))}
    </div>
    ${isOpen(card) ? html`<footer>${button('once', 'go')} ${button('always')} ${button('reject', 'quiet')}</footer>` : nothing}
  </section>`
}

const choose = (card: QuestionCard, at: number, chosen: string[]) => {
  card.escolhas = card.escolhas.with(at, chosen)
  redraw()
}

const toggled = ({ pedido, escolhas }: QuestionCard, at: number, label: string) => {
  const chosen = escolhas[at]
  if (chosen.includes(label)) return chosen.filter(one => one !== label)
  return pedido.questions[at].multiple ? [...chosen, label] : [label]
}

const codeResponderPergunta = (project: CodeProjectState, card: QuestionCard) => {
  const { id: request, sessionID: id } = card.pedido
  const answers = card.escolhas
  if (answers.some(chosen => !chosen.length)) {
    return codeRenderStatus(t('Responda todas as perguntas antes de enviar.'), 'erro', project)
  }
  return send(
    project,
    () => askEngine('POST /api/session/{id}/question/{request}/reply', { id, request }, { answers }),
    'Não consegui responder: ',
    () => {
      card.respondida = answers.map(chosen => chosen.join(', ')).join(' · ')
    },
  )
}

const codeRejeitarPergunta = (project: CodeProjectState, card: QuestionCard) => {
  const { id: request, sessionID: id } = card.pedido
  return send(
    project,
    () => askEngine('POST /api/session/{id}/question/{request}/reject', { id, request }, {}),
    'Não consegui recusar: ',
    () => {
      card.respondida = ''
    },
  )
}

const question = (card: QuestionCard, at: number) => {
  const { header, question, options, multiple, custom } = card.pedido.questions[at]
  const chosen = card.escolhas[at]
  const own = chosen.find(one => !options.some(({ label }) => label === one)) ?? ''
  return html`
    ${header ? html`<h4>${header}</h4>` : nothing}
    <p>${question}</p>
    ${multiple ? html`<p class="faint">Pode marcar mais de uma.</p>` : nothing}
    ${options.map(
      ({ label, description }) => html`<button
        class="option ${chosen.includes(label) ? 'on' : ''}"
        aria-pressed=${chosen.includes(label)}
        @click=${() => choose(card, at, toggled(card, at, label))}
      ><strong>${label}</strong>${description ? html`<small>${description}</small>` : nothing}</button>`,
    )}
    ${
      custom
        ? html`<input
            class="field"
            placeholder="ou escreva sua resposta…"
            aria-label=${question}
            .value=${own}
            @input=${({ target }: Event) => {
              const text = (target as HTMLInputElement).value
              choose(card, at, text.trim() ? [text] : [])
            }}
          />`
        : nothing
    }`
}

export const questionCard = (project: CodeProjectState, card: QuestionCard) =>
  isOpen(card)
    ? html`<section class="chat-card asks-you">
        <header>${icon('circle-help')}<strong>O agente precisa de uma decisão sua</strong></header>
        <div class="chat-card-body">${card.pedido.questions.map((_, at) => question(card, at))}</div>
        <footer>
          <button class="btn small go" @click=${() => codeResponderPergunta(project, card)}>Responder</button>
          <button class="btn small quiet" @click=${() => codeRejeitarPergunta(project, card)}>Deixar ele decidir</button>
        </footer>
      </section>`
    : html`<section class="chat-card">
        <header>${icon('circle-help')}<strong>Pergunta do agente</strong></header>
        <div class="chat-card-body">
          <p>${card.pedido.questions.map(one => one.question).join(' ')}</p>
          ${closing(card, () => card.respondida || t('recusada'))}
        </div>
      </section>`
