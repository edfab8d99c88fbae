import './coop-guest.css'
import { checkRoom } from '../../common/coop'
import { isRoomCode, roomCodeIn } from '../../common/rooms'
import { fetchRoute, refusalText } from '../account/call-service'
import { initFirebase, webSocketWarning } from '../account/firebase'
import { fbSaveProfile } from '../account/user'
import { roomToJoin } from '../coop/guests/tab-values'
import { formValues } from '../kernel/fields'
import { brand } from '../kernel/frame'
import { i18nLoadPref, t, translatedError } from '../kernel/language'
import { html, nothing, redraw, setRootView } from '../kernel/markup'

/* The page where somebody without an account enters a room. The program itself starts after that. */

const address = new URLSearchParams(location.search)
const linked = roomCodeIn(address.get('room') ?? address.get('coop') ?? '')
/** The code of the room in the link; empty if there is none. */
const room = isRoomCode(linked) ? linked : ''

let title = ''
/** The progress of entering, or why it failed. */
let entryStatus: { progress?: string; error?: string } = {}

const show = (next: typeof entryStatus) => {
  entryStatus = next
  redraw()
}

const goIn = (code: string) => location.replace(`/?coop=${code}`)

const signIn = async () => {
  const client = await initFirebase()
  if (!client) throw new Error('offline')
  await client.auth.authStateReady()
  return client.auth.currentUser ?? (await client.identity.signInAnonymously(client.auth)).user
}

const enter = async (typed: Record<string, string>) => {
  const { name } = typed
  const email = typed.email.toLowerCase()
  const code = room || roomCodeIn(typed.code)
  if (!name) throw translatedError('Informe seu nome.')
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) throw translatedError('Informe um e-mail válido.')
  if (!isRoomCode(code)) throw translatedError('Informe o código da sala (8 caracteres).')
  show({ progress: t('Verificando a sala…') })
  const response = await fetchRoute(checkRoom, { code }).catch(() => null)
  const roomStatus = await response?.json().catch(() => null)
  if (!response?.ok || !roomStatus) {
    throw new Error(refusalText(roomStatus) ?? t('Não foi possível validar a sala. Tente novamente em instantes.'))
  }
  if (!roomStatus.hostOnline) {
    throw translatedError('O anfitrião não está na sala agora. Convidados só podem entrar enquanto ele estiver online.')
  }
  if (roomStatus.isFull) throw translatedError('A sala está cheia (6 participantes).')
  const warning = await webSocketWarning()
  if (warning) throw new Error(warning)
  title = roomStatus.title ?? ''
  show({ progress: t('Criando acesso temporário…') })
  try {
    const { uid, isAnonymous } = await signIn()
    // Without a profile, guests have no name in the room, but they can take part.
    if (isAnonymous) await fbSaveProfile(uid, { name: name.slice(0, 60), email, guest: true, createdAt: Date.now() })
    show({ progress: t('Acesso criado — entrando no app…') })
    // Then the program doesn't ask for the name again.
    roomToJoin.set(code)
    goIn(code)
  } catch (error) {
    console.warn('[guest] signUp falhou:', error)
    throw translatedError('Não foi possível criar o acesso temporário. Tente novamente.')
  }
}

const view = () => html`<main class="guest-entry">
  <form
    novalidate
    @submit=${(event: Event) => enter(formValues(event)).catch(({ message }) => show({ error: message }))}
    @input=${() => show({ progress: entryStatus.progress })}
  >
    ${brand()}
    <h1 id="titulo">Você foi convidado para uma sessão CO-OP</h1>
    <p class="muted" id="subtitulo">
      Entre com seu e-mail e o código da sala. Você recebe um acesso temporário — sem criar conta agora — e pode colaborar enquanto o anfitrião estiver online.
    </p>
    ${
      room
        ? html`<p id="salaInfo">Sala <b class="chip accent" id="salaPill">${room}</b> ${title && `· ${title}`}</p>`
        : nothing
    }
    <label for="nome">Seu nome</label>
    <input class="field" id="nome" name="name" maxlength="60" autocomplete="name" />
    <label for="email">Seu e-mail</label>
    <input class="field" id="email" name="email" type="email" maxlength="120" autocomplete="email" />
    ${
      room
        ? nothing
        : html`<label for="codigo">Código da sala</label>
            <input class="field code" id="codigo" name="code" autocomplete="off" spellcheck="false" />`
    }
    <p class="says-bad" id="erro" role="alert" ?hidden=${!entryStatus.error}>${entryStatus.error}</p>
    <button class="btn go" id="btnEntrar" ?disabled=${!!entryStatus.progress}>${entryStatus.progress || t('Entrar como convidado')}</button>
    <p class="faint" id="nota">
      Seu acesso termina quando o anfitrião sair da sala ou cancelar a sessão CO-OP. Dentro do app você pode criar sua conta oficial e manter tudo o que fez.
    </p>
  </form>
</main>`

const start = async () => {
  // A guest hasn't chosen between light and dark yet, so the page follows the system.
  document.documentElement.classList.toggle('dark', matchMedia('(prefers-color-scheme: dark)').matches)
  await i18nLoadPref()
  document.title = `${t('Convite CO-OP')} · Velmora`
  setRootView(view)
  // Somebody who is signed in on this device goes straight to the room.
  const client = await initFirebase()
  await client?.auth.authStateReady()
  if (room && client?.auth.currentUser) goIn(room)
}

void start()
