import { ref } from 'lit-html/directives/ref.js'
import type { ConciergeImage } from '../../common/concierge'
import { revealAll } from '../../common/text'
import { showText } from '../chat/growing-text'
import { newList } from '../chat/list'
import { typingDots } from '../chat/progress'
import { fillPrompt } from '../chat/prompt'
import { icon, spinner, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import type { Thread } from '../threads/thread'
import { ACOES } from './catalogue'
import { aimOf, needsClick, undoAction } from './perform'
import { allowActions, clickAction, enviarConcierge, tryAgain } from './send'
import { type ActionCard, type Answer, addNotice, concierge, type Gallery, type Line, type Talk } from './talk'
import { enviarImagemParaThread } from './web-actions'

/** Who else a message in this thread reaches: the people in its room, and tools. */
const otherReaders = (thread: Thread) => {
  const { coop } = services
  const people = coop?.coopIsActive(thread)
    ? coop.coopParticipants().filter(({ id }) => id !== state.coopSession?.selfId)
    : []
  const names = people.map(({ name }) => name).join(', ')
  return [
    coop?.coopIsActive(thread) &&
      (names ? t('Lido também por: {nomes}', { nomes: names }) : t('Quem entrar na sala lê também')),
    thread.mcpAgentOn && t('A IA desta thread pode usar ferramentas'),
  ].filter(Boolean)
}

/** The thread in which an action would happen, and who else it reaches there; empty for actions outside of threads. */
const threadAndReaders = (card: ActionCard): string => {
  const { thread } = aimOf(card)
  if (!thread || !ACOES[card.id].run.isInThread) return ''
  return [t('Na thread "{titulo}"', { titulo: thread.title }), ...otherReaders(thread)].join(' · ')
}

/** The details of an action that waits for a click: where it would happen, and all of what. Either may be empty. */
const detailsOf = (card: ActionCard) => {
  const { sub, whole = sub } = ACOES[card.id]
  return [threadAndReaders(card), revealAll(whole?.(card.args, aimOf(card).thread) ?? '')]
}

const details = (card: ActionCard) => {
  const [place, text] = detailsOf(card)
  return html`${place ? html`<small>${place}</small>` : nothing}${text ? html`<p dir="auto">${text}</p>` : nothing}`
}

const HELD_BECAUSE = 'Espera por você: o Concierge leu textos que você não escreveu, e eles podem ter pedido isto.'

/** What screen readers say with an action's button. */
const spokenDetails = (card: ActionCard) =>
  [card.heldRequest && t(HELD_BECAUSE), ...detailsOf(card)].filter(Boolean).join('\n\n')

/** The arguments of an action in one line. */
export const summaryOf = ({ id, args }: ActionCard, longest: number) => (ACOES[id].sub?.(args) ?? '').slice(0, longest)

const awaitsClick = (card: ActionCard) => card.status === 'proposta' && needsClick(card, concierge.talk)

/** A card's state, or its button. If several cards wait, the highlighted button is not theirs but the one for all of them. */
const stateOf = (card: ActionCard, isAlone: boolean) => {
  if (card.status === 'rodando' || card.isAllowed) return html`<span class="row runs">${spinner()}Executando</span>`
  if (card.status !== 'feita') {
    const about = awaitsClick(card) ? spokenDetails(card) : undefined
    return wordButton(t('Executar'), () => clickAction(card), `small ${isAlone ? 'go' : ''}`, '', { about })
  }
  if (card.isIncomplete) return nothing
  const canUndo = !!card.undo && card.afterOthers
  return html`<span class="row ok ${canUndo ? 'brief' : ''}">${icon('check')}<span>Concluído</span></span>
    ${canUndo ? wordButton(t('Desfazer'), () => undoAction(card), 'small') : nothing}`
}

const cardAcao = (card: ActionCard, isAlone: boolean) => {
  const { icone, rotulo } = ACOES[card.id]
  const isWaiting = awaitsClick(card)
  const summary = isWaiting ? '' : summaryOf(card, 90)
  const reason = card.status === 'proposta' && card.reason
  return html`<section class="row act ${isWaiting ? 'asks' : ''}" aria-label=${t(rotulo)} title=${summary || nothing}>
    ${icon(icone)}
    <div class="grow">
      ${t(rotulo)}${summary ? html`<small>${summary}</small>` : nothing}${isWaiting ? details(card) : nothing}
      ${card.nota ? html`<small class=${card.isIncomplete ? 'failed' : ''}>${card.nota}</small>` : nothing}
      ${reason ? html`<small class="failed">${reason}</small>` : nothing}
    </div>
    ${stateOf(card, isAlone)}
  </section>`
}

/** Says below the cards why their actions wait, and has a button to run them all. */
const question = (cards: ActionCard[]) =>
  cards.length
    ? html`<div class="minor row why">
        <span class="grow">${t(HELD_BECAUSE)}</span>
        ${cards.length > 1 ? wordButton(t('Executar tudo'), () => allowActions(cards), 'small go', '', { about: t(HELD_BECAUSE) }) : nothing}
      </div>`
    : nothing

const failureNotice = (answer: Answer) => html`<div class="row trouble">
  ${icon('circle-alert')}
  <span class="grow">Não consegui falar com o assistente. Tente novamente.${answer.failure ? html`<small>${answer.failure}</small>` : nothing}</span>
  ${answer.again ? wordButton(t('Tentar novamente'), () => tryAgain(answer), 'small') : nothing}
</div>`

const answerView = (answer: Answer) => {
  if (answer.failure !== undefined) return failureNotice(answer)
  const held = answer.actions.filter(card => card.heldRequest && !card.isAllowed && awaitsClick(card))
  return html`<div class="said prose" role="article" aria-label="Concierge" ${ref(host => showText(host, 'content', answer))}></div>
    ${answer.isStreaming && !answer.content ? typingDots() : nothing} ${answer.actions.map(card => cardAcao(card, held.length < 2 || !held.includes(card)))}
    ${question(held)}`
}

const pictureView = (gallery: Gallery, image: ConciergeImage) => {
  const { img, titulo, page, fonte } = image
  const isSent = gallery.sent.has(image)
  return html`<figure>
    <img src=${img} alt=${titulo} loading="lazy" referrerpolicy="no-referrer" @error=${({ currentTarget }: Event) => {
      ;(currentTarget as HTMLElement).hidden = true
    }} />
    <figcaption>
      <span class="cut" title=${titulo}>${titulo || gallery.termo}</span>
      <a class="cut" href=${page || img} target="_blank" rel="noopener noreferrer">${fonte || page}</a>
    </figcaption>
    <button class="btn small" ?disabled=${isSent} @click=${() => enviarImagemParaThread(gallery, image)}>
      ${icon(isSent ? 'check' : 'send')}${isSent ? t('Enviada') : t('Enviar para o chat')}
    </button>
  </figure>`
}

const lineView = (line: Line) => {
  if (line.role === 'user')
    return html`<div class="asked" role="article" aria-label="Você" dir="auto">${line.content}</div>`
  if (line.role === 'ai') return answerView(line)
  if (line.role === 'notice') return html`<div class="said">${t(line.content)}</div>`
  return html`<div class="pictures">${line.images.map(image => pictureView(line, image))}</div>`
}

/** A line is drawn again when one of these values changes. The text of a growing answer is updated by `showText` instead. */
const dependenciesOf = (line: Line): unknown[] => {
  if (line.role === 'user' || line.role === 'notice') return [line.content]
  if (line.role === 'images') return [line.sent.size]
  const { isStreaming, content, failure, actions } = line
  return [
    isStreaming,
    isStreaming ? !content : content,
    failure,
    ...actions.flatMap(card => [
      card.status,
      card.isAllowed,
      card.undo,
      card.heldRequest,
      awaitsClick(card) && threadAndReaders(card),
    ]),
  ]
}

/** Sends a request, and scrolls to the end, where it appears with its answer. */
export const sendAndScroll = (texto: string) => {
  concierge.talk.list?.followEnd()
  return enviarConcierge(texto)
}

const PROXIMOS_PASSOS = [
  'Aprofundar o resultado com mais detalhes',
  'Criar uma nova thread sobre o tema',
  'Sugerir próximos passos',
]

const pararAoFinal = (talk: Talk) => {
  talk.offers = undefined
  addNotice(talk, 'Combinado. Encerrei por aqui — você pode seguir na thread, estou à disposição.')
  concierge.isShown = false
  redraw()
}

const unfold = (talk: Talk) => {
  talk.offers = 'ways'
  redraw()
}

const nextLine = (talk: Talk) => html`<div class="line">
  <button class="minor next" aria-expanded="false" @click=${() => unfold(talk)}>Qual o próximo passo?</button>
</div>`

const nextSteps = (talk: Talk) => html`<div class="line">
  <div class="wraps ways">
    ${PROXIMOS_PASSOS.map(step => html`<button class="chip" @click=${() => sendAndScroll(t(step))}>${t(step)}</button>`)}
    <button class="chip ends" @click=${() => pararAoFinal(talk)}>${icon('square')}Parar</button>
  </div>
</div>`

export const conciergeLines = (talk: Talk) => {
  talk.list ??= newList<Line>({
    fillPrompt,
    messages: () => talk.lines,
    row: lineView,
    dependencies: dependenciesOf,
    height: ({ role }) => (role === 'images' ? 220 : 80),
    below: () => (talk.offers ? (talk.offers === 'ways' ? nextSteps : nextLine)(talk) : nothing),
  })
  return talk.list.view()
}
