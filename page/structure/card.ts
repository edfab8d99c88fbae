import '../chat/card.css'
import './card.css'
import { live } from 'lit-html/directives/live.js'
import { ref } from 'lit-html/directives/ref.js'
import { type IconName, icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { growWithText } from '../kernel/old-browsers'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { skillName } from '../skills/used-skills'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { editPlan, saveEdits } from './edit'
import { ownerOnlyText, planProgressLine, refazerEstrutura } from './make'
import { type Branch, executedLabel, planOf, type StructurePlan } from './plan'
import { executarEstrutura, executarRamoEstrutura } from './run'
import { abrirTrilhaEstruturas } from './trail-dialog'

const typedText = (event: Event) => (event.currentTarget as HTMLTextAreaElement).value

/** A text of the plan, which people can edit in place. */
const field = (
  { value, label, rows = 1, look = '' }: { value: string; label: string; rows?: number; look?: string },
  write: (value: string) => void,
) => html`<textarea
  class="estrutura-field prose ${look}"
  dir="auto"
  rows=${rows}
  placeholder=${label}
  aria-label=${label}
  .value=${live(value)}
  @input=${(event: Event) => write(typedText(event))}
  ${ref(field => growWithText(field))}
></textarea>`

const branch = (thread: Thread, message: ChatMessage, { nome, detalhe }: Branch, at: number) => {
  const write = (change: Partial<Branch>) =>
    editPlan(thread, message, ({ ramos }) => ({
      ramos: ramos.map((one, index) => (index === at ? { ...one, ...change } : one)),
    }))
  return html`<div class="estrutura-ramo">
    ${
      sharingOf(message)?.isMine === false
        ? nothing
        : html`<button
            class="btn quiet small"
            title="Executar só este ramo"
            aria-label="${t('Responder só este ramo')}: ${nome}"
            ?disabled=${!!state.answering}
            @click=${() => executarRamoEstrutura(thread, message, at)}
          >${icon('play')}<span>Responder só este ramo</span></button>`
    }
    <details open>
      <summary class="row fine chat-card-part">
        ${icon('git-branch')}<span class="cut prose" dir="auto">${nome}</span>${icon('chevron-down', 'turns')}
      </summary>
      <div class="nome">
        <input
          class="estrutura-field prose"
          dir="auto"
          title="Nome do ramo"
          aria-label="Nome do ramo"
          placeholder="Nome curto do ângulo (ex.: Técnico, Riscos)"
          .value=${live(nome)}
          @input=${(event: Event) => write({ nome: typedText(event) })}
        >
      </div>
      ${field({ value: detalhe, label: t('O que este ângulo vai analisar...'), rows: 2, look: 'detalhe' }, detalhe =>
        write({ detalhe }),
      )}
    </details>
  </div>`
}

const heading = (picture: IconName, title: string) =>
  html`<h4 class="row fine chat-card-part">${icon(picture)}${title}</h4>`

/** One of a plan's lists; `nothing` if it is empty. */
const list = (thread: Thread, message: ChatMessage, name: 'perguntas' | 'passos', head: unknown, label: string) => {
  const items = planOf(message)[name].map(
    (value, at) =>
      html`<li>${field({ value, label }, text =>
        editPlan(thread, message, plan => ({ [name]: plan[name].map((one, index) => (index === at ? text : one)) })),
      )}</li>`,
  )
  return items.length ? html`${head}<ol class="estrutura-list">${items}</ol>` : nothing
}

const badge = (name: IconName, text: string, title?: string) =>
  html`<span class="chip" title=${title ?? nothing}>${icon(name)}<span class="cut">${text}</span></span>`

/** In a room: whose plan it is. Only its owner can run it. */
const sharingOf = (message: ChatMessage) => services.coop?.planSharing(message)
type Sharing = ReturnType<typeof sharingOf>

const ownerBadge = ({ isMine, ownerName }: NonNullable<Sharing>) =>
  badge('users', isMine ? t('você é o dono') : `${t('dono: ')}${ownerName || t('outro participante')}`)

const subtitle = (sharing: Sharing) => {
  if (!sharing) return t('revise, edite e execute')
  return sharing.isLive ? t('todos editam, só o dono executa') : t('estrutura compartilhada da sala')
}

const badges = ({ continuacao, skills, executado }: StructurePlan) => [
  continuacao
    ? badge('link', t('continuação'), t('Estrutura focada no novo pedido, com o conhecimento das anteriores'))
    : nothing,
  skills?.length
    ? badge('wand-sparkles', skills.map(skillName).join(' · '), t('Skills ativas quando esta estrutura foi gerada'))
    : nothing,
  executado ? badge('check', t('executado: {o_que}', { o_que: executedLabel(executado) })) : nothing,
]

const remakePlan = (thread: Thread, message: ChatMessage) => {
  if (!services.guests?.coopGuestBloqueiaPrompt()) void refazerEstrutura(message, thread)
}

const lockNote = ({
  isLive,
  ownerName,
}: NonNullable<Sharing>) => html`<footer class="minor estrutura-lock">${icon('lock')}
  ${isLive ? t('Seus ajustes já valem para todos.') : ''}
  ${ownerOnlyText(ownerName)}
  ${isLive ? '' : t('Se essa pessoa sair da sala, o anfitrião assume.')}
</footer>`

const actions = (thread: Thread, message: ChatMessage, sharing: Sharing) => {
  if (sharing?.isMine === false) return lockNote(sharing)
  const disabled = !!state.answering
  return html`<footer>
    ${wordButton(t('Executar análise completa'), () => executarEstrutura(thread, message), 'small go', 'play', {
      disabled,
    })}
    ${wordButton(t('Refazer estrutura'), () => remakePlan(thread, message), 'small quiet', 'refresh-cw', { disabled })}
    ${wordButton(t('Trilha'), () => abrirTrilhaEstruturas(), 'small quiet', 'route', {
      title: t('Fluxograma + etapas com todo o caminho e as decisões do modo estrutura'),
    })}
  </footer>`
}

/** A plan as a card whose texts can be edited, except while a new plan is being made in its place. */
export const renderEstruturaCard = (message: ChatMessage, _at: number, thread: Thread) => {
  const plan = planOf(message)
  if (!plan.ramos.length) return planProgressLine()
  const sharing = sharingOf(message)
  return html`<section
    class="chat-card estrutura-card"
    @change=${() => {
      saveEdits()
      redraw()
    }}
  >
    <header>
      ${icon('layers')}<span><strong>Modo Estrutura</strong> — ${subtitle(sharing)}</span>
      ${sharing ? ownerBadge(sharing) : nothing} ${badges(plan)}
    </header>
    <div class="chat-card-body" ?inert=${!!message.isStreaming}>
      ${heading('target', t('Resumo da abordagem'))}
      ${field({ value: plan.resumo, label: t('1 a 3 frases com a abordagem geral'), rows: 2 }, resumo =>
        editPlan(thread, message, () => ({ resumo })),
      )}
      ${heading('git-branch', t('Ramos de análise'))}
      ${plan.ramos.map((one, at) => branch(thread, message, one, at))}
      ${list(
        thread,
        message,
        'perguntas',
        heading('circle-help', t('Checkpoints de decisão')),
        t('Pergunta-chave a responder antes de decidir'),
      )}
      ${list(thread, message, 'passos', heading('footprints', t('Próximos passos')), t('Próximo passo sugerido'))}
    </div>
    ${message.isStreaming ? html`<footer>${planProgressLine()}</footer>` : actions(thread, message, sharing)}
  </section>`
}

/** A prompt that runs a plan: its first line, with the plan folded below. */
export const planRunView = ({ content = '' }: ChatMessage) => {
  const [firstLine, ...rest] = content.split('\n')
  return html`<details class="estrutura-run"><summary>${firstLine}${icon('chevron-down')}</summary>${rest.join('\n')}</details>`
}
