import './task-apps.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { integrationStatus, type Organisation, setIntegration } from '../../../common/console/organisations'
import { callService } from '../../account/call-service'
import { newSource } from '../../account/source'
import { askConfirmation, openDialog } from '../../kernel/dialog'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { coopToast } from '../../kernel/toast'
import { formButtons, newTaskRunner, spinnerIf, workFailure } from '../../kernel/work'
import { accountName, credentialFields, type TaskApp, taskAppButtons, typedCredentials } from '../../tasks/apps'
import { sendChange } from '../company/change'

/** The state of an organisation's account at a project tool. */
export const teamAccount = (orgId: string, { id: provider }: TaskApp) =>
  newSource(`team/${provider}/${orgId}`, () => callService(integrationStatus, { orgId, provider }))

const status = ({ value: account, failure }: ReturnType<typeof teamAccount>) => {
  if (failure) return html`<p class="says-bad" role="alert">${failure}</p>`
  if (!account) return html`<p class="muted">${spinnerIf(true)} Verificando...</p>`
  if (!account.connected) return html`<p class="muted">${icon('plug')} Nenhuma conexão ainda.</p>`
  const [before, after] = t('Conectada como {user}. Salvar de novo substitui as credenciais.').split('{user}')
  return html`<p>${icon('circle-check', 'says-good')} <span>${before}<b>${accountName(account.username)}</b>${after}</span></p>`
}

/** Opens the dialog for an organisation's accounts at project tools, with which its members create tasks. */
export const openOrganisationApps = ({ orgId, name }: Pick<Organisation, 'orgId' | 'name'>, app?: TaskApp) => {
  let work = newTaskRunner()
  const pick = (next: TaskApp) => {
    app = next
    work = newTaskRunner()
    void teamAccount(orgId, app).load()
  }

  const form = (app: TaskApp) => {
    const account = teamAccount(orgId, app)
    const formWork = work
    const changeAccount = (
      readInput: () => { provider: TaskApp['id']; remove?: true },
      successText: (user: string) => string,
    ) =>
      formWork.run(async () => {
        const sent = readInput()
        const { username } = await sendChange(setIntegration, { orgId, ...sent })
        account.value = { connected: !sent.remove, username }
        coopToast(successText(accountName(username)))
        if (work === formWork) close()
      })
    const save = (event: Event) =>
      changeAccount(
        () => typedCredentials(event, app),
        user => t('Conexão {app} salva ({user}).', { app: app.name, user }),
      )
    const remove = async () => {
      if (!(await askConfirmation(t('Remover a conexão {app} desta empresa?', { app: app.name }), t('Remover'), true)))
        return
      await changeAccount(
        () => ({ provider: app.id, remove: true }),
        () => t('Conexão {app} removida.', { app: app.name }),
      )
    }
    return html`<div class="row">
        ${status(account)}
        ${wordButton(t('Desconectar'), remove, 'small', '', { disabled: formWork.busy || account.value?.connected === false })}
      </div>
      <form id="teamAccount" @submit=${save} @input=${formWork.forget}>
        ${credentialFields(app)}
        <p class="muted">
          ${t('Use uma conta {app} da equipe (com acesso aos quadros/projetos da empresa). Todos os membros sem conexão própria criarão tasks por ela.', { app: app.name })}
        </p>
        ${workFailure(formWork)}
      </form>`
  }

  const close = openDialog({
    get title() {
      return `${t('Apps de projetos da empresa: ')}${name}`
    },
    body: () => html`<div class="task-settings team-accounts">
      <p class="muted">
        Escolha o app para configurar a conexão da equipe. Ela vale para todos os membros que não conectarem (ou não preferirem) a própria conta.
      </p>
      ${taskAppButtons(app?.id ?? '', pick)} ${app ? keyed(app.id, form(app)) : nothing}
    </div>`,
    footer: () =>
      app
        ? formButtons(() => close(), 'teamAccount', t('Salvar conexão'), work.busy)
        : wordButton(t('Fechar'), () => close()),
  })
  if (app) pick(app)
}
