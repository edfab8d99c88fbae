import { live } from 'lit-html/directives/live.js'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { openIntegrations } from '../settings/integrations'
import type { ChatMessage } from '../threads/message'
import { accountName, taskAppById } from './apps'
import { taskCancelCard, taskCreateNow, tellExpired } from './creation'
import { type TaskFlow, taskAppSwitch, taskBoardChanged } from './flow'
import type { Motivo } from './matching'
import { reviewHead, storedCard, taskSummary } from './stored-card'

const REASONS: Record<Motivo, () => string> = {
  empresa: () => t('quadro da empresa'),
  projeto: () => t('quadro do projeto'),
  pessoal: () => t('quadro pessoal'),
  ultimo: () => t('último usado'),
  primeiro: () => '',
}

const assignee = ({ members, memberId, wantedName, meta }: TaskFlow) => {
  if (!members) return wantedName || meta.me.fullName || accountName(meta.me.username) || '—'
  const chosen = members.find(({ id }) => id === memberId)
  if (chosen) return chosen.fullName || chosen.username
  const note = wantedName ? ` ("${wantedName}" ${t('não está no quadro')})` : ''
  return t('— sem responsável —') + note
}

/** The same in every language, as the tools' own people here write it. */
const dayOf = (due: string) =>
  due ? new Date(`${due}T12:00`).toLocaleDateString('pt-BR', { day: '2-digit', month: 'short' }) : t('sem prazo')

const summary = (flow: TaskFlow) => {
  const reason = flow.motivo && REASONS[flow.motivo]()
  return html`${taskSummary(flow)}
    <div class="task-facts">
      <span>${icon('square-kanban')}${flow.board.name}${reason ? ` (${reason})` : ''}</span>
      <span>${icon('user')}${assignee(flow)}</span>
      <span>${icon('calendar')}${dayOf(flow.due)}</span>
    </div>`
}

const form = (flow: TaskFlow) => {
  const { app, connected, meta, board, members } = flow
  const set = (field: 'title' | 'desc' | 'listId' | 'memberId' | 'due') => (event: Event) => {
    flow[field] = (event.currentTarget as HTMLInputElement).value
    redraw()
  }
  const select = (
    label: unknown,
    chosen: string,
    choices: { id: string; name: string }[],
    change: (event: Event) => void,
    disabled = false,
  ) => html`<label><span>${label}</span>
    <select class="field" ?disabled=${disabled} @change=${change}>
      ${choices.map(({ id, name }) => html`<option value=${id} .selected=${live(id === chosen)}>${name}</option>`)}
    </select>
  </label>`
  const picked = (event: Event) => (event.currentTarget as HTMLSelectElement).value
  const people = (members ?? []).map(({ id, fullName, username }) => ({ id, name: fullName || username }))
  return html`<div class="task-form">
    <label class="whole"><span>Título</span>
      <input
        class="field"
        maxlength="120"
        autocomplete="off"
        placeholder="O que precisa ser feito?"
        .value=${live(flow.title)}
        @input=${set('title')}
      />
    </label>
    <label class="whole"><span>Descrição</span>
      <textarea class="field" rows="7" placeholder="Contexto, passos, decisões..." .value=${live(flow.desc)} @input=${set('desc')}></textarea>
    </label>
    ${
      connected.length > 1
        ? select(
            html`App`,
            app,
            connected.map(id => ({ id, name: taskAppById(id).name })),
            event => void taskAppSwitch(flow, picked(event) as TaskFlow['app']),
          )
        : nothing
    }
    ${select(html`Quadro`, board.id, meta.boards, event => taskBoardChanged(flow, picked(event)))}
    ${select(
      html`Lista`,
      flow.listId,
      board.lists.length ? board.lists : [{ id: '', name: t('(quadro sem listas)') }],
      set('listId'),
    )}
    ${
      members
        ? select(
            html`Responsável`,
            flow.memberId,
            [{ id: '', name: t('— Sem responsável —') }, ...people],
            set('memberId'),
          )
        : select(html`Responsável`, '', [{ id: '', name: t('Carregando...') }], set('memberId'), true)
    }
    <label><span>Prazo (opcional)</span>
      <input class="field" type="date" .value=${live(flow.due)} @change=${set('due')} />
    </label>
  </div>`
}

const createButton = (app: TaskFlow['app'], act: () => unknown, isBusy = false) => html`<button
  class="btn small go"
  ?disabled=${isBusy}
  @click=${act}
>
  ${
    isBusy
      ? html`${icon('loader-circle', 'ic-spin')}<span>Criando...</span>`
      : html`${icon('check')}<span>${t('Criar no {app}', { app: taskAppById(app).name })}</span>`
  }
</button>`

const liveCard = (flow: TaskFlow) => {
  const { app, busy, isEditing, said, meta } = flow
  const toggle = () => {
    flow.isEditing = !isEditing
    redraw()
  }
  return html`<section class="chat-card task-card">
    ${reviewHead({ app, fromOrg: meta.source === 'org' })}
    <fieldset class="chat-card-body" ?disabled=${!!busy}>${isEditing ? form(flow) : summary(flow)}</fieldset>
    ${said ? html`<p class="task-said ${busy ? '' : 'says-bad'}">${said}</p>` : nothing}
    <footer>
      ${createButton(app, () => taskCreateNow(flow), busy === 'create')}
      <button class="btn small quiet" ?disabled=${!!busy} @click=${toggle}>
        ${isEditing ? html`${icon('eye')}<span>Ver resumo</span>` : html`${icon('pen')}<span>Editar</span>`}
      </button>
      <button class="btn small quiet" ?disabled=${!!busy} @click=${() => taskCancelCard(flow)}>
        ${icon('x')}<span>Cancelar</span>
      </button>
    </footer>
  </section>`
}

export const taskView = ({ mid, task, remote }: ChatMessage) => {
  // Only whoever asked for it has something to do there.
  if (remote) return storedCard(task!)
  const flow = state._taskFlow
  if (flow?.mid === mid) return liveCard(flow)
  if (task!.step === 'review') {
    const { app, asked } = task!
    const note = t('A criação desta task ficou sem resposta. Veja no {app} se ela já existe antes de fazer outra.', {
      app: taskAppById(app).name,
    })
    return storedCard(
      task!,
      html`${asked ? html`<p class="task-said">${note}</p>` : nothing}
        <footer>${createButton(app, tellExpired)}</footer>`,
    )
  }
  return storedCard(
    task!,
    html`<footer><button class="btn small" @click=${openIntegrations}>${icon('plug')}<span>Abrir Integrações</span></button></footer>`,
  )
}
