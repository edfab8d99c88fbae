import { integrationStatus } from '../../common/console/organisations'
import { ask } from '../account/ask'
import { organisations, seenOrganisations } from '../console/lists'
import { longRows } from '../console/long-table'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { accountName, TASK_APPS, type TaskApp, taskAppButtons } from '../tasks/apps'
import { openOrganisationApps, type TeamAccount } from './task-apps'

declare module '../kernel/state' {
  interface State {
    /** The tool whose connections the console shows, and how each organisation stands with it: a text tells why nobody knows. */
    teamAccounts: { app: TaskApp; by: Map<string, TeamAccount | string> }
  }
}
accountState(() => ({ teamAccounts: { app: TASK_APPS[0], by: new Map() } }))

/** Shows a tool, and asks for its connections, a few at a time. What was known stays until its answer comes. */
const pick = async (app: TaskApp) => {
  const before = state.teamAccounts
  const mine = { app, by: new Map(before.app === app ? before.by : []) }
  state.teamAccounts = mine
  redraw()
  const waiting = [...seenOrganisations()]
  const work = async () => {
    for (let one = waiting.shift(); one && state.teamAccounts === mine; one = waiting.shift()) {
      const { orgId } = one
      const account = await ask(integrationStatus, { orgId, provider: app.id }).catch(error => (error as Error).message)
      mine.by.set(orgId, account)
      redraw()
    }
  }
  await Promise.all([work(), work(), work()])
}

export const enterConnections = async () => {
  await organisations.load()
  await pick(state.teamAccounts.app)
}

const standing = (account?: TeamAccount | string) => {
  if (!account) return html`<span class="faint">${icon('loader-circle', 'ic-spin')}</span>`
  if (typeof account === 'string') return html`<span class="says-bad">${account}</span>`
  if (!account.connected) return html`<span class="muted">sem conexão</span>`
  const name = account.username && ` — ${accountName(account.username)}`
  return html`<span class="state" title=${account.username}><span class="cut"><span>conectada</span>${name}</span></span>`
}

const row = ({ orgId, name }: { orgId: string; name: string }) => {
  const { app, by } = state.teamAccounts
  const account = by.get(orgId)
  const isConnected = typeof account === 'object' && account.connected
  const open = () =>
    openOrganisationApps({ orgId, name }, app, (changed, now) => {
      if (changed === app) by.set(orgId, now)
    })
  return html`<tr>
    <td><span class="cut">${name || orgId}</span></td>
    <td>${standing(account)}</td>
    <td class="number">
      <button class="btn small" @click=${open}>${isConnected ? html`<span>Reconfigurar</span>` : html`<span>Conectar</span>`}</button>
    </td>
  </tr>`
}

export const connectionsView = () => {
  const { app } = state.teamAccounts
  return html`
    <header class="console-part">
      <h2>Apps de projetos (/task)</h2>
      <p>Os apps em que o comando /task cria tarefas. A conexão da empresa vale para quem não conectou a própria conta em Configurações → Integrações. Novos apps entrarão nesta lista.</p>
    </header>
    ${taskAppButtons(app.id, pick)}
    <div class="console-card">
      ${organisations.view(
        () => html`<table class="console-table long-table connections">
          <thead><tr><th>Empresa</th><th>${t('Conexão {app}', { app: app.name })}</th><th></th></tr></thead>
          ${longRows(seenOrganisations(), row)}
          ${
            seenOrganisations().length
              ? nothing
              : html`<tbody><tr class="none"><td colspan="3">Nenhuma empresa ainda — crie uma na aba Organização.</td></tr></tbody>`
          }
        </table>`,
      )}
    </div>`
}
