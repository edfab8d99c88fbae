import type { Grants, Switches } from '../../../common/access'
import { applyChanges, changedFields } from '../../../common/concurrent-edits'
import { type MemberEntry, setUserFeatures, setUserGrants, userUsage } from '../../../common/console/people'
import { callService } from '../../account/call-service'
import { newSource } from '../../account/source'
import { wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { sendChange } from './change'
import { limitsOf, members, organisationAndEmail, organisations } from './lists'
import { adminToggleDisable, mayChange } from './member-changes'
import { memberName } from './members'
import { onboardingAnswers } from './onboarding-answers'
import { openRecord } from './panel'
import { avatarIniciais } from './person'
import { quotaForm } from './quotas'
import { newRecordEdit } from './record-edit'
import { papelLabel, seesPlatform } from './role'
import { exceptionsForm } from './switches'
import { usageTable } from './usage'

export type MemberTab = 'uso' | 'cotas' | 'integracoes' | 'onboarding'

/** Opens the panel of one person, with their usage and the settings for them alone. */
export const openMember = ({ uid, orgId }: MemberEntry, tab: MemberTab = 'uso') => {
  const limits = limitsOf(orgId)
  const usage = newSource(`usage/${uid}`, () => callService(userUsage, { uid }))
  const grants = newRecordEdit<Grants>()
  const features = newRecordEdit<Switches>()
  const isThis = (one: MemberEntry) => one.uid === uid
  void usage.load()
  if (seesPlatform() && !organisations.value) void organisations.load()

  const view = (member: MemberEntry, tab: string, show: (tab: MemberTab) => void) => {
    const { name, email, role, disabled } = member
    const isEditable = mayChange(member)
    return {
      badge: avatarIniciais(name || email || uid),
      name: html`<b>${memberName(member)}</b>${
        tab === 'uso' || tab === 'cotas' ? html` <span class="muted">(${papelLabel(role)})</span>` : nothing
      }`,
      note: organisationAndEmail(member),
      parts: {
        uso: {
          label: t('Uso'),
          title: t('Uso de'),
          body: usage.view(used => usageTable(used, limits.value?.provedores ?? []), t('Carregando uso…')),
          foot: isEditable && wordButton(t('Ajustar cotas deste usuário'), () => show('cotas')),
        },
        cotas: isEditable && {
          label: t('Cotas'),
          title: t('Cota de:'),
          body: limits.view(
            ({
              provedores,
              roleGrants,
            }) => html`${quotaForm(grants.fieldsFor(member.grants), provedores, roleGrants[role])}
              ${seesPlatform() ? nothing : html`<p>O teto da sua empresa prevalece: valores acima dele são reduzidos automaticamente ao salvar.</p>`}`,
          ),
          saving: {
            edit: grants,
            label: t('Salvar cota'),
            save: () => sendChange(setUserGrants, { uid, grants: changedFields(grants.before, grants.now) }),
          },
        },
        integracoes: isEditable && {
          label: t('Integrações'),
          title: t('Integrações de:'),
          body: limits.view(
            all => html`${exceptionsForm(features.fieldsFor(member.features), all.features, t('Herdar do perfil'))}
              <p>Herdar segue o padrão do perfil. Ligado/Desligado é exceção só para este usuário.</p>
              ${seesPlatform() ? nothing : html`<p>Uma integração desligada na empresa não pode ser ligada aqui — o teto da empresa prevalece.</p>`}`,
          ),
          saving: {
            edit: features,
            label: t('Salvar integrações'),
            async save() {
              await members.load()
              const stored = members.value?.find(isThis) ?? member
              await sendChange(setUserFeatures, {
                uid,
                features: applyChanges(stored.features, features.before, features.now),
              })
            },
          },
        },
        onboarding: seesPlatform() && {
          label: t('Onboarding'),
          title: `${t('Respostas do onboarding')}:`,
          body: onboardingAnswers(member),
        },
      },
      foot:
        isEditable &&
        wordButton(
          disabled ? t('Reativar') : t('Desativar'),
          () => adminToggleDisable(member, !disabled),
          'quiet ends',
        ),
    }
  }
  openRecord({ list: members, id: uid, isThis, limits, tab, view })
}
