import './invite-panel.css'
import { createInvite } from '../../../common/console/people'
import { failureBox } from '../../account/source'
import { showAlert } from '../../kernel/dialog'
import { bound } from '../../kernel/fields'
import { icon, iconButton, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState, state } from '../../kernel/state'
import { newTaskRunner, spinnerIf, workFailure } from '../../kernel/work'
import { sendChange } from './change'
import { adminCopiarConvite } from './invitation'
import { invites, organisations, visibleOrganisations } from './lists'
import { organisationOptions } from './organisation-choice'
import { closePanel, openPanel, panelView, sidePanel } from './panel'
import { roleOptions } from './person'
import { seesPlatform } from './role'

/** The form's fields. They outlast the panel, since nobody wants to type a hundred addresses twice. */
const draft = ownState('newInvites', () => ({
  emails: '',
  role: 'member' as 'member' | 'orgadmin',
  orgId: null as string | null,
}))

/** Splits a pasted list of addresses at commas, semicolons and line breaks. */
export const addressesIn = (text: string) =>
  text
    .split(/[,;，；、\n\r]+/)
    .map(one => one.trim().toLowerCase())
    .filter(Boolean)

interface InviteResult {
  email: string
  code?: string
  failure?: string
}

const line = ({ email, code, failure }: InviteResult) => html`<li class="row">
  <span class="grow cut">${email}</span>
  ${
    code
      ? html`<code>${code}</code>
          ${iconButton('copy', t('Copiar código'), () => adminCopiarConvite({ code, email }))}`
      : html`<span class="says-bad">${failure}</span>`
  }
</li>`

/** Opens the panel that creates invitation codes for one organisation, one for each address. */
export const openInvitePanel = (preselected: string | null) => {
  draft.orgId = preselected ?? draft.orgId
  // The role goes with the addresses that it was chosen for: the next ones would become admins, too.
  if (!draft.emails.trim()) draft.role = 'member'
  let results: InviteResult[] = []
  const work = newTaskRunner()
  let isStopped = false
  if (seesPlatform()) void organisations.load()
  const chosenOrgId = () => (seesPlatform() ? (draft.orgId ?? visibleOrganisations()[0]?.orgId ?? null) : null)
  /** Before the organisations are loaded, the person can't see which one is selected, and so can't invite. */
  const isWaiting = () => seesPlatform() && !organisations.value

  const enviarConvites = async () => {
    const { emails: typed, role } = draft
    const emails = addressesIn(typed)
    const orgId = chosenOrgId()
    if (seesPlatform() && !orgId) throw new Error(t('Crie uma empresa antes (aba Organização).'))
    if (!emails.length) throw new Error(t('Informe ao menos um e-mail.'))
    results = []
    const session = state.answers
    for (const email of emails) {
      if (isStopped || state.answers !== session) break
      redraw()
      results.push(
        await sendChange(createInvite, { email, role, orgId }).then(
          ({ code }) => ({ email, code }),
          error => ({ email, failure: error.message }),
        ),
      )
    }
    if (state.answers !== session) return undefined
    const failed = results.filter(one => one.failure)
    // Addresses that failed or weren't sent stay in the field, to be corrected and sent again.
    const remaining = [...failed.map(one => one.email), ...emails.slice(results.length)]
    if (draft.emails === typed) draft.emails = remaining.join('\n')
    void invites.load()
    if (failed.length && !isStopped && sidePanel.now !== panel) {
      void showAlert(failed.map(one => `${one.email}: ${one.failure}`).join('\n'))
    }
    return undefined
  }

  const leave = () => {
    isStopped = true
    closePanel()
  }

  const panel = openPanel('invite', () =>
    panelView({
      title: html`<b>Convidar para a empresa</b>`,
      submit: () => work.run(enviarConvites),
      body: html`<div class="console-fields">
          <label>
            <span>E-mails (separe por vírgula ou quebra de linha)</span>
            <textarea
              class="field"
              id="convEmails"
              rows="3"
              spellcheck="false"
              placeholder="ana@empresa.com, joao@empresa.com"
              ${bound(draft, 'emails', work.forget)}
            ></textarea>
          </label>
          <label>
            <span>Perfil de quem entrar</span>
            <select class="field" ${bound(draft, 'role')}>${roleOptions(['member', 'orgadmin'], draft.role)}</select>
          </label>
          ${
            seesPlatform()
              ? html`<label>
                  <span>Empresa</span>
                  <select class="field" ${bound(draft, 'orgId')}>${organisationOptions(chosenOrgId())}</select>
                </label>`
              : nothing
          }
          ${isWaiting() && organisations.failure ? failureBox(organisations.failure, organisations.load) : nothing}
        </div>
        ${workFailure(work)}
        <ul class="made-invites" aria-live="polite">${results.map(line)}</ul>
        ${work.busy ? html`<p>${spinnerIf(true)} Gerando...</p>` : nothing}
        ${
          results.length && !work.busy
            ? html`<p>Envie cada código para a pessoa — o sistema ainda não dispara e-mail. <span>Cada código só funciona no e-mail para o qual foi gerado.</span></p>`
            : nothing
        }`,
      foot: html`
        <button class="btn go" ?disabled=${work.busy || isWaiting()}>${icon('mail')}Gerar convites</button>
        ${wordButton(results.length && !work.busy ? t('Fechar') : t('Cancelar'), leave, 'quiet')}`,
    }),
  )
  redraw(() => document.querySelector<HTMLElement>('#convEmails')?.focus())
}
