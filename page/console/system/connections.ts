import { integrationStatus } from '../../../common/console/organisations'
import { ask } from '../../account/ask'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longRows } from '../../kernel/long-lists'
import { html, nothing, redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'
import { accountName, TASK_APPS, type TaskApp, taskAppButtons } from '../../tasks/apps'
import { organisations, seenOrganisations } from '../company/lists'
import { openOrganisationApps, type TeamAccount } from './task-apps'

/** As many companies are asked about at once. */
const LANES = 3

interface TeamAccounts {
  app: TaskApp
  /** How each organisation stands with it: a text tells why nobody knows. */
  by: Map<string, TeamAccount | string>
  /** Whose rows were seen since the tool was shown, and their questions, one behind the other. */
  asked: Set<string>
  lanes: Promise<void>[]
}

const newAccounts = (app: TaskApp, by: TeamAccounts['by'] = new Map()): TeamAccounts => ({
  app,
  by,
  asked: new Set(),
  lanes: Array.from({ length: LANES }, async () => {}),
})

declare module '../../kernel/state' {
  interface State {
    /** The tool whose connections the console shows. */
    teamAccounts: TeamAccounts
  }
}
accountState(() => ({ teamAccounts: newAccounts(TASK_APPS[0]) }))

/** Shows a tool. What was known stays until its answer comes. */
const pick = (app: TaskApp) => {
  const before = state.teamAccounts
  state.teamAccounts = newAccounts(app, before.app === app ? before.by : undefined)
  redraw()
}

/** Asks once how an organisation stands whose row shows: there may be thousands. */
const look = (orgId: string) => {
  const mine = state.teamAccounts
  const { app, by, asked, lanes } = mine
  if (asked.has(orgId)) return
  const lane = asked.size % LANES
  asked.add(orgId)
  lanes[lane] = lanes[lane].then(async () => {
    if (state.teamAccounts !== mine) return
    by.set(orgId, await ask(integrationStatus, { orgId, provider: app.id }).catch(error => (error as Error).message))
    redraw()
  })
}

export const enterConnections = async () => {
  await organisations.load()
  pick(state.teamAccounts.app)
}

const standing = (account?: TeamAccount | string) => {
  if (!account) return html`<span class="faint">${icon('loader-circle', 'ic-spin')}</span>`
  if (typeof account === 'string') return html`<span class="says-bad">${account}</span>`
  if (!account.connected) return html`<span class="muted">sem conexão</span>`
  const name = account.username && ` — ${accountName(account.username)}`
  return html`<span class="state" title=${account.username}><span class="cut"><span>conectada</span>${name}</span></span>`
}

const row = ({ orgId, name }: { orgId: string; name: string }) => {
  look(orgId)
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
          </table>
          ${
            seenOrganisations().length
              ? nothing
              : html`<p class="console-empty">Nenhuma empresa ainda — crie uma na aba Organização.</p>`
          }`,
        t('Carregando empresas...'),
      )}
    </div>`
}
