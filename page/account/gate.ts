import './gate.css'
import { brand, frame } from '../kernel/frame'
import { iconButton, spinner, wordButton } from '../kernel/icon'
import { i18nSavePref, t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { fbAuthAvailable } from './firebase'
import { type Step, showAuthStep, updateGate } from './gate-state'
import { claimInvite, inviteIsValid, pendingInvite } from './invite'
import {
  genOtpCode,
  getUsers,
  hashPassword,
  type LocalUser,
  passwordMatches,
  saveUsers,
  trySendEmailCode,
} from './local'
import { applyLocale, localeChoice } from './locale'
import { loginSuccess, setSession } from './session'
import { fbAuthErrorMsg, fbLogin, fbRegister, fbToAppUser } from './user'

const isValidEmail = (text: string) => /^[^\s@]+@[^\s@.][^\s@]*\.[^\s@]+$/.test(text.trim())

/** What is wrong with the e-mail address and passwords typed for a new account; '' if nothing is. */
export const signUpError = (email: string, password: string, repeated: string) => {
  if (!isValidEmail(email)) return t('E-mail inválido.')
  if (password.length < 8) return t('Senha deve ter mínimo 8 caracteres.')
  return password === repeated ? '' : t('As senhas não coincidem.')
}

const pwdStrength = (password: string): typeof state.gate.strength => {
  if (!password) return ''
  const [capital, digit, symbol] = [/[A-Z]/, /[0-9]/, /[^A-Za-z0-9]/].map(test => test.test(password))
  if (password.length < 8 || !(capital || digit)) return 'weak'
  return capital && digit && symbol ? 'strong' : 'medium'
}

/** Runs a form's action while its button shows `busy`, and shows the error that it returned or threw, if any. */
const runFormAction = async (busy: string, otherwise: string, action: () => Promise<string | undefined>) => {
  const { step } = state.gate
  if (state.gate.busy) return
  updateGate({ busy, error: '', success: '' })
  let error: string | undefined
  try {
    error = await action()
  } catch (failure) {
    error = fbAuthErrorMsg(failure as Error, otherwise)
  }
  updateGate({ busy: '', error: (step === state.gate.step && error) || '' })
}

const fields = (event: Event) => {
  const data = new FormData(event.target as HTMLFormElement)
  return (name: string) => String(data.get(name) ?? '')
}

const startLocalSession = async (user: LocalUser) => {
  const { id, name, email } = user
  await setSession({ ...fbToAppUser({ uid: '', email, displayName: name }, user), userId: id })
}

const doLogin = (event: Event) => {
  const field = fields(event)
  const email = field('email').trim()
  const password = field('password')
  void runFormAction(t('Entrando...'), 'Erro ao fazer login.', async () => {
    if (!email || !password) return t('Preencha todos os campos.')
    if (!isValidEmail(email)) return t('E-mail inválido.')
    if (fbAuthAvailable()) await setSession(await fbLogin(email, password))
    else {
      const user = (await getUsers()).find(one => one.email.toLowerCase() === email.toLowerCase())
      if (!user || !(await passwordMatches(password, user.passwordHash))) return t('E-mail ou senha incorretos.')
      if (!user.verified) return t('Conta não verificada. Crie sua conta novamente.')
      await startLocalSession(user)
    }
    void loginSuccess()
  })
}

const doRegister = (event: Event) => {
  const field = fields(event)
  const [name, email, invite] = ['name', 'email', 'invite'].map(one => field(one).trim())
  const password = field('password')
  const lang = field('lang')
  const country = field('country')
  void runFormAction(t('Verificando convite...'), 'Erro ao criar conta.', async () => {
    if (!name || !email || !password || !field('again') || !invite) {
      return t('Preencha todos os campos, incluindo o código de convite.')
    }
    const error = signUpError(email, password, field('again'))
    if (error) return error
    if (!(await inviteIsValid(invite))) return t('Código de convite inválido. Peça um convite ao administrador.')
    updateGate({ busy: t('Criando conta...') })
    if (fbAuthAvailable()) {
      const user = await fbRegister(email.toLowerCase(), password, { name, lang, country })
      // The account needs its role before anything asks for it. If the claim fails, each sign-in tries again.
      pendingInvite.keep(user.userId, invite)
      await claimInvite(invite)
        .then(() => pendingInvite.forget(user.userId))
        .catch(error => console.warn('[Velmora] claim-invite falhou:', error))
      await setSession(user)
      void loginSuccess()
      return
    }
    const users = await getUsers()
    const existing = users.find(one => one.email.toLowerCase() === email.toLowerCase())
    if (existing?.verified) return t('Este e-mail já está cadastrado.')
    const user: LocalUser = {
      id: Date.now(),
      name,
      email: email.toLowerCase(),
      passwordHash: await hashPassword(password),
      verified: false,
      lang,
      country,
      createdAt: new Date().toISOString(),
    }
    await saveUsers([...users.filter(one => one !== existing), user])
    await sendCode(user)
    showAuthStep('authVerify')
  })
}

const sendCode = async (user: LocalUser) => {
  const code = genOtpCode()
  const expiresAt = Date.now() + 15 * 60 * 1000
  state.pendingVerification = { userId: user.id, email: user.email, code, expiresAt, sent: false }
  const sent = await trySendEmailCode(user.email, user.name, code)
  if (state.pendingVerification?.code === code) state.pendingVerification.sent = sent
}

const doVerify = (event: Event) => {
  const data = new FormData(event.target as HTMLFormElement)
  const typed = data.getAll('digit').join('')
  const pending = state.pendingVerification
  void runFormAction(t('Verificando...'), 'Erro ao criar conta.', async () => {
    if (typed.length < 6) return t('Digite os 6 dígitos do código.')
    if (!pending) return t('Sessão expirada. Registre-se novamente.')
    if (Date.now() > pending.expiresAt) {
      state.pendingVerification = null
      return t('Código expirado (15 min). Registre-se novamente.')
    }
    if (typed !== pending.code) return t('Código incorreto.')
    const users = await getUsers()
    const user = users.find(one => one.id === pending.userId)
    if (!user) return t('Usuário não encontrado.')
    user.verified = true
    await saveUsers(users)
    await startLocalSession(user)
    state.pendingVerification = null
    updateGate({ success: t('✓ Conta verificada! Entrando...') })
    // Keep the button busy until the form has gone: a second click would find no code to compare with.
    await new Promise(done => setTimeout(done, 800))
    void loginSuccess()
  })
}

const resendCode = async (event: Event) => {
  const form = (event.target as HTMLElement).closest('form')!
  const pending = state.pendingVerification
  if (!pending) return updateGate({ error: t('Sessão expirada. Registre-se novamente.'), success: '' })
  const user = (await getUsers()).find(one => one.id === pending.userId)
  if (user) await sendCode(user)
  form.reset()
  form.querySelector('input')!.focus()
  updateGate({ error: '', success: t('Código reenviado!') })
}

const inputs = (box: Element) => [...box.parentElement!.querySelectorAll('input')]

const otpMove = (event: Event) => {
  const box = event.target as HTMLInputElement
  const digits = box.value.replace(/\D/g, '')
  const boxes = inputs(box)
  const at = boxes.indexOf(box)
  // A pasted code fills the boxes from here on.
  boxes.slice(at, at + Math.max(digits.length, 1)).forEach((digitBox, index) => {
    digitBox.value = digits[index] ?? ''
  })
  if (digits) boxes[Math.min(at + digits.length, 5)].focus()
}

const otpKey = (event: KeyboardEvent) => {
  const box = event.target as HTMLInputElement
  if (event.key === 'Backspace' && !box.value) inputs(box)[inputs(box).indexOf(box) - 1]?.focus()
}

/** Selects the digit in a box, so that typing replaces it. */
const otpSelect = (event: Event) => (event.target as HTMLInputElement).select()

const chooseLocale = async (event: Event) => {
  await applyLocale(event)
  i18nSavePref()
}

const messages = () => html`
  <p class="gate-error" role="alert" ?hidden=${!state.gate.error}>${state.gate.error}</p>
  <p class="gate-success" role="status" ?hidden=${!state.gate.success}>${state.gate.success}</p>`

const passwordField = (
  name: string,
  label: string,
  hint: string,
  autocomplete: string,
  onInput?: (event: Event) => void,
) => {
  const seen = state.gate.seen.includes(name)
  const toggle = () =>
    updateGate({ seen: seen ? state.gate.seen.filter(one => one !== name) : [...state.gate.seen, name] })
  return html`<label for="gate-${name}">${label}</label>
    <span class="secret">
    <input class="field" id="gate-${name}" name=${name} type=${seen ? 'text' : 'password'} placeholder=${hint} autocomplete=${autocomplete} @input=${onInput} />
    ${iconButton(seen ? 'eye-off' : 'eye', t('Mostrar ou ocultar a senha'), toggle, { pressed: seen })}
  </span>`
}

const email = () => html`
  <label for="gate-email">E-mail</label>
  <input class="field" id="gate-email" name="email" type="email" placeholder="voce@exemplo.com" autocomplete="username" />`

const submitButton = (label: string) => html`
  <button class="btn go" ?disabled=${!!state.gate.busy}>
    ${state.gate.busy ? html`${spinner()} ${state.gate.busy}` : label}
  </button>`

const backButton = (step: Step) => wordButton(t('Voltar'), () => showAuthStep(step), 'quiet small back', 'arrow-left')

const steps: Record<Step, () => unknown> = {
  authLogin: () => html`<form novalidate @submit=${doLogin}>
    ${brand()}
    <p class="tagline">Sua IA criativa local</p>
    ${messages()} ${email()}
    ${passwordField('password', t('Senha'), '••••••••', 'current-password')} ${submitButton(t('Entrar'))}
    <p class="minor other">
      Não tem conta? <button class="link" type="button" @click=${() => showAuthStep('authRegister')}>Criar conta</button>
    </p>
  </form>`,
  authRegister: () => html`<form novalidate @submit=${doRegister}>
    ${backButton('authLogin')} ${messages()}
    <label for="gate-name">Nome</label>
    <input class="field" id="gate-name" name="name" placeholder="Seu nome" autocomplete="name" />
    ${email()}
    ${passwordField('password', t('Senha'), t('Mínimo 8 caracteres'), 'new-password', event =>
      updateGate({ strength: pwdStrength((event.target as HTMLInputElement).value) }),
    )}
    <div class="strength ${state.gate.strength}"><i></i></div>
    ${passwordField('again', t('Confirmar senha'), t('Repita a senha'), 'new-password')}
    <label for="gate-invite">Código de convite</label>
    <input class="field code" id="gate-invite" name="invite" placeholder="Código recebido do administrador" autocomplete="off" spellcheck="false" />
    ${localeChoice(chooseLocale)}
    ${submitButton(t('Criar conta'))}
    <p class="minor other">
      Já tem conta? <button class="link" type="button" @click=${() => showAuthStep('authLogin')}>Entrar</button>
    </p>
  </form>`,
  authVerify: () => {
    const pending = state.pendingVerification
    return html`<form novalidate @submit=${doVerify}>
      ${backButton('authRegister')} ${messages()}
      <p>Conta criada! Para validar seu acesso, insira o código de 6 dígitos.</p>
      ${
        pending?.sent
          ? html`<p class="muted">${t('Um código foi enviado para ')}<b>${pending.email}</b></p>`
          : html`<p class="muted">(EmailJS não configurado — use o código abaixo)</p>
              <div class="shown-code"><output>${pending?.code ?? '------'}</output><span>Copie este código e insira abaixo</span></div>`
      }
      <div class="digits" @input=${otpMove} @keydown=${otpKey} @focusin=${otpSelect}>
        ${[1, 2, 3, 4, 5, 6].map(
          place =>
            html`<input class="field" name="digit" inputmode="numeric" autocomplete="one-time-code" aria-label=${place} ?autofocus=${place === 1} />`,
        )}
      </div>
      ${submitButton(t('Verificar'))}
      ${wordButton(t('Reenviar código'), resendCode, 'quiet')}
    </form>`
  },
}

/** A hint that the style shows after ten seconds, with a button: an app on a phone's home screen has no other way to reload. */
const slowHint = () => html`<div class="late">
  <p>Isto está demorando mais que o normal. Verifique sua internet e feche outras janelas do Velmora.</p>
  ${wordButton(t('Recarregar a página'), () => location.reload())}
</div>`

const cover = () => {
  const { gate } = state
  if (!gate.shown) return
  return html`<div class="gate ${gate.leaving ? 'leaving' : ''}" id="loginOverlay">
    ${
      gate.booting === null
        ? html`<div class="over gate-panel" @input=${() => updateGate({ error: '' })}>${steps[gate.step]()}</div>`
        : html`<div role="status">
            <p class="row booting">${spinner()} ${gate.booting}</p>
            ${state.isDeviceFull ? '' : slowHint()}
          </div>`
    }
  </div>`
}
frame.cover.add({ name: 'gate', view: cover })
