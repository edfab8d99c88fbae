import './kind.css'
import { sure, tell } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { cloudProviderId, getCurrentProvider, getProviderById, onCatalogo } from '../models/providers'
import type { Provider } from '../models/settings'
import { newMessage } from './message'
import { restoreThreadMode } from './modes'
import { saveThread } from './store'
import { activeThread, getThreadKind, type Thread, type ThreadKind } from './thread'

/** A new thread has no kind until the person chose one, and nothing is sent before. Older ones count as Synced. */
export const needsKind = (thread?: Thread | null) =>
  !!thread && !thread.kind && !thread.messages.some(message => message.role === 'user')

/** What was selected before a Vault thread took the selection to this device's own server. */
let cloudChoice = { id: '', model: '' }

/** The provider that requests of a thread go to: a Vault thread has this device's own, whatever is selected. */
export const providerFor = (thread?: Thread | null): Provider | null => {
  if (getThreadKind(thread) === 'cofre') return getProviderById('prov_local')
  const current = getCurrentProvider()
  if (current && current.provider !== 'local') return current
  return getProviderById(cloudChoice.id) ?? getProviderById(cloudProviderId()) ?? current
}

/** Brings mode and selection in line with the open thread. */
export const applyThreadKind = () => {
  restoreThreadMode()
  const provider = providerFor(activeThread())
  const current = getCurrentProvider()
  if (provider && provider !== current) {
    if (current && provider.provider === 'local') cloudChoice = { id: current.id, model: state.currentModelId }
    state.currentProviderId = provider.id
    state.currentModelId = provider.id === cloudChoice.id ? cloudChoice.model : ''
  }
  redraw()
}

// The first cloud provider may arrive while a Synced thread shows this device's own.
onCatalogo(() => activeThread() && applyThreadKind())

export const setThreadKind = (kind: ThreadKind) => {
  const thread = activeThread()
  if (!thread) return
  thread.kind = kind
  // Pictures are only made in the cloud.
  if (kind === 'cofre' && thread.mode === 'imagem') thread.mode = 'texto'
  void saveThread(thread)
  applyThreadKind()
  coopToast(
    kind === 'cofre'
      ? t('Modo Cofre ativado: IA local e privada. Nada sai deste aparelho.')
      : t('Thread Sincronizada: usando a IA na nuvem.'),
  )
}

export const toggleThreadKind = async () => {
  const thread = activeThread()
  if (!thread) return
  if (getThreadKind(thread) !== 'cofre') return setThreadKind('cofre')
  const text = t(
    'Esta thread é Modo Cofre: privada, com IA local.\n\nAo mudar para Sincronizada, a conversa inteira, e não só as novas mensagens, é enviada para a nuvem e aparece nos seus outros aparelhos. As respostas passam a vir da IA na nuvem.',
  )
  if ((await sure(text, t('Enviar para a nuvem'))) && activeThread() === thread) setThreadKind('sync')
}

/** Whether the person's own model server answers. */
export const checkLocalServerOnline = async (address = state.LOCAL_LLM_URL): Promise<boolean> => {
  if (!address) return false
  try {
    const answer = await fetch(`${address.replace(/\/+$/, '')}/api/tags`, { signal: AbortSignal.timeout(4500) })
    void answer.body?.cancel()
    return answer.ok
  } catch {
    return false
  }
}

/** Tells in the thread that asked why nothing was sent. */
export const notifyCofreBlocked = (thread: Thread, text: string) => {
  thread.messages.push(newMessage({ role: 'ai', content: text, isCofreBlock: true }))
  void saveThread(thread)
  redraw()
}

/**
 * Whether requests of this thread may leave now: a Vault thread's only while the person's own server answers. Whatever
 * asks a model awaits this first. A refusal is told in the thread that asked, whichever one is open by then.
 */
export const enforceThreadChannel = async (thread: Thread | null): Promise<{ ok: boolean }> => {
  if (!thread || getThreadKind(thread) !== 'cofre') return { ok: true }
  if (!state.LOCAL_LLM_URL) {
    notifyCofreBlocked(
      thread,
      t(
        'Modo Cofre precisa do servidor local. Configure o endereço em Configurações → Servidor local e ligue o Ollama.',
      ),
    )
    return { ok: false }
  }
  const ok = await checkLocalServerOnline()
  if (!ok) {
    notifyCofreBlocked(
      thread,
      t(
        'Servidor local offline. Não vou enviar para a nuvem porque esta thread é privada (Modo Cofre). Ligue o Ollama na sua máquina e teste a conexão.',
      ),
    )
  }
  return { ok }
}

let testing = false

/** The button of the notice that a Vault thread shows when nothing was sent. */
const recheckLocalServer = async () => {
  if (testing) return
  testing = true
  redraw()
  const online = await checkLocalServerOnline()
  testing = false
  redraw()
  coopToast(
    online ? t('Servidor local online! Pode reenviar sua mensagem.') : t('Ainda offline. Confira o Ollama e a rede.'),
  )
}

export const recheckButton = () => html`<button class="btn small" ?disabled=${testing} @click=${recheckLocalServer}>
  ${
    testing
      ? html`${icon('loader-circle', 'ic-spin')}<span>Testando...</span>`
      : html`${icon('refresh-cw')}<span>Testar conexão</span>`
  }
</button>`

const aboutLocal = () =>
  tell(
    t(
      'Uma IA Local roda no seu computador ou na sua rede, com um programa gratuito como o Ollama.\n\n1. Instale o Ollama e baixe um modelo nele.\n2. Em Configurações → Servidor local, informe o endereço (neste computador: http://localhost:11434) e teste a conexão.',
    ),
  )

/** Chosen with the keyboard, the button goes away with the focus: it is the prompt's turn. */
const choose = (kind: ThreadKind, event: MouseEvent) => {
  setThreadKind(kind)
  if (!event.detail) redraw(() => document.getElementById('promptInput')?.focus())
}

/** Stands below the messages of a new thread until the person chose. */
export const threadKindChooser = () => {
  if (!needsKind(activeThread())) return nothing
  // A click leaves the focus in the prompt box.
  return html`<section
    class="line thread-kind-chooser"
    id="threadKindChooser"
    @mousedown=${(event: Event) => event.preventDefault()}
  >
    <h2>Como esta thread deve funcionar?</h2>
    <div class="tkc-cards">
      <div class="tkc-card tkc-sync">
        <button @click=${(event: MouseEvent) => choose('sync', event)}>
          ${icon('cloud')}<strong>Sincronizada</strong>
          <span>Usa a IA na nuvem. Prática para o dia a dia, de qualquer lugar.</span>
        </button>
      </div>
      <div class="tkc-card tkc-cofre">
        <button @click=${(event: MouseEvent) => choose('cofre', event)}>
          ${icon('lock')}<strong>Modo Cofre</strong>
          <span>IA local e privada. Fica só neste aparelho; nada sai para a nuvem.</span>
        </button>
        ${
          state.LOCAL_LLM_URL
            ? ''
            : html`<p>
                <span>Você ainda não tem uma IA Local cadastrada na sua conta.</span>
                <button class="link" @click=${aboutLocal}>Saiba mais como obter uma</button>
              </p>`
        }
      </div>
    </div>
    <p class="faint">Você pode trocar depois pelo selinho no topo. Padrão: Sincronizada.</p>
  </section>`
}

/** A send came before the choice: shows where to choose. What was typed stays. */
export const exigirEscolhaDeTipo = () => {
  const chooser = document.getElementById('threadKindChooser')
  if (chooser) {
    chooser.scrollIntoView({ behavior: 'smooth', block: 'center' })
    chooser.classList.remove('tkc-pedindo')
    // Read once, so that the animation starts again.
    void chooser.offsetWidth
    chooser.classList.add('tkc-pedindo')
  }
  coopToast(t('Escolha primeiro: Sincronizada (nuvem) ou Modo Cofre (só neste aparelho).'))
}

/** The kind of the open thread; a click changes it. */
export const threadKindBadge = () => {
  const thread = activeThread()
  if (!thread || needsKind(thread)) return nothing
  return getThreadKind(thread) === 'cofre'
    ? html`<button
        class="chip thread-kind-badge kind-cofre"
        title="Privada: IA local, fica só neste aparelho. Clique para trocar."
        @click=${toggleThreadKind}
      >${icon('lock')}<span>Modo Cofre</span></button>`
    : html`<button
        class="chip accent thread-kind-badge kind-sync"
        title="IA na nuvem. Clique para trocar."
        @click=${toggleThreadKind}
      >${icon('cloud')}<span>Sincronizada</span></button>`
}
