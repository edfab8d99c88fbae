import './superadmins.css'
import { addSuperadmin } from '../../../common/console/people'
import { runOrAlert } from '../../account/source'
import { showAlert } from '../../kernel/dialog'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { sendChange } from '../company/change'
import { openAdminConsole } from '../company/frame'
import { confirmPromotion, grantByEmail } from '../company/member-changes'
import { platformParts } from '../company/tabs'

const promote = async (event: SubmitEvent) => {
  const field = (event.currentTarget as HTMLFormElement).querySelector('input')!
  const email = field.value.trim()
  if (!email) return showAlert(t('Digite o e-mail.'))
  if (!(await confirmPromotion(email))) return
  await runOrAlert(async () => {
    if (!(await grantByEmail(email, isSure => sendChange(addSuperadmin, { email, isSure })))) return
    field.value = ''
    await showAlert(t('Feito. {email} agora é SuperAdmin.', { email }))
  })
}

const replayWizard = async () => (await import('../../onboarding/wizard')).openWizard(true)

/** Starts the tour, which leaves the console and returns to it at the end. */
const replayTour = async () => (await import('../../onboarding/tour')).startTour(() => openAdminConsole('plataforma'))

platformParts.add({
  name: 'superadmins',
  label: 'SuperAdmins',
  icon: 'shield-check',
  order: 60,
  view: () => html`
    <header class="row console-head"><h2>SuperAdmins</h2></header>
    <form class="console-card promote" novalidate @submit=${promote}>
      <p>
        <input class="field" type="email" autocomplete="off" placeholder="pessoa@exemplo.com" aria-label="E-mail" />
        <button class="btn go">${icon('shield-check')}Promover a SuperAdmin</button>
      </p>
      <p class="muted">A pessoa precisa já ter criado conta. Um SuperAdmin controla toda a plataforma — conceda com cuidado. Para ver e rebaixar SuperAdmins, use a aba Usuários (Mudar papel).</p>
    </form>
    <section class="console-card replay">
      <h3>${icon('play', 'faint')}Onboarding — replay</h3>
      <p class="muted">Use o replay para conferir o fluxo depois de cada atualização. Nenhuma resposta da sua conta é alterada.</p>
      <p>
        ${wordButton(t('Rever wizard de onboarding'), replayWizard, '', 'list-checks')}
        ${wordButton(t('Rever tour guiado'), replayTour, '', 'route')}
      </p>
    </section>`,
})
