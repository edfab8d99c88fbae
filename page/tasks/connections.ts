import { keyed } from 'lit-html/directives/keyed.js'
import {
  connectTasks,
  disconnectTasks,
  preferTasks,
  type TaskConnection,
  type TaskSource,
  type TaskStatus,
  taskStatus,
} from '../../common/tasks'
import { ask } from '../account/ask'
import { edition } from '../account/settings'
import { sure, tell } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { integrations } from '../settings/integrations'
import { accountName, credentialFields, TASK_APPS, type TaskApp, taskAppButtons, typedCredentials } from './apps'

/** The tool that the tab shows, with what is known of its connections. */
interface Shown {
  app: TaskApp
  status?: TaskStatus
  failure?: string
  /** How connecting goes. */
  said?: { text: string; look: '' | 'says-good' | 'says-bad' }
}

declare module '../kernel/state' {
  interface State {
    taskSettings: Shown
  }
}
accountState(() => ({ taskSettings: { app: TASK_APPS[0] } }))

/** Shows a tool, and asks how things stand. What was known of it stays until the answer comes. */
const pickSettingsTaskApp = async (app: TaskApp, known: Partial<Shown> = {}) => {
  const mine: Shown = { app, ...known }
  state.taskSettings = mine
  redraw()
  try {
    mine.status = await ask(taskStatus, {})
  } catch (error) {
    mine.failure = (error as Error).message
  }
  redraw()
}

/** Changes something about the connections of the tool that shows. */
const change = async (work: () => Promise<unknown>) => {
  const { app, status } = state.taskSettings
  try {
    await work()
    if (state.taskSettings.app === app) await pickSettingsTaskApp(app, { status })
  } catch (error) {
    await tell((error as Error).message)
  }
}

const taskSetPref = (use: TaskSource) => {
  const provider = state.taskSettings.app.id
  return change(() => ask(preferTasks, { provider, use }))
}

const taskDisconnectApp = async () => {
  const { id: provider, name: app } = state.taskSettings.app
  const question = t('Desconectar a sua conta {app}?\n\nSe a empresa tiver uma conexão, ela volta a valer.', { app })
  if (await sure(question, t('Desconectar'), true)) await change(() => ask(disconnectTasks, { provider }))
}

const taskConnectApp = async (event: Event) => {
  const mine = state.taskSettings
  const { app, status } = mine
  const say = (text: string, look: NonNullable<Shown['said']>['look'] = '') => {
    mine.said = { text, look }
    redraw()
  }
  const form = event.currentTarget as HTMLFormElement
  const account = typedCredentials(form, app)
  if (!account) return say(t('Preencha todos os campos.'), 'says-bad')
  say(t('Validando no {app}...', { app: app.name }))
  try {
    const { username } = await ask(connectTasks, account)
    form.reset()
    const text = t('Conectado como {user}!', { user: accountName(username) })
    if (state.taskSettings === mine) await pickSettingsTaskApp(app, { status, said: { text, look: 'says-good' } })
  } catch (error) {
    say((error as Error).message, 'says-bad')
  }
}

const box = (
  title: unknown,
  isUsed: boolean,
  content: unknown,
) => html`<section class="task-connection ${isUsed ? 'used' : ''}">
  <h4>${title} ${isUsed ? html`<span class="chip accent">em uso</span>` : nothing}</h4>
  ${content}
</section>`

const orgBox = ({ source, hasOwn, orgUsername }: TaskConnection, app: TaskApp) => {
  const isUsed = source === 'org'
  return box(
    html`${icon('building')}<span>Conexão da empresa</span>${orgUsername ? html`<span class="muted">${accountName(orgUsername)}</span>` : nothing}`,
    isUsed,
    html`<p class="muted">
        ${t('Sua empresa oferece uma conexão {app} pronta — as tasks saem pela conta da equipe.', { app: app.name })}
      </p>
      ${
        !isUsed
          ? html`<button class="btn small" @click=${() => taskSetPref('org')}>Usar a conexão da empresa</button>`
          : hasOwn
            ? html`<button class="btn small" @click=${() => taskSetPref('user')}>Trocar para a minha conta</button>`
            : nothing
      }`,
  )
}

const connectForm = ({ hasOwn }: TaskConnection, app: TaskApp) => html`<form @submit=${taskConnectApp}>
  ${credentialFields(app)}
  <p class="muted task-help">${app.help()}</p>
  <div class="row">
    <button class="btn ${hasOwn ? '' : 'go'}">
      ${icon('plug')}${hasOwn ? html`<span>Reconectar</span>` : html`<span>Conectar</span>`}
    </button>
    <span role="status" id="appConnResult" class=${state.taskSettings.said?.look ?? ''}>${state.taskSettings.said?.text}</span>
  </div>
</form>`

const ownBox = (connection: TaskConnection, app: TaskApp) => {
  const { source, hasOwn, hasOrg, ownUsername } = connection
  const isUsed = source === 'user'
  const [before, after] = t('Conectada como {user}.').split('{user}')
  return box(
    html`${icon('user')}<span>Minha conta</span>`,
    isUsed,
    html`${
      hasOwn
        ? html`<p>${before}<strong>${accountName(ownUsername)}</strong>${after}</p>
            <div class="row">
              <button class="btn small" @click=${taskDisconnectApp}>Desconectar</button>
              ${
                !isUsed && hasOrg
                  ? html`<button class="btn small" @click=${() => taskSetPref('user')}>Usar a minha conta</button>`
                  : nothing
              }
            </div>`
        : html`<p>${t('Você ainda não conectou a sua própria conta {app}.', { app: app.name })}</p>`
    }
    <p class="muted">${
      hasOrg
        ? html`Conectando a sua própria conta, as tasks saem em seu nome — e você pode alternar entre ela e a da empresa quando quiser.`
        : html`Conecte a sua conta para o /task criar tarefas em seu nome.`
    }</p>
    ${keyed(app.id, connectForm(connection, app))}`,
  )
}

const panel = () => {
  const { app, status, failure } = state.taskSettings
  if (failure) return html`<p class="says-bad" role="alert">${t('Erro: ')}${failure}</p>`
  if (!status) return html`<p class="muted">${icon('loader-circle', 'ic-spin')} <span>Verificando conexão...</span></p>`
  if (!status.feature)
    return html`<p>${icon('lock')} <span>O comando /task está desativado para a sua conta.</span></p>`
  const connection = status.apps[app.id]!
  return html`${connection.hasOrg ? orgBox(connection, app) : nothing} ${ownBox(connection, app)}`
}

integrations.add({
  name: 'tasks',
  order: 10,
  // The service keeps the credentials: without one there is nothing to connect.
  when: () => !!edition.backend,
  onShow: () => void pickSettingsTaskApp(state.taskSettings.app),
  view: () => html`<div class="task-settings">
    <h3>Apps de projetos — comando /task</h3>
    <p class="muted settings-note">
      Digite /task no chat para transformar a conversa em uma task pronta no app do seu time. Escolha o app e conecte a sua conta — as credenciais ficam guardadas no servidor seguro, nunca no navegador.
    </p>
    ${taskAppButtons(state.taskSettings.app.id, app => pickSettingsTaskApp(app, { status: state.taskSettings.status }))}
    <div id="taskAppPanel">${panel()}</div>
  </div>`,
})
