import './task-apps.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { integrationStatus, type Organisation, setIntegration } from '../../../common/console/organisations'
import { ask } from '../../account/ask'
import { openDialog, sure } from '../../kernel/dialog'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { accountName, credentialFields, type TaskApp, taskAppButtons, typedCredentials } from '../../tasks/apps'
import { change } from '../company/change'

/** How an organisation's account of a tool stands. */
export interface TeamAccount {
  connected: boolean
  username: string
}

/** The tool that the dialog shows. */
interface Shown {
  app?: TaskApp
  account?: TeamAccount
  /** Why nobody knows how it stands. */
  failure?: string
  busy?: boolean
  /** Why the last change wasn't made. */
  refused?: string
}

const status = ({ account, failure }: Shown) => {
  if (failure) return html`<p class="says-bad" role="alert">${failure}</p>`
  if (!account) return html`<p class="muted">${icon('loader-circle', 'ic-spin')} <span>Verificando...</span></p>`
  if (!account.connected) return html`<p class="muted">${icon('plug')} <span>Nenhuma conexão ainda.</span></p>`
  const [before, after] = t('Conectada como {user}. Salvar de novo substitui as credenciais.').split('{user}')
  return html`<p>${icon('circle-check', 'says-good')} <span>${before}<b>${accountName(account.username)}</b>${after}</span></p>`
}

/**
 * Where an organisation gets the accounts that its people make tasks with. `follow` hears of every change; without an `app`
 * the person picks one first.
 */
export const openOrganisationApps = (
  { orgId, name }: Pick<Organisation, 'orgId' | 'name'>,
  picked?: TaskApp,
  follow?: (app: TaskApp, account: TeamAccount) => void,
) => {
  let shown: Shown = {}
  const pick = async (app: TaskApp) => {
    const mine: Shown = { app }
    shown = mine
    redraw()
    try {
      mine.account = await ask(integrationStatus, { orgId, provider: app.id })
    } catch (error) {
      mine.failure = (error as Error).message
    }
    redraw()
  }

  const alter = async (app: TaskApp, work: () => Promise<TeamAccount>, said: (account: TeamAccount) => string) => {
    const mine = shown
    if (mine.busy) return
    mine.busy = true
    mine.refused = ''
    redraw()
    try {
      const account = await work()
      follow?.(app, account)
      coopToast(said(account))
      if (shown === mine) leave()
    } catch (error) {
      mine.refused = (error as Error).message
    }
    mine.busy = false
    redraw()
  }

  const save = (event: Event, app: TaskApp) => {
    const account = typedCredentials(event.currentTarget as HTMLFormElement, app)
    if (!account) {
      shown.refused = t('Preencha todos os campos.')
      return redraw()
    }
    void alter(
      app,
      async () => ({ connected: true, username: (await change(setIntegration, { orgId, ...account })).username }),
      ({ username }) => t('Conexão {app} salva ({user}).', { app: app.name, user: accountName(username) }),
    )
  }

  const remove = async (app: TaskApp) => {
    if (!(await sure(t('Remover a conexão {app} desta empresa?', { app: app.name }), t('Remover'), true))) return
    await alter(
      app,
      async () => {
        await change(setIntegration, { orgId, provider: app.id, remove: true })
        return { connected: false, username: '' }
      },
      () => t('Conexão {app} removida.', { app: app.name }),
    )
  }

  const form = (app: TaskApp) => html`
    <div class="row">
      ${status(shown)}
      <button
        class="btn small"
        type="button"
        ?disabled=${shown.busy || shown.account?.connected === false}
        @click=${() => remove(app)}
      >Desconectar</button>
    </div>
    <form id="teamAccount" @submit=${(event: Event) => save(event, app)}>
      ${credentialFields(app)}
      <p class="muted">
        ${t('Use uma conta {app} da equipe (com acesso aos quadros/projetos da empresa). Todos os membros sem conexão própria criarão tasks por ela.', { app: app.name })}
      </p>
      ${shown.refused ? html`<p class="says-bad" role="alert">${shown.refused}</p>` : nothing}
    </form>`

  const leave = openDialog({
    get title() {
      return `${t('Apps de projetos da empresa: ')}${name}`
    },
    body: () => html`<div class="task-settings team-accounts">
      <p class="muted">
        Escolha o app para configurar a conexão da equipe. Ela vale para todos os membros que não conectarem (ou não preferirem) a própria conta.
      </p>
      ${taskAppButtons(shown.app?.id ?? '', pick)} ${shown.app ? keyed(shown.app.id, form(shown.app)) : nothing}
    </div>`,
    footer: () => {
      const { app, busy } = shown
      if (!app) return html`<button class="btn" @click=${() => leave()}>Fechar</button>`
      return html`
        <button class="btn" @click=${() => leave()}>Cancelar</button>
        <button class="btn go" form="teamAccount" ?disabled=${busy}>
          ${busy ? icon('loader-circle', 'ic-spin') : ''}<span>Salvar conexão</span>
        </button>`
    },
  })
  if (picked) void pick(picked)
}
