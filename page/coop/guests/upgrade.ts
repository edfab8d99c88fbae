import { becomeMember } from '../../../common/coop'
import { callService } from '../../account/call-service'
import { currentIdentity, initFirebase } from '../../account/firebase'
import { signUpError } from '../../account/gate'
import { setSession } from '../../account/session'
import { settings } from '../../account/settings'
import { fbAuthErrorMsg, fbSaveProfile, type User } from '../../account/user'
import { openDialog } from '../../kernel/dialog'
import { t, translatedError } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { newTaskRunner } from '../../kernel/work'
import { coopEndSession, publishMembership } from '../room/lifecycle'

/** Gives the guest's account an e-mail and a password. It stays the same account, with all that was done in it. */
const addCredentials = async (email: string, password: string) => {
  const client = await initFirebase()
  const user = client?.auth.currentUser
  if (!user) throw translatedError('Abra o link de convite novamente para criar sua conta.')
  // An earlier attempt may have got this far.
  if (!user.isAnonymous) return
  // Throws if this guest can't become a member, before a password is stored.
  await callService(becomeMember, { asks: true })
  const { EmailAuthProvider, linkWithCredential, sendEmailVerification } = client.identity
  await linkWithCredential(user, EmailAuthProvider.credential(email, password))
  if (settings.hosted?.embedded) return
  await sendEmailVerification(user).catch(error => console.warn('[Velmora] E-mail de verificação:', error))
}

/** Makes a guest who has a password a member. Also completes an upgrade that was interrupted. */
export const finishUpgrade = async (user: User) => {
  const identity = currentIdentity()
  if (!user.guest || !identity || identity.isAnonymous) return
  await callService(becomeMember, {})
  const email = identity.email ?? user.email
  const { serverTimestamp } = (await initFirebase())!.live
  await fbSaveProfile(identity.uid, { name: user.name, email, guest: false, upgradedAt: serverTimestamp() })
  publishMembership()
  await setSession({ ...user, email, guest: false })
  // A session that the host has ended stays open for guests only. A member goes on in the thread alone.
  if (state.coopSession?.isOver) coopEndSession()
  state.adminRole = 'domestic'
  void services.models?.invalidateUserFeatures()
}

let isOpen = false

/** Opens the dialog in which a guest creates an account. Returns a function that closes it, unless a password was typed. */
export const coopGuestOpenUpgrade = () => {
  if (isOpen) return
  isOpen = true
  const user = state.currentUser!
  const work = newTaskRunner()

  const coopGuestDoUpgrade = (event: SubmitEvent) => {
    const data = new FormData(event.currentTarget as HTMLFormElement)
    const [email, password, again] = ['email', 'password', 'again'].map(name => String(data.get(name)))
    return work.run(async () => {
      const wrong = signUpError(email, password, again)
      if (wrong) return { text: wrong }
      try {
        await addCredentials(email.trim().toLowerCase(), password)
        await finishUpgrade(user)
      } catch (error) {
        return { text: fbAuthErrorMsg(error as Error, 'Não foi possível criar a conta.') }
      }
      close()
      coopToast(t('Conta criada! Bem-vindo ao Velmora.'))
      ;(await import('../../onboarding/wizard')).openWizard()
      return undefined
    })
  }

  const passwordField = (id: string, name: string, label: string) =>
    html`<input class="field" id=${id} name=${name} type="password" autocomplete="new-password" ?autofocus=${name === 'password'} placeholder=${label} aria-label=${label} />`

  const close = openDialog({
    title: t('Criar minha conta'),
    look: 'guest-upgrade',
    body: () => html`<form id="coopGuestUp" novalidate @submit=${coopGuestDoUpgrade} @input=${work.forget}>
      ${
        services.guests?.coopGuestLockAtivo()
          ? html`<p><b>Seu acesso de convidado ficou somente leitura. Crie sua conta gratuita para continuar.</b></p>`
          : nothing
      }
      <p class="muted">Você mantém o que fez nesta sessão: a conta temporária vira sua conta oficial.</p>
      <input class="field" name="email" type="email" autocomplete="username" aria-label="E-mail" .defaultValue=${user.email} />
      ${passwordField('coopGuestUpPass', 'password', t('Senha (mínimo 8 caracteres)'))}
      ${passwordField('coopGuestUpPass2', 'again', t('Confirmar senha'))}
      <p class="says-bad" id="coopGuestUpError" role="alert" ?hidden=${!work.status?.text}>${work.status?.text}</p>
    </form>`,
    footer: () => html`<button class="btn" id="coopGuestUpCancel" @click=${() => close()}>Depois</button>
      <button class="btn go" id="coopGuestUpGo" form="coopGuestUp" ?disabled=${work.busy}>Criar minha conta</button>`,
    onClose() {
      isOpen = false
    },
  })
  return () => {
    const fields = document.querySelectorAll<HTMLInputElement>('#coopGuestUp [type=password]')
    if (isOpen && ![...fields].some(({ value }) => value)) close()
  }
}
