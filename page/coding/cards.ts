import { diffCounts } from '../../common/diff'
import { revealAll, revealHidden } from '../../common/text'
import { diffView } from '../content/change'
import { type IconName, icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { longText } from '../kernel/long-text'
import { html, nothing, redraw } from '../kernel/markup'
import { answerPermission, answerQuestion } from './answers'
import { focusPrompt } from './composer'
import { isOpen, type PermissionCard, type QuestionCard } from './message'
import type { CodeProjectState } from './project'
import { showReady } from './session'
import { codeRenderStatus, showFailure } from './status'
import { canBeTrusted, trustTool } from './trust'

type Reply = 'once' | 'always' | 'reject'

const REPLIES: Record<Reply, string> = { once: 'Permitir uma vez', always: 'Sempre', reject: 'Recusar' }

/** Removes an error from the status line, since it may be about an earlier answer. */
const clearError = (project: CodeProjectState) => project.status.tone === 'erro' && showReady(project)

/** Sends an answer. The card stays open until the engine has it; then the focus returns to the prompt box. */
const sendAnswer = async (project: CodeProjectState, answer: Promise<unknown>, failure: string, onSent: () => void) => {
  try {
    await answer
    onSent()
    project.ultimoEvento = Date.now()
    clearError(project)
    focusPrompt()
  } catch (error) {
    showFailure(error as Error, project, failure)
  }
  redraw()
}

const codeResponderPermissao = (project: CodeProjectState, card: PermissionCard, reply: Reply) =>
  sendAnswer(project, answerPermission(card, reply), 'Não consegui responder a permissão: ', () => {
    card.respondida = reply
  })

/** Approves this call of an MCP tool, and all further ones in this folder. */
const codeAprovarSessao = (project: CodeProjectState, card: PermissionCard) => {
  trustTool(project, card.pedido)
  return codeResponderPermissao(project, card, 'once')
}

/** What the agent asks for, split into a title and a target, such as a path or a command. */
const titleAndTarget = ({ words, title, action, resources, given }: PermissionCard['pedido']) => {
  const { alvo, ...values } = words?.values ?? {}
  if (alvo === undefined) {
    const text = words ? t(words.text, values) : title || action || t('O agente quer executar uma ação')
    return [text, given ?? resources.join(', ')]
  }
  return [t(words.text, { ...values, alvo: '' }).replace(/[\s:：]+$/, ''), `${alvo}`]
}

/** What a card asks of the person, in one sentence. */
export const cardSummary = (card: PermissionCard | QuestionCard) => {
  const parts = card.tipo === 'permissao' ? titleAndTarget(card.pedido) : [card.pedido.questions[0].question]
  const pedido = revealHidden(parts.filter(Boolean).join(': ')).replace(/\s+/g, ' ')
  return t('O agente espera por você: {pedido}', { pedido: pedido.length > 160 ? `${pedido.slice(0, 160)}…` : pedido })
}

/** The numbers of added and deleted lines. */
export const changeCounts = (plus: number, minus: number) =>
  html`<span class="count"><i class="says-good">+${plus}</i> <i class="says-bad">−${minus}</i></span>`

const answered = (text: string) => html`<span>Você respondeu:</span> <b>${text}</b>`
const expired = () => html`<span>O turno terminou antes da resposta.</span>`

/** A card that was answered or has expired, as a single line. */
const closedCard = (picture: IconName, title: string, subject: unknown, outcome: unknown) =>
  html`<div class="minor row settled">
    ${icon(picture)}<b>${title}</b>${subject}
    <span class="end">${outcome}</span>
  </div>`

const permissionEnd = ({ respondida }: PermissionCard) => {
  if (!respondida) return expired()
  if (respondida === 'acesso') return html`<span>Recusado: o agente não pode mais fazer isto.</span>`
  return answered(respondida === 'auto' ? t('aprovado (auto)') : t(REPLIES[respondida]))
}

/** How far "always" would go. If the request doesn't offer it: why the agent has to ask anyway. */
const alwaysNote = ({ always, change, given }: PermissionCard['pedido']) =>
  always
    ? t('“Sempre” deixa o agente {fazer} até o fim desta sessão, sem perguntar.', {
        fazer: t(always.text, always.values),
      })
    : change !== undefined
      ? t('O Git pode rodar o que este arquivo diz. Por isso o agente pergunta mesmo assim.')
      : given !== undefined
        ? t('Não se sabe ao certo qual ferramenta é esta. Por isso o agente pergunta a cada vez.')
        : t('Isto alcança algo fora da pasta do projeto. Por isso o agente pergunta mesmo assim.')

export const permissionCard = (project: CodeProjectState, card: PermissionCard) => {
  const [title, target] = titleAndTarget(card.pedido)
  if (!isOpen(card)) {
    const visible = revealHidden(target)
    return closedCard(
      'shield',
      title,
      visible ? html`<code class="cut" title=${visible}>${visible}</code>` : nothing,
      permissionEnd(card),
    )
  }
  const { change, always, source } = card.pedido
  const isForFolder = canBeTrusted(source)
  const note = alwaysNote(card.pedido)
  const button = (reply: Reply, look = '', about?: string) =>
    wordButton(t(REPLIES[reply]), () => codeResponderPermissao(project, card, reply), `small ${look}`, '', { about })
  return html`<section class="chat-card asks-you">
    <header>${icon('shield')}<strong>${title}</strong>${change ? changeCounts(...diffCounts(change)) : nothing}</header>
    <div class="chat-card-body">
      ${target ? html`<pre>${longText(revealAll(target))}</pre>` : nothing}
      ${change ? diffView(change) : nothing}
    </div>
    ${
      // On a colleague's project, only the colleague can answer.
      !project.suggestToHost
        ? html`<footer>
            ${button('once', 'go')} ${always ? button('always', '', note) : nothing}
            ${
              isForFolder
                ? wordButton(t('Aprovar p/ esta pasta'), () => codeAprovarSessao(project, card), 'small', '', {
                    title: t('Aprova esta chamada e as próximas desta ferramenta nesta pasta'),
                  })
                : nothing
            }
            ${button('reject', 'quiet')}
            <p class="minor reach">
              ${note}
              ${isForFolder ? html`<span>“Aprovar p/ esta pasta” vale também nas próximas sessões.</span>` : nothing}
            </p>
          </footer>`
        : nothing
    }
  </section>`
}

const isAnswered = ({ escolhas }: QuestionCard) => escolhas.every(chosen => chosen.length)

const choose = (project: CodeProjectState, card: QuestionCard, at: number, chosen: string[], written = '') => {
  card.escolhas = card.escolhas.with(at, chosen)
  card.escritas = card.escritas.with(at, written)
  if (isAnswered(card)) clearError(project)
  redraw()
}

const codeAlternarOpcao = (project: CodeProjectState, card: QuestionCard, at: number, label: string) => {
  const chosen = card.escolhas[at]
  const others = chosen.filter(one => one !== label)
  const wasChosen = others.length < chosen.length
  choose(project, card, at, wasChosen ? others : card.pedido.questions[at].multiple ? [...chosen, label] : [label])
}

const codeResponderPergunta = (project: CodeProjectState, card: QuestionCard) => {
  const { escolhas } = card
  if (!isAnswered(card)) {
    return codeRenderStatus('Responda todas as perguntas antes de enviar.', 'erro', project)
  }
  return sendAnswer(project, answerQuestion(card, escolhas), 'Não consegui responder: ', () => {
    card.respondida = escolhas.map(chosen => chosen.join(', ')).join(' · ')
  })
}

const codeRejeitarPergunta = (project: CodeProjectState, card: QuestionCard) =>
  sendAnswer(project, answerQuestion(card, null), 'Não consegui recusar: ', () => {
    card.respondida = ''
  })

/** The header that our own engine gives to every question. It isn't shown, since the card's title already says as much. */
const OWN_HEADER = 'Pergunta do agente'

const question = (project: CodeProjectState, card: QuestionCard, at: number) => {
  const { questions } = card.pedido
  const { header, question, options, multiple, custom } = questions[at]
  const chosen = card.escolhas[at]
  return html`
    ${header && header !== OWN_HEADER ? html`<h4 class="fine">${header}</h4>` : nothing}
    <p>${question}</p>
    ${multiple ? html`<p class="faint">Pode marcar mais de uma.</p>` : nothing}
    ${options.map(
      ({ label, description }) => html`<button
        class="soft option ${chosen.includes(label) ? 'on' : ''}"
        aria-pressed=${chosen.includes(label)}
        @click=${() => codeAlternarOpcao(project, card, at, label)}
      ><strong>${label}</strong>${description ? html`<small class="minor">${description}</small>` : nothing}</button>`,
    )}
    ${
      custom
        ? html`<input
            class="field"
            placeholder="ou escreva sua resposta…"
            aria-label=${question}
            .value=${card.escritas[at]}
            @input=${({ target }: Event) => {
              const text = (target as HTMLInputElement).value
              choose(project, card, at, text ? [text] : [], text)
            }}
            @keydown=${(event: KeyboardEvent) =>
              event.key === 'Enter' && !event.isComposing && codeResponderPergunta(project, card)}
          />`
        : nothing
    }`
}

export const questionCard = (project: CodeProjectState, card: QuestionCard) => {
  if (isOpen(card)) {
    return html`<section class="chat-card asks-you">
      <header>${icon('circle-help')}<strong>O agente precisa de uma decisão sua</strong></header>
      <div class="chat-card-body" ?inert=${!!project.suggestToHost}>${card.pedido.questions.map((_, at) => question(project, card, at))}</div>
      ${
        project.suggestToHost
          ? nothing
          : html`<footer>
              ${wordButton(t('Responder'), () => codeResponderPergunta(project, card), 'small go')}
              ${wordButton(t('Deixar ele decidir'), () => codeRejeitarPergunta(project, card), 'small quiet')}
            </footer>`
      }
    </section>`
  }
  const text = card.pedido.questions.map(({ question }) => question).join(' · ')
  const end = card.respondida === undefined ? expired() : answered(card.respondida || t('recusada'))
  return closedCard('circle-help', t('Pergunta do agente'), html`<span class="cut" title=${text}>${text}</span>`, end)
}
