import { type InviteEntry, revokeInvite } from '../../../common/console/people'
import { copyText } from '../../chat/actions'
import { askConfirmation, showAlert } from '../../kernel/dialog'
import { wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { sendChange, showChange } from './change'
import { invites, organisationName, organisations } from './lists'
import { closePanel, isOpen, openPanel, panelView } from './panel'
import { avatarIniciais } from './person'
import { papelLabel } from './role'

export const adminCopiarConvite = async ({ code, email }: Pick<InviteEntry, 'code' | 'email'>) => {
  if (await copyText(code)) {
    await showAlert(`${t('Código copiado: {codigo}', { codigo: code })}\n\n${t('Vale só para {email}', { email })}`)
  }
}

/** Activates or revokes an invitation code. */
export const setActive = async (invite: InviteEntry, active: boolean) => {
  const { code } = invite
  await showChange(invite, { active }, () => sendChange(revokeInvite, { code, active }))
  await invites.load()
}

export const adminRevogarConvite = async (invite: InviteEntry) => {
  const question = t('Cancelar este convite? O código deixa de funcionar.')
  if (!(await askConfirmation(question, t('Cancelar convite'), true))) return
  if (isOpen(invite.code)) closePanel()
  await setActive(invite, false)
}

/** Opens a panel with the invitation of somebody who hasn't joined yet. */
export const openInvitation = (invite: InviteEntry) => {
  const { code, email, role, orgId } = invite
  if (orgId && !organisations.value) void organisations.load()
  openPanel(code, () =>
    panelView({
      badge: avatarIniciais(email!),
      title: html`<b>${email}</b>`,
      note: t('ainda não entrou'),
      body: html`<dl class="answers lined">
        <div><dt>Código</dt><dd><code>${code}</code></dd></div>
        <div><dt>Perfil</dt><dd>${papelLabel(role)}</dd></div>
        ${orgId ? html`<div><dt>Empresa</dt><dd>${organisationName(orgId)}</dd></div>` : ''}
      </dl>`,
      foot: html`
        ${wordButton(t('Copiar código'), () => adminCopiarConvite(invite), 'go', 'copy')}
        ${wordButton(t('Cancelar convite'), () => adminRevogarConvite(invite), 'quiet ends')}`,
    }),
  )
}
