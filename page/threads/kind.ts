import type { IconName } from '../kernel/icon'
import { t, translatedError } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { listLocalModels, normalizarLocalUrl } from '../models/local-server'
import { cloudProviderId, getCurrentProvider, getProviderById, onCatalogo } from '../models/providers'
import type { Provider } from '../models/settings'
import { isLoaded, type ListedThread } from './cards'
import { hasAllFiles } from './files'
import { deleteFromCloud } from './leftovers'
import { newMessage } from './message'
import { restoreThreadMode } from './modes'
import { putMessage } from './put-message'
import { saveThread } from './store'
import { activeThread, isVault, type Thread, type ThreadKind } from './thread'

/** Whether the person has yet to choose the thread's kind. Older threads without one count as Synced. */
export const needsKind = (thread?: Thread | null) =>
  !!thread && !thread.kind && !thread.messages.some(message => message.role === 'user')

/** Whether the concierge's model may know of a thread: not of a Vault thread, nor of one whose kind is still open. */
export const mayConciergeKnow = (one: ListedThread) =>
  one.kind ? one.kind !== 'cofre' : isLoaded(one) && !needsKind(one)

/** Whether a thread's messages also reach others than its model: people in its room, or tool servers. */
export const hasOtherReaders = (thread?: Thread) =>
  !!thread && (!!services.coop?.coopIsActive(thread) || !!thread.mcpAgentOn)

declare module '../kernel/state' {
  interface State {
    /** The cloud API and model that were selected before a Vault thread switched to the person's own model server. */
    cloudChoice: { id: string; model: string }
    /** The model that was last selected on the person's own server. */
    localModel: string
  }
}
accountState(() => ({ cloudChoice: { id: '', model: '' }, localModel: '' }))

/** The provider for a thread's requests. For a Vault thread it is the person's own server, whatever is selected. */
export const providerFor = (thread?: Thread | null): Provider | null => {
  if (isVault(thread)) return getProviderById('prov_local')
  const current = getCurrentProvider()
  if (current && current.provider !== 'local') return current
  return getProviderById(state.cloudChoice.id) ?? getProviderById(cloudProviderId()) ?? current
}

/** Selects the mode, provider and model of the open thread. */
export const applyThreadKind = () => {
  restoreThreadMode()
  const provider = providerFor(activeThread())
  const current = getCurrentProvider()
  if (provider && provider !== current) {
    const { currentModelId: model } = state
    if (current?.provider === 'local') state.localModel = model
    else if (current && provider.provider === 'local') state.cloudChoice = { id: current.id, model }
    state.currentProviderId = provider.id
    if (provider.provider === 'local') state.currentModelId = state.localModel
    else state.currentModelId = provider.id === state.cloudChoice.id ? state.cloudChoice.model : ''
  }
  redraw()
}

// Until the account's cloud providers have loaded, the person's own server is selected in a Synced thread, too.
onCatalogo(() => activeThread() && applyThreadKind())

/** Description and tag of a private branch. `setThreadKind` removes them when the branch becomes Synced. */
export const branchLabels = () => ({ desc: t('Ramo privado — fica só neste aparelho'), tag: t('privado') })

/** Whether nothing of a thread has reached a model or the service's knowledge base. */
const isUnknownToModels = ({ messages }: Thread) => !messages.some(({ role, analysis }) => role === 'user' || analysis)

/**
 * Icon, label and tooltip of a Synced thread. Every change is uploaded at once: only the icon shows that, so that the label
 * doesn't flicker. The label changes when something can't be sent.
 */
export const syncBadge = (one: ListedThread): { iconName: IconName; words: string; about: string } => {
  const uploadState = isLoaded(one) && services.sync?.uploadStateOf(one)
  if (uploadState === 'waiting') {
    const about = t('O que há de novo ainda está só neste aparelho')
    return { iconName: 'cloud-off', words: t('Não sincronizada'), about }
  }
  const words = t('Sincronizada')
  if (uploadState === 'going')
    return { iconName: 'cloud-upload', words, about: t('O que há de novo está indo para a nuvem') }
  return { iconName: 'cloud', words, about: t('IA na nuvem') }
}

export const privateNotice = () => t('Modo Cofre ativado: IA local e privada. Nada sai deste aparelho.')

/**
 * Tells the person that a thread is private now, and removes it from the cloud, unless other devices may need that copy: a prompt
 * was already sent, or only they have the bytes of a file, which they would delete with the thread.
 */
const withdrawFromCloud = async (thread: Thread, stored: Promise<unknown>) => {
  const mayDelete = isUnknownToModels(thread) && (await hasAllFiles(thread))
  const isInCloud = thread.sentTs || thread.messages.some(({ analysis }) => analysis)
  coopToast(
    isInCloud && !mayDelete
      ? `${privateNotice()} ${t('O que já foi sincronizado continua na sua conta e nos seus outros aparelhos.')}`
      : privateNotice(),
    undefined,
    thread,
  )
  // Other windows delete the thread when they learn of the removal, unless it is stored as private by then.
  await stored
  if (mayDelete && thread.kind === 'cofre') void deleteFromCloud(thread)
}

export const setThreadKind = (thread: Thread, kind: ThreadKind) => {
  if (kind === 'cofre') {
    services.publishing?.withdraw(thread)
    services.coop?.withdraw(thread)
    void services.knowledge?.stopAnalyses(thread)
  }
  if (kind === 'sync' && thread.branchOf) {
    const { desc, tag } = branchLabels()
    if (thread.desc === desc) thread.desc = ''
    thread.tags = thread.tags.filter(one => one !== tag)
  }
  const isNew = !thread.kind && !thread.syncId
  thread.kind = kind
  delete thread.mcpTrusted
  // Pictures are only made in the cloud.
  if (kind === 'cofre' && thread.mode === 'imagem') thread.mode = 'texto'
  const stored = saveThread(thread)
  applyThreadKind()
  void services.knowledge?.renderKnowledgeBasePanel()
  if (kind === 'sync') coopToast(t('Thread Sincronizada: usando a IA na nuvem.'), undefined, thread)
  else if (isNew) coopToast(privateNotice(), undefined, thread)
  else void withdrawFromCloud(thread, stored)
}

/** Whether the person's own model server answers. */
export const checkLocalServerOnline = async () =>
  !!state.LOCAL_LLM_URL &&
  listLocalModels(normalizarLocalUrl(state.LOCAL_LLM_URL), AbortSignal.timeout(4500)).then(
    () => true,
    () => false,
  )

/** Why a Vault thread can't send anything now; undefined if the person's own server answers. */
const whyBlocked = async () => {
  if (!state.LOCAL_LLM_URL) {
    return translatedError(
      'Modo Cofre precisa do servidor local. Configure o endereço em Configurações → Servidor local e ligue o Ollama.',
    )
  }
  if (await checkLocalServerOnline()) return
  return translatedError(
    'Servidor local offline. Não vou enviar para a nuvem porque esta thread é privada (Modo Cofre). Ligue o Ollama na sua máquina e teste a conexão.',
  )
}

/**
 * Await it before each request to a model. It returns why a thread can't send anything now, and says so in the thread too;
 * undefined if the thread isn't private or the person's own server answers.
 */
export const enforceThreadChannel = async (thread: Thread) => {
  const blocked = isVault(thread) && (await whyBlocked())
  if (!blocked) return
  const { message: content, words: failureWords } = blocked
  putMessage(thread, newMessage({ role: 'ai', content, failureWords, isCofreBlock: true }))
  return content
}
