import type { IconName } from '../kernel/icon'
import { failure, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { listLocalModels, normalizarLocalUrl } from '../models/local-server'
import { cloudProviderId, getCurrentProvider, getProviderById, onCatalogo } from '../models/providers'
import type { Provider } from '../models/settings'
import { isWhole, type Listed } from './cards'
import { holdsFiles } from './files'
import { newMessage } from './message'
import { restoreThreadMode } from './modes'
import { takeFromCloud } from './remains'
import { sayIn } from './say'
import { saveThread } from './store'
import { activeThread, isVault, type Thread, type ThreadKind } from './thread'

/** A new thread has no kind until the person chose one, and nothing is sent before. Older ones count as Synced. */
export const needsKind = (thread?: Thread | null) =>
  !!thread && !thread.kind && !thread.messages.some(message => message.role === 'user')

/** Whether a model may hear of a thread: nothing of a Vault thread is told, nor of one whose person has yet to choose. */
export const isTold = (one: Listed) => (one.kind ? one.kind !== 'cofre' : isWhole(one) && !needsKind(one))

/** Whether others than a thread's own model hear what is said there: people in its room, and the servers of its tools. */
export const isHeard = (thread?: Thread) => !!thread && (!!services.coop?.coopIsActive(thread) || !!thread.mcpAgentOn)

declare module '../kernel/state' {
  interface State {
    /** What was selected before a Vault thread took the selection to this device's own server. */
    cloudChoice: { id: string; model: string }
    /** The model of this device's own server that was selected last. */
    localModel: string
  }
}
accountState(() => ({ cloudChoice: { id: '', model: '' }, localModel: '' }))

/** The provider that requests of a thread go to: a Vault thread has this device's own, whatever is selected. */
export const providerFor = (thread?: Thread | null): Provider | null => {
  if (isVault(thread)) return getProviderById('prov_local')
  const current = getCurrentProvider()
  if (current && current.provider !== 'local') return current
  return getProviderById(state.cloudChoice.id) ?? getProviderById(cloudProviderId()) ?? current
}

/** Brings mode and selection in line with the open thread. */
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

// The first cloud provider may arrive while a Synced thread shows this device's own.
onCatalogo(() => activeThread() && applyThreadKind())

/** What a private branch says of itself, for as long as it is one. */
export const aboutBranch = () => ({ desc: t('Ramo privado — fica só neste aparelho'), tag: t('privado') })

/** Whether neither a model nor a base of the service has had anything of a thread. */
const isUntold = ({ messages }: Thread) => !messages.some(({ role, analysis }) => role === 'user' || analysis)

/**
 * How a Synced thread is shown. Each word that is written goes up at once: the picture alone tells of that, so that the words
 * stand still, and change where something stays behind.
 */
export const synced = (one: Listed): { picture: IconName; words: string; about: string } => {
  const arrival = isWhole(one) && services.sync?.arrivalOf(one)
  if (arrival === 'waiting') {
    const about = t('O que há de novo ainda está só neste aparelho')
    return { picture: 'cloud-off', words: t('Não sincronizada'), about }
  }
  const words = t('Sincronizada')
  if (arrival === 'going')
    return { picture: 'cloud-upload', words, about: t('O que há de novo está indo para a nuvem') }
  return { picture: 'cloud', words, about: t('IA na nuvem') }
}

export const nowPrivate = () => t('Modo Cofre ativado: IA local e privada. Nada sai deste aparelho.')

/**
 * Takes a thread that has become private out of the cloud, and tells the person. The copy there stays where other devices need
 * it: they go on with what was said, and would drop files with it that only they have.
 */
const takeBack = async (thread: Thread, stored: Promise<unknown>) => {
  const mayGo = isUntold(thread) && (await holdsFiles(thread))
  const isThere = thread.sentTs || thread.messages.some(({ analysis }) => analysis)
  coopToast(
    isThere && !mayGo
      ? `${nowPrivate()} ${t('O que já foi sincronizado continua na sua conta e nos seus outros aparelhos.')}`
      : nowPrivate(),
    undefined,
    thread,
  )
  // Another window that hears of the removal first finds on the device that the thread stays.
  await stored
  if (mayGo && thread.kind === 'cofre') void takeFromCloud(thread)
}

export const setThreadKind = (thread: Thread, kind: ThreadKind) => {
  if (kind === 'cofre') {
    services.publishing?.withdraw(thread)
    services.coop?.withdraw(thread)
    void services.knowledge?.stopAnalyses(thread)
  }
  if (kind === 'sync' && thread.branchOf) {
    const { desc, tag } = aboutBranch()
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
  else if (isNew) coopToast(nowPrivate(), undefined, thread)
  else void takeBack(thread, stored)
}

/** Whether the person's own model server answers. */
export const checkLocalServerOnline = async () =>
  !!state.LOCAL_LLM_URL &&
  listLocalModels(normalizarLocalUrl(state.LOCAL_LLM_URL), AbortSignal.timeout(4500)).then(
    () => true,
    () => false,
  )

/** Why nothing of a Vault thread can be sent now, if so: the person's own server has to answer. */
const whyBlocked = async () => {
  if (!state.LOCAL_LLM_URL) {
    return failure(
      'Modo Cofre precisa do servidor local. Configure o endereço em Configurações → Servidor local e ligue o Ollama.',
    )
  }
  if (await checkLocalServerOnline()) return
  return failure(
    'Servidor local offline. Não vou enviar para a nuvem porque esta thread é privada (Modo Cofre). Ligue o Ollama na sua máquina e teste a conexão.',
  )
}

/**
 * Whether requests of this thread may leave now: a Vault thread's only while the person's own server answers. Whatever
 * asks a model awaits this first. The answer says why not, which is told in the thread too, whichever one is open by then.
 */
export const enforceThreadChannel = async (thread: Thread) => {
  const trouble = isVault(thread) && (await whyBlocked())
  if (!trouble) return
  const { message: content, words: failureWords } = trouble
  sayIn(thread, newMessage({ role: 'ai', content, failureWords, isCofreBlock: true }))
  return content
}
