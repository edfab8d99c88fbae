import type { Grants, Switches } from '../../../common/access'
import { type MemberEntry, setUserFeatures, setUserGrants, userUsage } from '../../../common/console/people'
import { ask } from '../../account/ask'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { newEdited } from './edited'
import { limitsOf, members, organisations, placeOf } from './lists'
import { adminToggleDisable, mayChange } from './member-changes'
import { memberName } from './members'
import { onboardingAnswers } from './onboarding-answers'
import { choiceBar, closePanel, openPanel, panelView } from './panel'
import { avatarIniciais } from './person'
import { quotaForm } from './quotas'
import { papelLabel, seesPlatform } from './role'
import { attempt, change, newSource } from './source'
import { exceptionsForm } from './switches'
import { usageTable } from './usage'

export type MemberTab = 'uso' | 'cotas' | 'integracoes' | 'onboarding'

const closeButton = (label: unknown, look = '') =>
  html`<button class="btn quiet ${look}" type="button" @click=${closePanel}>${label}</button>`

/** Shows one person beside the list: what they use, and what was set for them alone. */
export const openMember = ({ uid, orgId }: MemberEntry, tab: MemberTab = 'uso') => {
  const limits = limitsOf(orgId)
  const usage = newSource(`usage/${uid}`, () => ask(userUsage, { uid }))
  const grants = newEdited<Grants>()
  const features = newEdited<Switches>()
  void limits.load()
  void usage.load()
  void members.load()
  if (seesPlatform() && !organisations.value) void organisations.load()

  const show = (next: MemberTab) => {
    tab = next
    redraw()
  }
  interface Part {
    title: string
    body: unknown
    foot: unknown
    save?: () => Promise<void>
  }
  const parts: Record<MemberTab, (member: MemberEntry) => Part> = {
    uso: member => ({
      title: t('Uso de'),
      body: usage.view(used => usageTable(used, limits.value?.provedores ?? []), t('Carregando uso…')),
      foot: mayChange(member)
        ? html`<button class="btn" type="button" @click=${() => show('cotas')}>Ajustar cotas deste usuário</button>
            ${closeButton(t('Fechar'), 'spare')}`
        : closeButton(t('Fechar')),
    }),
    cotas: member => ({
      title: t('Cota de:'),
      body: limits.view(
        ({
          provedores,
          roleGrants,
        }) => html`${quotaForm(grants.over(member.grants), provedores, roleGrants[member.role])}
          ${seesPlatform() ? nothing : html`<p>O teto da sua empresa prevalece: valores acima dele são reduzidos automaticamente ao salvar.</p>`}`,
      ),
      foot: html`<button class="btn go" ?disabled=${!limits.value}>Salvar cota</button>${closeButton(t('Cancelar'))}`,
      save: () => change(setUserGrants, { uid, grants: grants.changes() }),
    }),
    integracoes: member => ({
      title: t('Integrações de:'),
      body: limits.view(
        all => html`${exceptionsForm(features.over(member.features), all.features, t('Herdar do perfil'))}
          <p>Herdar segue o padrão do perfil. Ligado/Desligado é exceção só para este usuário.</p>
          ${seesPlatform() ? nothing : html`<p>Uma integração desligada na empresa não pode ser ligada aqui — o teto da empresa prevalece.</p>`}`,
      ),
      foot: html`<button class="btn go" ?disabled=${!limits.value}>Salvar integrações</button>${closeButton(t('Cancelar'))}`,
      async save() {
        await members.load()
        const stored = members.value?.find(one => one.uid === uid) ?? member
        await change(setUserFeatures, { uid, features: features.onto(stored.features) })
      },
    }),
    onboarding: member => ({
      title: `${t('Respostas do onboarding')}:`,
      body: onboardingAnswers(member),
      foot: closeButton(t('Fechar')),
    }),
  }

  const panel = openPanel(uid, () => {
    const member = members.value?.find(one => one.uid === uid)
    if (!member) return undefined
    const { title, body, foot, save } = parts[tab](member)
    const tabs: [MemberTab, string][] = [['uso', t('Uso')]]
    if (mayChange(member)) tabs.push(['cotas', t('Cotas')], ['integracoes', t('Integrações')])
    if (seesPlatform()) tabs.push(['onboarding', t('Onboarding')])
    return panelView({
      badge: avatarIniciais(member.name || member.email || uid),
      title: html`${title} <b>${memberName(member)}</b>${
        tab === 'uso' || tab === 'cotas' ? html` <span class="muted">(${t(papelLabel(member.role))})</span>` : nothing
      }`,
      note: placeOf(member),
      head: tabs.length > 1 ? choiceBar(tabs, tab, show) : nothing,
      body,
      submit: async () => {
        if (!save) return
        if ((await attempt(save)) && state.consolePanel === panel) closePanel()
        await members.load()
      },
      foot: html`${foot}${
        mayChange(member)
          ? html`<button class="btn quiet ends" type="button" @click=${() => adminToggleDisable(member, !member.disabled)}>
              ${member.disabled ? t('Reativar') : t('Desativar')}
            </button>`
          : nothing
      }`,
    })
  })
}
