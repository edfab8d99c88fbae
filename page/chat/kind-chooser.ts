import './kind.css'
import { settings } from '../account/settings'
import { askConfirmation, showAlert } from '../kernel/dialog'
import { type IconName, icon, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { deviceState, state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { checkLocalServerOnline, needsKind, providerFor, setThreadKind, syncBadge } from '../threads/kind'
import { activeThread, isVault, type Thread, type ThreadKind } from '../threads/thread'
import { promptField } from './prompt'

/** Explains what happens when a public link ends. */
export const linkEndWarning = () =>
  t('Quem tem o link deixa de ler a conversa, e ele não volta: um novo terá outro endereço.')

export const toggleThreadKind = async () => {
  const thread = activeThread()
  if (!thread) return
  if (!isVault(thread)) {
    const question = `${t('Passar para o Modo Cofre e encerrar o link público?')}\n\n${linkEndWarning()}`
    if (!thread.publicToken || (await askConfirmation(question, t('Encerrar link'), true)))
      setThreadKind(thread, 'cofre')
    return
  }
  const text = t(
    'Esta thread é Modo Cofre: privada, com IA local.\n\nAo mudar para Sincronizada, a conversa inteira, e não só as novas mensagens, é enviada para a nuvem e aparece nos seus outros aparelhos. As respostas passam a vir da IA na nuvem.',
  )
  if (await askConfirmation(text, t('Enviar para a nuvem'), true)) setThreadKind(thread, 'sync')
}

/** Whether a test of the person's own model server is running. */
const moduleState = deviceState({ isTestingLocal: false })

/** Tests the connection after a Vault thread could send nothing. */
const recheckLocalServer = async () => {
  if (moduleState.isTestingLocal) return
  moduleState.isTestingLocal = true
  redraw()
  const online = await checkLocalServerOnline()
  moduleState.isTestingLocal = false
  redraw()
  coopToast(
    online ? t('Servidor local online! Pode reenviar sua mensagem.') : t('Ainda offline. Confira o Ollama e a rede.'),
  )
}

export const recheckButton =
  () => html`<button class="btn small" ?disabled=${moduleState.isTestingLocal} @click=${recheckLocalServer}>
  ${moduleState.isTestingLocal ? html`${spinner()}Testando...` : html`${icon('refresh-cw')}Testar conexão`}
</button>`

/** Explains how to get a local model: with the deployment's own guide, if there is one. */
const cofreSaibaMais = () => {
  if (settings.localGuide) return window.open(settings.localGuide, '_blank', 'noopener')
  return showAlert(
    t(
      'Uma IA Local roda no seu computador ou na sua rede, com um programa gratuito como o Ollama.\n\n1. Instale o Ollama e baixe um modelo nele.\n2. Em Configurações → Servidor local, informe o endereço (neste computador: http://localhost:11434) e teste a conexão.',
    ),
  )
}

/** The prompt that waits for the choice of a kind. */
let waiting: { thread: Thread; send: () => void } | undefined

/** Sets the kind, and sends the prompt that has waited for it. After a key press, the focus moves to the prompt box. */
const choose = (thread: Thread, kind: ThreadKind, event: MouseEvent) => {
  setThreadKind(thread, kind)
  if (waiting?.thread === thread) waiting.send()
  waiting = undefined
  if (!event.detail) redraw(() => promptField()?.focus())
}

/** Whether the person has to choose the thread's kind. On the start screen, the first prompt makes a thread Synced instead. */
export const asksForKind = (thread: Thread) =>
  needsKind(thread) && !(thread === state.openChat && state.view === 'grid')

/** Shown below the messages of a new thread until the person has chosen its kind. */
export const threadKindChooser = (thread: Thread) => {
  if (!asksForKind(thread)) return nothing
  // Keeps the focus in the prompt box after a click.
  return html`<section
    class="line thread-kind-chooser"
    data-thread=${thread.id}
    @mousedown=${(event: Event) => event.preventDefault()}
  >
    <h2>Como esta thread deve funcionar?</h2>
    <div class="tkc-cards">
      <div class="tkc-card tkc-sync">
        <button @click=${(event: MouseEvent) => choose(thread, 'sync', event)}>
          ${icon('cloud')}<strong>Sincronizada</strong>
          <span class="minor">Usa a IA na nuvem. Prática para o dia a dia, de qualquer lugar.</span>
        </button>
      </div>
      <div class="tkc-card tkc-cofre">
        <button @click=${(event: MouseEvent) => choose(thread, 'cofre', event)}>
          ${icon('lock')}<strong>Modo Cofre</strong>
          <span class="minor">IA local e privada. Fica só neste aparelho; nada sai para a nuvem.</span>
        </button>
        ${
          state.LOCAL_LLM_URL
            ? ''
            : html`<p>
                Você ainda não tem uma IA Local cadastrada na sua conta.
                <button class="link" @click=${cofreSaibaMais}>Saiba mais como obter uma</button>
              </p>`
        }
      </div>
    </div>
    <p class="faint">Você pode trocar depois pelo selinho no topo. Padrão: Sincronizada.</p>
  </section>`
}

/** Points to the choice of a kind when a prompt needs one, and returns what to tell the person. `send` runs after the choice. */
export const exigirEscolhaDeTipo = (thread: Thread, send?: () => void) => {
  waiting = send && { thread, send }
  for (const chooser of document.querySelectorAll<HTMLElement>(`.thread-kind-chooser[data-thread="${thread.id}"]`)) {
    chooser.scrollIntoView({ behavior: 'smooth', block: 'center' })
    chooser.classList.remove('tkc-pedindo')
    // Reading the width restarts the animation.
    void chooser.offsetWidth
    chooser.classList.add('tkc-pedindo')
  }
  return t('Escolha primeiro: Sincronizada (nuvem) ou Modo Cofre (só neste aparelho).')
}

/** Whether a thread may send anything to a model now. If not, the person is told why. */
export const mayAsk = (thread: Thread) => {
  if (needsKind(thread)) coopToast(exigirEscolhaDeTipo(thread))
  return !needsKind(thread) && !services.guests?.coopGuestBloqueiaPrompt()
}

/** Says whose model answers this person in a room. A guest without an account uses the host's. */
const ownModel = (thread: Thread) => {
  if (providerFor(thread)?.provider === 'local') return t('Compartilhada · sua IA local')
  return state.currentUser?.guest ? t('Compartilhada · IA do anfitrião') : t('Compartilhada · sua IA na nuvem')
}

const tellShared = (thread: Thread) =>
  showAlert(
    [
      t('Esta thread está compartilhada numa sala.'),
      t('O que se escreve nela passa pelo servidor do Velmora e chega a todos os participantes.'),
      t('Cada pergunta vai, com a conversa da sala, para a IA de quem pergunta. As suas vão para: {ia}.', {
        ia: providerFor(thread)?.name ?? t('nenhuma IA'),
      }),
      t(
        'Ficam de fora o que você escreve fora da sala e o que nem todos ali podem ler, como a base desta thread e a pasta vinculada.',
      ),
    ].join('\n\n'),
  )

const badge = (look: string, title: string, iconName: IconName, words: string, act: () => unknown = toggleThreadKind) =>
  html`<button class="chip thread-kind-badge ${look}" title=${title} @click=${act}>${icon(iconName)}<span>${words}</span></button>`

/** The kind of the open thread; a click changes it. */
export const threadKindBadge = () => {
  const thread = activeThread()
  if (!thread || needsKind(thread)) return nothing
  if (services.coop?.isInRoom(thread)) {
    // In a room, the badge says that the thread is shared, and whose model answers.
    const title = t('Compartilhada: todos na sala leem o que se escreve aqui. Clique para saber mais.')
    return badge('accent kind-shared', title, 'users', ownModel(thread), () => tellShared(thread))
  }
  if (isVault(thread)) {
    const title = t('Privada: IA local, fica só neste aparelho. Clique para trocar.')
    return badge('kind-cofre', title, 'lock', t('Modo Cofre'))
  }
  const { iconName, words, about } = syncBadge(thread)
  return badge('accent kind-sync', t('{sobre}. Clique para trocar.', { sobre: about }), iconName, words)
}
