import type { Grants, Switches } from '../../../common/access'
import {
  type Organisation,
  setCeiling,
  setOrganisationAdmin,
  setOrganisationFeatures,
} from '../../../common/console/organisations'
import { changed } from '../../../common/saved'
import { attempt } from '../../account/source'
import { tell, vxPrompt } from '../../kernel/dialog'
import { wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { openOrganisationApps } from '../system/task-apps'
import { change } from './change'
import { newEdited } from './edited'
import { verComo } from './frame'
import { limitsOf, members, organisations } from './lists'
import { giveByAddress } from './member-changes'
import { organisationPeople } from './organisation-people'
import { openRecord } from './panel'
import { quotaForm } from './quotas'
import { seesPlatform } from './role'
import { switchesForm } from './switches'

type OrganisationTab = 'membros' | 'teto' | 'integracoes'

const adminSetOrgAdmin = async ({ orgId, name }: Organisation) => {
  const question = t('E-mail de quem vai administrar "{empresa}":', { empresa: name })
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
  return html`<div class="wraps panel-actions">
    ${
      seesPlatform()
        ? [
            wordButton(t('Definir admin'), () => adminSetOrgAdmin(one), 'small', 'user-cog'),
            wordButton(t('Ver como admin'), () => verComo({ role: 'orgadmin', orgId, orgName }), 'small', 'eye'),
            wordButton(t('Ver como membro'), () => verComo({ role: 'member', orgId, orgName }), 'small', 'eye'),
          ]
        : nothing
    }
    ${wordButton(t('Apps /task'), () => openOrganisationApps(one), 'small', 'network')}
  </div>`
}

/** Opens the panel of one organisation, with its people, its ceiling and its integrations. */
export const openOrganisation = ({ orgId }: Organisation, tab: OrganisationTab = 'membros') => {
  const limits = limitsOf(orgId)
  const ceiling = newEdited<Grants>()
  const features = newEdited<Switches>()
  const people = organisationPeople(orgId)
  void members.load()
  const view = (one: Organisation) => ({
    name: html`<b>${one.name}</b>`,
    note: orgId,
    parts: {
      membros: { label: t('Membros'), title: t('Membros de'), body: html`${actions(one)} ${people()}` },
      teto: seesPlatform() && {
        label: t('Teto'),
        title: t('Teto da empresa:'),
        body: limits.view(({ provedores }) => quotaForm(ceiling.over(one.ceiling), provedores)),
        yes: t('Salvar teto'),
        save: () => change(setCeiling, { orgId, ceiling: changed(ceiling.before, ceiling.now) }),
      },
      integracoes: {
        label: t('Integrações'),
        title: t('Integrações da empresa:'),
        body: limits.view(all => switchesForm(features.over(one.features), all.features)),
        yes: t('Salvar integrações'),
        save: () => change(setOrganisationFeatures, { orgId, features: changed(features.before, features.now) }),
      },
    },
  })
  openRecord({ list: organisations, id: orgId, isThis: one => one.orgId === orgId, limits, tab, view })
}
