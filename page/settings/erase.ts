import { fbAuthAvailable } from '../account/firebase'
import { runOrAlert } from '../account/source'
import { stopEverything } from '../chat/turn'
import { setFilter } from '../home/grid-filter'
import { askConfirmation, showAlert, vxPrompt } from '../kernel/dialog'
import { fileStorage } from '../kernel/files'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { newTaskRunner } from '../kernel/work'
import { storageKey } from '../threads/device'
import { forgetDraft } from '../threads/drafts'
import { fileKeysOf } from '../threads/files'
import { changeFolders, DEFAULT_FOLDERS } from '../threads/folder'
import { loadAllThreads, unreadableText } from '../threads/load'
import { stepsKey } from '../threads/records'
import { removeThreadsFromDevice } from '../threads/store'
import { isVault, type Thread } from '../threads/thread'
import { closeSettingsModal } from './dialog'

/** The states of the two buttons. While one of them is working, both are disabled. */
export const clearing = newTaskRunner()
export const wiping = newTaskRunner()

/** Runs `work`, and shows its result or the failure, unless the person has signed out meanwhile. */
const runAndShowResult = async (failure: string, work: () => Promise<string>) => {
  const { currentUser: user } = state
  const text = await work().catch(error => failure + (error.message || error))
  if (state.currentUser !== user) return
  closeSettingsModal()
  await showAlert(text)
}

/** Whether the cloud can be reached. Right after the start, this waits for the connection, unless the device is offline. */
const isCloudReachable = async () => {
  const isAvailable = () => !!services.sync?.threadSyncAvailable()
  for (let tries = 0; tries < 40 && !isAvailable() && navigator.onLine; tries++) {
    await new Promise(next => setTimeout(next, 200))
  }
  return isAvailable()
}

/**
 * Replaces this device's copies of the Synced threads and the folders by those of the cloud. No record is deleted before its new
 * version is there, so that a lost connection costs nothing, and files and drafts keep their threads, in other windows too.
 */
const clearCache = async () => {
  const { sync } = services
  if (!sync || !(await isCloudReachable())) {
    return void showAlert(
      t(
        'A sincronização não está disponível agora (sem conexão ou sem login).\n\nSem ela NÃO dá para rebaixar as threads — limpar o cache agora apagaria os dados de vez. Conecte-se e tente novamente.',
      ),
    )
  }
  const isRead = await runOrAlert(async () => {
    if (await loadAllThreads()) return
    throw new Error(unreadableText())
  })
  if (!isRead) return
  const vault = state.threads.filter(isVault)
  const question = t(
    'Descartar a cópia local e baixar tudo de novo da nuvem?\n\nNada é perdido: as threads sincronizadas voltam do servidor.\nPreservados neste aparelho: {n} thread(s) em Modo Cofre e os anexos/imagens.',
    { n: vault.length },
  )
  if (!(await askConfirmation(question, t('Limpar cache local')))) return
  await runAndShowResult(t('Erro ao limpar o cache: '), async () => {
    await sync.pullAgain()
    return t('Cache local limpo. As threads foram rebaixadas da nuvem.')
  })
}

/** Deletes the account's threads with their knowledge, files and drafts, its folders, projects and settings on this device. */
const eraseHere = async (threads: Thread[]) => {
  const files = new Set(threads.flatMap(fileKeysOf))
  await services.knowledge?.forgetThreads(threads)
  for (const threadId of [null, ...threads.map(({ id }) => id)]) forgetDraft(threadId)
  await removeThreadsFromDevice(threads)
  // Records that couldn't be read aren't among `threads`.
  const { keys } = await storage.list(`${storageKey('pendrel-threads')}/`)
  const { keys: projects } = await storage.list(`${storageKey('pendrel-code')}/`)
  // Cards hold the titles of all threads, and would only be replaced in a while: the person may sign out before.
  const documents = (['pendrel-cards', 'pendrel-settings', 'pendrel-folders'] as const).map(storageKey)
  await Promise.all([...keys, ...keys.map(stepsKey), ...projects, ...documents].map(storage.delete))
  await Promise.all([...files].map(fileStorage.delete))
  const { providers, imageProviders } = state.localSettings
  state.localSettings = { providers, imageProviders }
  await changeFolders(() => DEFAULT_FOLDERS)
}

const wipe = async () => {
  const { currentUser: user } = state
  const { sync } = services
  if (!user) return
  const hosted = fbAuthAvailable() && !user.guest
  if (hosted && !(await isCloudReachable())) {
    return void showAlert(
      t(
        'Sem conexão com a nuvem não dá para apagar todos os dados: as threads sincronizadas continuariam lá e voltariam para este aparelho.\n\nNada foi apagado. Conecte-se e tente novamente.',
      ),
    )
  }
  const { email } = user
  const question = hosted
    ? t(
        'APAGAR TODOS OS DADOS da conta "{email}"?\n\nNeste aparelho: todas as threads, inclusive as em Modo Cofre, projetos e anexos.\nNa nuvem e nos outros aparelhos: as threads sincronizadas e os projetos. As threads em Modo Cofre dos outros aparelhos ficam neles.\n\nNão há como desfazer. Sua conta de login permanece.',
        { email },
      )
    : t(
        'APAGAR TODOS OS DADOS da conta "{email}"?\n\nIsso remove todas as threads, projetos e anexos da conta neste aparelho.\n\nNão há como desfazer. Sua conta de login permanece.',
        { email },
      )
  const projectsNote =
    state.kbProjects.some(({ isOwn }) => isOwn) &&
    t('Seus projetos de conhecimento também permanecem: apague-os nestas configurações, em Base de Conhecimento.')
  if (!(await askConfirmation([question, projectsNote].filter(Boolean).join('\n\n'), t('Apagar todos os dados'), true)))
    return
  if ((await vxPrompt(t('Para confirmar, digite APAGAR (em maiúsculas):'))) !== 'APAGAR') {
    return void showAlert(t('Cancelado — nada foi apagado.'))
  }
  if (state.currentUser !== user) return
  await runAndShowResult(t('Erro ao apagar dados: '), async () => {
    stopEverything()
    setFilter('active')
    await loadAllThreads()
    const threads = [...state.threads]
    // The cloud first: while it holds the threads, they would come back to this device.
    if (hosted) await sync!.wipeCloud()
    if (state.currentUser === user) await eraseHere(threads)
    return hosted
      ? t('Todos os dados foram apagados, aqui e na nuvem.')
      : t('Todos os dados desta conta foram apagados deste aparelho.')
  })
}

export const confirmClearLocalCache = () => clearing.run(clearCache)
export const confirmWipeEverything = () => wiping.run(wipe)
