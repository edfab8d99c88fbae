import './kind.css'
import { settings } from '../account/settings'
import { sure, tell } from '../kernel/dialog'
import { type IconName, icon, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { deviceState, state } from '../kernel/state'
import { checkLocalServerOnline, needsKind, providerFor, setThreadKind, synced } from '../threads/kind'
import { activeThread, isVault, type Thread, type ThreadKind } from '../threads/thread'
import { promptField } from './prompt'

/** What it means that a public link ends. */
export const endOfLink = () =>
  t('Quem tem o link deixa de ler a conversa, e ele não volta: um novo terá outro endereço.')

export const toggleThreadKind = async () => {
  const thread = activeThread()
  if (!thread) return
  if (!isVault(thread)) {
    const question = `${t('Passar para o Modo Cofre e encerrar o link público?')}\n\n${endOfLink()}`
    if (!thread.publicToken || (await sure(question, t('Encerrar link'), true))) setThreadKind(thread, 'cofre')
    return
  }
  const text = t(
    'Esta thread é Modo Cofre: privada, com IA local.\n\nAo mudar para Sincronizada, a conversa inteira, e não só as novas mensagens, é enviada para a nuvem e aparece nos seus outros aparelhos. As respostas passam a vir da IA na nuvem.',
  )
  if (await sure(text, t('Enviar para a nuvem'))) setThreadKind(thread, 'sync')
}

/** Somebody waits to hear whether their own model server answers. */
const own = deviceState({ isTestingLocal: false })

/** The button of the notice that a Vault thread shows when nothing was sent. */
const recheckLocalServer = async () => {
  if (own.isTestingLocal) return
  own.isTestingLocal = true
  redraw()
  const online = await checkLocalServerOnline()
  own.isTestingLocal = false
  redraw()
  coopToast(
    online ? t('Servidor local online! Pode reenviar sua mensagem.') : t('Ainda offline. Confira o Ollama e a rede.'),
  )
}

export const recheckButton =
  () => html`<button class="btn small" ?disabled=${own.isTestingLocal} @click=${recheckLocalServer}>
  ${own.isTestingLocal ? html`${spinner()}Testando...` : html`${icon('refresh-cw')}Testar conexão`}
</button>`

/** Tells how to get a model of one's own, as the deployment explains it or else in short. */
const cofreSaibaMais = () => {
  if (settings.localGuide) return window.open(settings.localGuide, '_blank', 'noopener')
  return tell(
    t(
      'Uma IA Local roda no seu computador ou na sua rede, com um programa gratuito como o Ollama.\n\n1. Instale o Ollama e baixe um modelo nele.\n2. Em Configurações → Servidor local, informe o endereço (neste computador: http://localhost:11434) e teste a conexão.',
    ),
  )
}

/** What was to be sent when the question was asked. */
let waiting: { thread: Thread; send: () => void } | undefined

/** Chosen with the keyboard, the button goes away with the focus: it is the prompt's turn. */
const choose = (thread: Thread, kind: ThreadKind, event: MouseEvent) => {
  setThreadKind(thread, kind)
  if (waiting?.thread === thread) waiting.send()
  waiting = undefined
  if (!event.detail) redraw(() => promptField()?.focus())
}

/** The chat of the start screen asks nobody: its first prompt makes a Synced thread. */
export const asksForKind = (thread: Thread) =>
  needsKind(thread) && !(thread === state.openChat && state.view === 'grid')

/** Stands below the messages of a new thread until the person chose. */
export const threadKindChooser = (thread: Thread) => {
  if (!asksForKind(thread)) return nothing
  // A click leaves the focus in the prompt box.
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

/**
 * Something was to be sent before the choice: shows where to choose, and answers what the person is told. Whoever has said
 * to send it need not say so again: `send` follows the choice.
 */
export const exigirEscolhaDeTipo = (thread: Thread, send?: () => void) => {
  waiting = send && { thread, send }
  for (const chooser of document.querySelectorAll<HTMLElement>(`.thread-kind-chooser[data-thread="${thread.id}"]`)) {
    chooser.scrollIntoView({ behavior: 'smooth', block: 'center' })
    chooser.classList.remove('tkc-pedindo')
    // Read once, so that the animation starts again.
    void chooser.offsetWidth
    chooser.classList.add('tkc-pedindo')
  }
  return t('Escolha primeiro: Sincronizada (nuvem) ou Modo Cofre (só neste aparelho).')
}

/** Whether anything of a thread may go to a model now. If not, the person learns why. */
export const mayAsk = (thread: Thread) => {
  if (needsKind(thread)) coopToast(exigirEscolhaDeTipo(thread))
  return !needsKind(thread) && !services.guests?.coopGuestBloqueiaPrompt()
}

/** Whose model answers this person in a room. A guest without an account has that of whoever let them in. */
const ownModel = (thread: Thread) => {
  if (providerFor(thread)?.provider === 'local') return t('Compartilhada · sua IA local')
  return state.currentUser?.guest ? t('Compartilhada · IA do anfitrião') : t('Compartilhada · sua IA na nuvem')
}

const tellShared = (thread: Thread) =>
  tell(
    [
      t('Esta thread está compartilhada numa sala.'),
      t('O que se escreve nela passa pelo servidor da Velmora e chega a todos os participantes.'),
      t('Cada pergunta vai, com a conversa da sala, para a IA de quem pergunta. As suas vão para: {ia}.', {
        ia: providerFor(thread)?.name ?? t('nenhuma IA'),
      }),
      t(
        'Ficam de fora o que você escreve fora da sala e o que nem todos ali podem ler, como a base desta thread e a pasta vinculada.',
      ),
    ].join('\n\n'),
  )

const badge = (look: string, title: string, picture: IconName, words: string, act: () => unknown = toggleThreadKind) =>
  html`<button class="chip thread-kind-badge ${look}" title=${title} @click=${act}>${icon(picture)}<span>${words}</span></button>`

/** The kind of the open thread; a click changes it. */
export const threadKindBadge = () => {
  const thread = activeThread()
  if (!thread || needsKind(thread)) return nothing
  if (services.coop?.isInRoom(thread)) {
    // People read first that it is a room, and whose model answers them there.
    const title = t('Compartilhada: todos na sala leem o que se escreve aqui. Clique para saber mais.')
    return badge('accent kind-shared', title, 'users', ownModel(thread), () => tellShared(thread))
  }
  if (isVault(thread)) {
    const title = t('Privada: IA local, fica só neste aparelho. Clique para trocar.')
    return badge('kind-cofre', title, 'lock', t('Modo Cofre'))
  }
  const { picture, words, about } = synced(thread)
  return badge('accent kind-sync', t('{sobre}. Clique para trocar.', { sobre: about }), picture, words)
}
