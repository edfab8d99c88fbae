import type { Organisation } from '../../../common/console/organisations'
import { newQueue } from '../../../common/queue'
import { wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { ownState } from '../../kernel/state'
import { spinnerIf } from '../../kernel/work'
import { accountName, TASK_APPS, type TaskApp, taskAppButtons } from '../../tasks/apps'
import { organisations, visibleOrganisations } from '../company/lists'
import { longTable } from '../company/table'
import { openOrganisationApps, teamAccount } from './task-apps'

/** The project tool whose connections show, and the organisations whose connections were loaded for it. */
const shown = ownState('teamAccounts', () => ({ app: TASK_APPS[0], asked: new Set<string>() }))

/** Limits how many connections load at the same time. */
const queues = [newQueue(), newQueue(), newQueue()]

/** Shows the connections to a tool. Those that were loaded before show until they are loaded again. */
const showApp = (app: TaskApp) => {
  Object.assign(shown, { app, asked: new Set() })
  redraw()
}

/** Loads an organisation's connection when its row first shows: there may be thousands. */
const loadConnection = (orgId: string) => {
  const { app, asked } = shown
  if (asked.has(orgId)) return
  asked.add(orgId)
  void queues[asked.size % queues.length](async () => shown.asked === asked && teamAccount(orgId, app).load())
}

export const enterConnections = async () => {
  await organisations.load()
  showApp(shown.app)
}

const connectionStatus = ({ value: account, failure }: ReturnType<typeof teamAccount>) => {
  if (failure) return html`<span class="says-bad">${failure}</span>`
  if (!account) return html`<span class="faint">${spinnerIf(true)}</span>`
  if (!account.connected) return html`<span class="muted">sem conexão</span>`
  const name = account.username && ` — ${accountName(account.username)}`
  return html`<span class="state" title=${account.username}><span class="cut">conectada${name}</span></span>`
}

const row = (organisation: Organisation) => {
  const { orgId, name } = organisation
  loadConnection(orgId)
  const account = teamAccount(orgId, shown.app)
  return html`<tr>
    <td><span class="cut">${name}</span></td>
    <td>${connectionStatus(account)}</td>
    <td class="number">
      ${wordButton(account.value?.connected ? t('Reconfigurar') : t('Conectar'), () => openOrganisationApps(organisation, shown.app), 'small')}
    </td>
  </tr>`
}

export const connectionsView = () => html`
  <header class="console-part">
    <h2>Apps de projetos (/task)</h2>
    <p>Os apps em que o comando /task cria tarefas. A conexão da empresa vale para quem não conectou a própria conta em Configurações → Integrações. Novos apps entrarão nesta lista.</p>
  </header>
  ${taskAppButtons(shown.app.id, showApp)}
  <div class="console-card">
    ${organisations.view(
      () =>
        longTable(
          'connections',
          html`<th>Empresa</th><th>${t('Conexão {app}', { app: shown.app.name })}</th><th></th>`,
          visibleOrganisations(),
          ({ orgId }) => orgId,
          row,
          t('Nenhuma empresa ainda — crie uma na aba Organização.'),
        ),
      t('Carregando empresas...'),
    )}
  </div>`
