import type { Grants, Switches } from '../../../common/access'
import {
  type Organisation,
  setCeiling,
  setOrganisationAdmin,
  setOrganisationFeatures,
} from '../../../common/console/organisations'
import { tell, vxPrompt } from '../../kernel/dialog'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { openOrganisationApps } from '../system/task-apps'
import { newEdited } from './edited'
import { verComo } from './frame'
import { limitsOf, members, organisations } from './lists'
import { giveByAddress } from './member-changes'
import { organisationPeople } from './organisation-people'
import { choiceBar, closePanel, openPanel, panelView } from './panel'
import { quotaForm } from './quotas'
import { seesPlatform } from './role'
import { attempt, change } from './source'
import { switchesForm } from './switches'

type OrganisationTab = 'membros' | 'teto' | 'integracoes'

const adminSetOrgAdmin = async ({ orgId, name }: Organisation) => {
  const question = t('E-mail de quem vai administrar "{empresa}":', { empresa: name || orgId })
  const hint = t(
    'Pode ser você mesmo — se for SuperAdmin, continua SuperAdmin e também vira admin desta empresa. A pessoa precisa já ter conta.',
  )
  const email = (await vxPrompt(`${question}\n\n${hint}`, state.currentUser?.email))?.trim()
  if (!email) return
  await attempt(async () => {
    const done = await giveByAddress(email, isSure => change(setOrganisationAdmin, { orgId, email, isSure }))
    if (!done) return
    void Promise.all([organisations.load(), members.load()])
    await tell(
      done.manteveSuperadmin
        ? t('Feito. A conta continua SuperAdmin e agora administra esta empresa.')
        : t('Feito. Usuário definido como Admin de empresa.'),
    )
  })
}

const actions = (one: Organisation) => {
  const { orgId, name: orgName } = one
  const action = (picture: string, label: string, run: () => unknown) =>
    html`<button class="btn small" type="button" @click=${run}>${icon(picture)}<span>${label}</span></button>`
  return html`<div class="panel-actions">
    ${
      seesPlatform()
        ? [
            action('user-cog', t('Definir admin'), () => adminSetOrgAdmin(one)),
            action('eye', t('Ver como admin'), () => verComo({ role: 'orgadmin', orgId, orgName })),
            action('eye', t('Ver como membro'), () => verComo({ role: 'member', orgId, orgName })),
          ]
        : nothing
    }
    ${action('network', t('Apps /task'), () => openOrganisationApps(one))}
  </div>`
}

/** Shows one organisation beside the list: its people, and what they may use at most. */
export const openOrganisation = ({ orgId }: Organisation, tab: OrganisationTab = 'membros') => {
  const limits = limitsOf(orgId)
  const ceiling = newEdited<Grants>()
  const features = newEdited<Switches>()
  const people = organisationPeople(orgId)
  void limits.load()
  void members.load()
  void organisations.load()

  const close = (label: unknown) => html`<button class="btn quiet" type="button" @click=${closePanel}>${label}</button>`
  const parts = {
    membros: (one: Organisation) => ({
      title: t('Membros de'),
      body: html`${actions(one)} ${people()}`,
      foot: close(t('Fechar')),
      save: undefined,
    }),
    teto: (one: Organisation) => ({
      title: t('Teto da empresa:'),
      body: limits.view(({ provedores }) => quotaForm(ceiling.over(one.ceiling), provedores)),
      foot: html`<button class="btn go" ?disabled=${!limits.value}>${icon('save')}<span>Salvar teto</span></button>${close(t('Cancelar'))}`,
      save: () => change(setCeiling, { orgId, ceiling: ceiling.changes() }),
    }),
    integracoes: (one: Organisation) => ({
      title: t('Integrações da empresa:'),
      body: limits.view(all => switchesForm(features.over(one.features), all.features)),
      foot: html`<button class="btn go" ?disabled=${!limits.value}>Salvar integrações</button>${close(t('Cancelar'))}`,
      save: () => change(setOrganisationFeatures, { orgId, features: features.changes() }),
    }),
  }

  const panel = openPanel(orgId, () => {
    const one = organisations.value?.find(now => now.orgId === orgId)
    if (!one) return undefined
    const { title, body, foot, save } = parts[tab](one)
    const tabs: [OrganisationTab, string][] = [
      ['membros', t('Membros')],
      ['integracoes', t('Integrações')],
    ]
    if (seesPlatform()) tabs.splice(1, 0, ['teto', t('Teto')])
    return panelView({
      title: html`${title} <b>${one.name || orgId}</b>`,
      note: orgId,
      head: choiceBar(tabs, tab, next => {
        tab = next
        redraw()
      }),
      body,
      foot,
      submit: async () => {
        if (!save) return
        if ((await attempt(save)) && state.consolePanel === panel) closePanel()
        await organisations.load()
      },
    })
  })
}
