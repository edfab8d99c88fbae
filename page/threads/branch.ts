import { now } from '../kernel/clock'
import { sure, tell } from '../kernel/dialog'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { type Listed, shownCode } from './cards'
import { threadCode } from './code'
import { aboutBranch, needsKind, setThreadKind } from './kind'
import { allRead } from './load'
import { type ChatMessage, newMessage, storedForm } from './message'
import { continueThread, makeThread } from './open'
import { addThread, saveThread } from './store'
import type { Thread } from './thread'

/** The thread of this device with this code. */
export const acharThreadPorCodigo = (code?: string): Thread | null =>
  (code && state.threads.find(thread => threadCode(thread) === code)) || null

/** The other side of an origin and its private branch, when it is on this device. */
export const acharParDe = (thread: Thread) => acharThreadPorCodigo((thread.branchOf ?? thread.privateBranch)?.code)

const PAIR_COLOURS =
  '#7c6ff7 #3a9b8e #e0863a #d4645f #5a8ede #a463c9 #4caf7d #d4a13a #e06a9c #2fa8b8 #9c8b4e #a86a4a'.split(' ')

export const hexParaRgba = (hex: string, alpha: number) => {
  let digits = hex.replace('#', '')
  if (digits.length === 3) digits = [...digits].map(digit => digit + digit).join('')
  const [red, green, blue] = [0, 2, 4].map(at => Number.parseInt(digits.slice(at, at + 2), 16))
  return `rgba(${red}, ${green}, ${blue}, ${alpha})`
}

/** The colour that a pair shares, from stored data alone: solid on the origin, translucent on the branch. */
export const corDoPar = (thread: Listed): string | null => {
  if (!thread.branchOf && !thread.privateBranch) return null
  const key = thread.branchOf?.code ?? shownCode(thread)
  let hash = 0
  for (let at = 0; at < key.length; at++) hash = (Math.imul(hash, 31) + key.charCodeAt(at)) >>> 0
  const colour = PAIR_COLOURS[hash % PAIR_COLOURS.length]
  return thread.branchOf ? hexParaRgba(colour, 0.42) : colour
}

/** A reply that still arrives goes on in the origin only: what there is of it here is another message. */
const copyOf = (message: ChatMessage) => {
  const { mid, ...fields } = structuredClone(storedForm(message))
  return newMessage(fields.failure ? fields : { mid, ...fields })
}

/** A Vault thread that begins with a copy of this conversation. From then on they share nothing. */
export const privateCopy = (origin: Thread): Thread => {
  const { desc, tag } = aboutBranch()
  // Of a long conversation, the model of the branch is told no more than the end and this.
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

/** The local model was chosen in a Synced thread, whose answers go to the cloud: offers a place that stays here. */
export const oferecerRamoPrivado = async (origin: Thread) => {
  const text = t(
    'Esta thread é Sincronizada: o que for escrito aqui vai para a nuvem.\n\nCriar um RAMO PRIVADO vinculado a ela?\n\n• Usa a IA local e fica só neste aparelho\n• Leva uma cópia da conversa até aqui, para a IA local ter contexto\n• A thread original continua Sincronizada, intacta\n\nAtenção: o ramo NÃO tem cópia na nuvem. Se este aparelho se perder, o conteúdo dele se perde junto.',
  )
  if (!(await sure(text, t('Criar ramo privado'))) || !state.threads.includes(origin)) return
  // Nothing was said yet: the thread itself can be the private one.
  if (needsKind(origin)) return setThreadKind(origin, 'cofre')
  continueThread(criarRamoPrivado(origin).id)
}

/** Opens the other side of a pair, or says why it isn't here. */
export const abrirVinculo = async (code: string, target: 'origem' | 'ramo') => {
  await allRead()
  const thread = acharThreadPorCodigo(code)
  if (thread) return continueThread(thread.id)
  void tell(
    target === 'origem'
      ? t(
          'A thread de origem foi removida.\n\nEste ramo continua aqui, com o conteúdo intacto — ele nunca dependeu da origem para existir.',
        )
      : t(
          'Esta parte da conversa é privada e está em outro aparelho.\n\nO conteúdo nunca foi enviado para a nuvem: ele só existe na máquina onde foi escrito.',
        ),
  )
}
