import { now } from '../kernel/clock'
import { askConfirmation, showAlert } from '../kernel/dialog'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { type ListedThread, shownCode } from './cards'
import { threadCode } from './code'
import { branchLabels, needsKind, setThreadKind } from './kind'
import { loadAllThreads } from './load'
import { type ChatMessage, newMessage, storedForm } from './message'
import { continueThread, makeThread } from './open'
import { addThread, saveThread } from './store'
import type { Thread } from './thread'

/** The thread of this device with this code. */
export const acharThreadPorCodigo = (code?: string): Thread | null =>
  (code && state.threads.find(thread => threadCode(thread) === code)) || null

/** A thread's private branch, or the origin of a private branch; null if it isn't on this device. */
export const acharParDe = (thread: Thread) => acharThreadPorCodigo((thread.branchOf ?? thread.privateBranch)?.code)

const PAIR_COLOURS =
  '#7c6ff7 #3a9b8e #e0863a #d4645f #5a8ede #a463c9 #4caf7d #d4a13a #e06a9c #2fa8b8 #9c8b4e #a86a4a'.split(' ')

export const hexParaRgba = (hex: string, alpha: number) => {
  let digits = hex.replace('#', '')
  if (digits.length === 3) digits = [...digits].map(digit => digit + digit).join('')
  const [red, green, blue] = [0, 2, 4].map(at => Number.parseInt(digits.slice(at, at + 2), 16))
  return `rgba(${red}, ${green}, ${blue}, ${alpha})`
}

/** The colour that an origin (solid) and its private branch (translucent) share. It is derived from the origin's code. */
export const corDoPar = (thread: ListedThread): string | null => {
  if (!thread.branchOf && !thread.privateBranch) return null
  const key = thread.branchOf?.code ?? shownCode(thread)
  let hash = 0
  for (let at = 0; at < key.length; at++) hash = (Math.imul(hash, 31) + key.charCodeAt(at)) >>> 0
  const colour = PAIR_COLOURS[hash % PAIR_COLOURS.length]
  return thread.branchOf ? hexParaRgba(colour, 0.42) : colour
}

/** An unfinished reply goes on in the origin only, so the copy of its beginning gets a `mid` of its own. */
const copyOf = (message: ChatMessage) => {
  const { mid, ...fields } = structuredClone(storedForm(message))
  return newMessage(fields.failure ? fields : { mid, ...fields })
}

/** Creates a Vault thread with a copy of the conversation. Later changes in one don't affect the other. */
export const privateCopy = (origin: Thread): Thread => {
  const { desc, tag } = branchLabels()
  // The model only gets the end of a long conversation, and this summary of the rest.
  const memory = origin.autoResumo && { autoResumo: structuredClone(origin.autoResumo) }
  return makeThread({
    ...memory,
    title: origin.title || 'Thread',
    givenTitle: origin.givenTitle,
    desc,
    tags: [tag],
    messages: origin.messages.map(copyOf),
    kind: 'cofre',
    folder: origin.folder,
    branchOf: { code: threadCode(origin), title: origin.title },
    userContext: structuredClone(origin.userContext) ?? null,
  })
}

const criarRamoPrivado = (origin: Thread) => {
  const branch = privateCopy(origin)
  addThread(branch)
  origin.privateBranch = { code: threadCode(branch), criadoEm: now() }
  void saveThread(branch)
  void saveThread(origin)
  return branch
}

/** Offers a private branch when the person selects the local model in a Synced thread, whose answers come from the cloud. */
export const oferecerRamoPrivado = async (origin: Thread) => {
  const text = t(
    'Esta thread é Sincronizada: o que for escrito aqui vai para a nuvem.\n\nCriar um RAMO PRIVADO vinculado a ela?\n\n• Usa a IA local e fica só neste aparelho\n• Leva uma cópia da conversa até aqui, para a IA local ter contexto\n• A thread original continua Sincronizada, intacta\n\nAtenção: o ramo NÃO tem cópia na nuvem. Se este aparelho se perder, o conteúdo dele se perde junto.',
  )
  if (!(await askConfirmation(text, t('Criar ramo privado'))) || !state.threads.includes(origin)) return
  // Without any prompt yet, the thread itself can become private.
  if (needsKind(origin)) return setThreadKind(origin, 'cofre')
  continueThread(criarRamoPrivado(origin).id)
}

/** Opens a thread's private branch or origin, or says why it isn't on this device. */
export const abrirVinculo = async (code: string, target: 'origem' | 'ramo') => {
  await loadAllThreads()
  const thread = acharThreadPorCodigo(code)
  if (thread) return continueThread(thread.id)
  void showAlert(
    target === 'origem'
      ? t(
          'A thread de origem foi removida.\n\nEste ramo continua aqui, com o conteúdo intacto — ele nunca dependeu da origem para existir.',
        )
      : t(
          'Esta parte da conversa é privada e está em outro aparelho.\n\nO conteúdo nunca foi enviado para a nuvem: ele só existe na máquina onde foi escrito.',
        ),
  )
}
