import { keyed } from 'lit-html/directives/keyed.js'
import {
  connectTasks,
  disconnectTasks,
  preferTasks,
  type TaskConnection,
  type TaskSource,
  taskStatus,
} from '../../common/tasks'
import { callService } from '../account/call-service'
import { edition } from '../account/settings'
import { newSource, runOrAlert } from '../account/source'
import { askConfirmation } from '../kernel/dialog'
import { icon, spinner, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { ownState } from '../kernel/state'
import { newTaskRunner, workStatus } from '../kernel/work'
import { integrations } from '../settings/integrations'
import { accountName, credentialFields, TASK_APPS, type TaskApp, taskAppButtons, typedCredentials } from './apps'

/** The tool that shows, and the state of connecting it. */
const shown = ownState('taskSettings', () => ({ app: TASK_APPS[0], work: newTaskRunner() }))

const status = newSource('tasks', () => callService(taskStatus, {}))

/** Shows a tool, and loads the state of the connections. The old state shows until then. */
const pick = (app: TaskApp) => {
  Object.assign(shown, { app, work: newTaskRunner() })
  return status.load()
}

const change = async (work: () => Promise<unknown>) => {
  if (await runOrAlert(work)) await status.load()
}

const taskSetPref = (use: TaskSource) => change(() => callService(preferTasks, { provider: shown.app.id, use }))

const taskDisconnectApp = async () => {
  const { id: provider, name: app } = shown.app
  const question = t('Desconectar a sua conta {app}?\n\nSe a empresa tiver uma conexão, ela volta a valer.', { app })
  if (await askConfirmation(question, t('Desconectar'), true))
    await change(() => callService(disconnectTasks, { provider }))
}

const taskConnectApp = (event: Event) => {
  const { app, work } = shown
  const form = event.currentTarget as HTMLFormElement
  return work.run(
    async () => {
      const { username } = await callService(connectTasks, typedCredentials(event, app))
      form.reset()
      await status.load()
      return { text: t('Conectado como {user}!', { user: accountName(username) }), look: 'says-good' }
    },
    t('Validando no {app}...', { app: app.name }),
  )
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
    html`${icon('building')}Conexão da empresa${orgUsername ? html`<span class="muted">${accountName(orgUsername)}</span>` : nothing}`,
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

const connectForm = (
  { hasOwn }: TaskConnection,
  app: TaskApp,
) => html`<form @submit=${taskConnectApp} @input=${shown.work.forget}>
  ${credentialFields(app)}
  <p class="muted task-help">${app.help()}</p>
  <div class="row">
    <button class="btn ${hasOwn ? '' : 'go'}">
      ${icon('plug')}${hasOwn ? t('Reconectar') : t('Conectar')}
    </button>
    ${workStatus(shown.work)}
  </div>
</form>`

const ownBox = (connection: TaskConnection, app: TaskApp) => {
  const { source, hasOwn, hasOrg, ownUsername } = connection
  const isUsed = source === 'user'
  const [before, after] = t('Conectada como {user}.').split('{user}')
  return box(
    html`${icon('user')}Minha conta`,
    isUsed,
    html`${
      hasOwn
        ? html`<p>${before}<strong>${accountName(ownUsername)}</strong>${after}</p>
            <div class="row">
              ${wordButton(t('Desconectar'), taskDisconnectApp, 'small')}
              ${!isUsed && hasOrg ? wordButton(t('Usar a minha conta'), () => taskSetPref('user'), 'small') : nothing}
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
  const { value, failure } = status
  if (failure) return html`<p class="says-bad" role="alert">${t('Erro: ')}${failure}</p>`
  if (!value) return html`<p class="muted">${spinner()} Verificando conexão...</p>`
  if (!value.feature) return html`<p>${icon('lock')} O comando /task está desativado para a sua conta.</p>`
  const { app } = shown
  const connection = value.apps[app.id]!
  return html`${connection.hasOrg ? orgBox(connection, app) : nothing} ${ownBox(connection, app)}`
}

integrations.add({
  name: 'tasks',
  order: 10,
  // Without a service, which stores the credentials, nothing can be connected.
  when: () => !!edition.backend,
  onShow: () => void pick(shown.app),
  view: () => html`<div class="task-settings">
    <h3>Apps de projetos — comando /task</h3>
    <p>
      Digite /task no chat para transformar a conversa em uma task pronta no app do seu time. Escolha o app e conecte a sua conta — as credenciais ficam guardadas no servidor seguro, nunca no navegador.
    </p>
    ${taskAppButtons(shown.app.id, pick)}
    <div id="taskAppPanel">${panel()}</div>
  </div>`,
})
