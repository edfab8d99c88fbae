import type { Grants, Switches } from '../../../common/access'
import { changedFields } from '../../../common/concurrent-edits'
import {
  type Organisation,
  setCeiling,
  setOrganisationAdmin,
  setOrganisationFeatures,
} from '../../../common/console/organisations'
import { runOrAlert } from '../../account/source'
import { askConfirmation, showAlert, vxPrompt } from '../../kernel/dialog'
import { wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { openOrganisationApps } from '../system/task-apps'
import { sendChange } from './change'
import { verComo } from './frame'
import { limitsOf, members, organisationName, organisations } from './lists'
import { grantByEmail } from './member-changes'
import { organisationPeople } from './organisation-people'
import { openRecord } from './panel'
import { quotaForm } from './quotas'
import { newRecordEdit } from './record-edit'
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
  const oldOrgId = members.value?.find(one => one.email === email.toLowerCase())?.orgId
  if (oldOrgId && oldOrgId !== orgId) {
    const warning = t(
      'Esta pessoa já é da empresa "{empresa}".\n\nUma conta só fica em uma empresa. Se mudar, ela perde o acesso às APIs, cotas e bases de conhecimento de lá.',
      { empresa: organisationName(oldOrgId) },
    )
    if (!(await askConfirmation(warning, t('Mudar de empresa')))) return
  }
  await runOrAlert(async () => {
    const done = await grantByEmail(email, isSure => sendChange(setOrganisationAdmin, { orgId, email, isSure }))
    if (!done) return
    void Promise.all([organisations.load(), members.load()])
    await showAlert(
      done.manteveSuperadmin
        ? t('Feito. A conta continua SuperAdmin e agora administra esta empresa.')
        : t('Feito. Usuário definido como Admin de empresa.'),
    )
  })
}

const actions = (organisation: Organisation) => {
  const { orgId, name: orgName } = organisation
  return html`<div class="wraps panel-actions">
    ${
      seesPlatform()
        ? [
            wordButton(t('Definir admin'), () => adminSetOrgAdmin(organisation), 'small', 'user-cog'),
            wordButton(t('Ver como admin'), () => verComo({ role: 'orgadmin', orgId, orgName }), 'small', 'eye'),
            wordButton(t('Ver como membro'), () => verComo({ role: 'member', orgId, orgName }), 'small', 'eye'),
          ]
        : nothing
    }
    ${wordButton(t('Apps /task'), () => openOrganisationApps(organisation), 'small', 'network')}
  </div>`
}

/** Opens the panel of one organisation, with its people, its ceiling and its integrations. */
export const openOrganisation = ({ orgId }: Organisation, tab: OrganisationTab = 'membros') => {
  const limits = limitsOf(orgId)
  const ceiling = newRecordEdit<Grants>()
  const features = newRecordEdit<Switches>()
  const people = organisationPeople(orgId)
  void members.load()
  const view = (organisation: Organisation) => ({
    name: html`<b>${organisation.name}</b>`,
    note: orgId,
    parts: {
      membros: { label: t('Membros'), title: t('Membros de'), body: html`${actions(organisation)} ${people()}` },
      teto: seesPlatform() && {
        label: t('Teto'),
        title: t('Teto da empresa:'),
        body: limits.view(({ provedores }) => quotaForm(ceiling.fieldsFor(organisation.ceiling), provedores)),
        saving: {
          edit: ceiling,
          label: t('Salvar teto'),
          save: () => sendChange(setCeiling, { orgId, ceiling: changedFields(ceiling.before, ceiling.now) }),
        },
      },
      integracoes: {
        label: t('Integrações'),
        title: t('Integrações da empresa:'),
        body: limits.view(all => switchesForm(features.fieldsFor(organisation.features), all.features)),
        saving: {
          edit: features,
          label: t('Salvar integrações'),
          save: () =>
            sendChange(setOrganisationFeatures, { orgId, features: changedFields(features.before, features.now) }),
        },
      },
    },
  })
  openRecord({ list: organisations, id: orgId, isThis: one => one.orgId === orgId, limits, tab, view })
}
