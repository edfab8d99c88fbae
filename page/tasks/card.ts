import { bound, fieldValue, option } from '../kernel/fields'
import { icon, spinner, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { openIntegrations } from '../settings/integrations'
import type { ChatMessage } from '../threads/message'
import { accountName, taskAppById } from './apps'
import { taskCancelCard, taskCreateNow, tellExpired } from './creation'
import { currentTask, type TaskFlow, taskAppSwitch, taskBoardChanged } from './flow'
import type { Motivo } from './matching'
import { reviewHead, storedCard, taskSummary } from './stored-card'

const REASONS: Record<Motivo, string> = {
  empresa: 'quadro da empresa',
  projeto: 'quadro do projeto',
  pessoal: 'quadro pessoal',
  ultimo: 'último usado',
  primeiro: '',
}

const assignee = ({ members, memberId, wantedName, meta }: TaskFlow) => {
  if (!members) return wantedName || meta.me.fullName || accountName(meta.me.username) || '—'
  const chosen = members.find(({ id }) => id === memberId)
  if (chosen) return chosen.fullName || chosen.username
  const note = wantedName ? ` ("${wantedName}" ${t('não está no quadro')})` : ''
  return t('— sem responsável —') + note
}

/** The due date. It has the Brazilian format in every language. */
const dayOf = (due: string) =>
  due ? new Date(`${due}T12:00`).toLocaleDateString('pt-BR', { day: '2-digit', month: 'short' }) : t('sem prazo')

const summary = (flow: TaskFlow) => {
  const reason = flow.motivo && t(REASONS[flow.motivo])
  return html`${taskSummary(flow)}
    <div class="task-facts">
      <span>${icon('square-kanban')}${flow.board.name}${reason ? ` (${reason})` : ''}</span>
      <span>${icon('user')}${assignee(flow)}</span>
      <span>${icon('calendar')}${dayOf(flow.due)}</span>
    </div>`
}

type Choice = Pick<TaskFlow['board'], 'id' | 'name'>

const form = (flow: TaskFlow) => {
  const { app, connected, meta, board, members } = flow
  const select = (label: unknown, selected: string, choices: Choice[], choose: (value: string) => unknown) =>
    html`<label><span>${label}</span>
      <select class="field" ?disabled=${!choices.length} @change=${(event: Event) => choose(fieldValue(event))}>
        ${choices.length ? choices.map(({ id, name }) => option(selected, id, name)) : option('', '', t('Carregando...'))}
      </select>
    </label>`
  const set = (field: 'listId' | 'memberId') => (value: string) => {
    flow[field] = value
    redraw()
  }
  const people = members?.map(({ id, fullName, username }) => ({ id, name: fullName || username }))
  const apps = connected.map(id => ({ id, name: taskAppById(id).name }))
  const lists = board.lists.length ? board.lists : [{ id: '', name: t('(quadro sem listas)') }]
  return html`<div class="task-form">
    <label class="whole"><span>Título</span>
      <input class="field" maxlength="120" autocomplete="off" placeholder="O que precisa ser feito?" ${bound(flow, 'title')} />
    </label>
    <label class="whole"><span>Descrição</span>
      <textarea class="field" rows="7" placeholder="Contexto, passos, decisões..." ${bound(flow, 'desc')}></textarea>
    </label>
    ${apps.length > 1 ? select(html`App`, app, apps, id => taskAppSwitch(flow, id as TaskFlow['app'])) : nothing}
    ${select(html`Quadro`, board.id, meta.boards, id => taskBoardChanged(flow, id))}
    ${select(html`Lista`, flow.listId, lists, set('listId'))}
    ${select(html`Responsável`, flow.memberId, people ? [{ id: '', name: t('— Sem responsável —') }, ...people] : [], set('memberId'))}
    <label><span>Prazo (opcional)</span><input class="field" type="date" ${bound(flow, 'due')} /></label>
  </div>`
}

const createButton = (app: TaskFlow['app'], act: () => unknown, isBusy = false) => html`<button
  class="btn small go"
  ?disabled=${isBusy}
  @click=${act}
>
  ${isBusy ? spinner() : icon('check')}${isBusy ? t('Criando...') : t('Criar no {app}', { app: taskAppById(app).name })}
</button>`

const liveCard = (flow: TaskFlow) => {
  const { app, busy, isEditing, statusText, meta } = flow
  const disabled = !!busy
  const toggle = () => {
    flow.isEditing = !isEditing
    redraw()
  }
  const clearStatus = () => {
    flow.statusText = ''
    redraw()
  }
  return html`<section class="chat-card task-card">
    ${reviewHead({ app, fromOrg: meta.source === 'org' })}
    <fieldset class="chat-card-body" ?disabled=${disabled} @input=${clearStatus}>${isEditing ? form(flow) : summary(flow)}</fieldset>
    ${statusText ? html`<p class="task-said ${busy ? '' : 'says-bad'}">${statusText}</p>` : nothing}
    <footer>
      ${createButton(app, () => taskCreateNow(flow), busy === 'create')}
      <button class="btn small quiet" ?disabled=${disabled} @click=${toggle}>
        ${icon(isEditing ? 'eye' : 'pen')}${isEditing ? t('Ver resumo') : t('Editar')}
      </button>
      ${wordButton(t('Cancelar'), () => taskCancelCard(flow), 'small quiet', 'x', { disabled })}
    </footer>
  </section>`
}

export const taskView = ({ mid, task, remote }: ChatMessage) => {
  // On the devices of others in a room, the card has no buttons.
  if (remote) return storedCard(task!)
  const flow = currentTask.flow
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
    html`<footer>${wordButton(t('Abrir Integrações'), openIntegrations, 'small', 'plug')}</footer>`,
  )
}
