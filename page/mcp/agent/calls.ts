import { printOf, sealOf } from '../../../common/print'
import { listsOf } from '../../chat/shown'
import type { Turn } from '../../chat/turn'
import { announce } from '../../kernel/announce'
import { failure, t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { services } from '../../kernel/services'
import type { ChatMessage } from '../../threads/message'
import { continueThread } from '../../threads/open'
import { saveThread, storeMessages } from '../../threads/store'
import { getThreadKind, type Thread } from '../../threads/thread'
import { printOfServer, serverNamed, velmoraMcp } from '../servers/bridge'
import type { McpPreCallQuestion } from './questions'
import type { Target } from './tools'

/** A call that a model proposed, as it stands in the thread: what was asked, decided and done. */
export interface McpToolCard extends ChatMessage, Target {
  role: 'mcp'
  /** The name that the model called. */
  nomeFn: string
  /** As they ran, once it did. */
  args: Record<string, unknown>
  perguntas?: McpPreCallQuestion[]
  sel?: Record<string, string>
  /** "pendente" where nobody decided: the question went with the turn that asked it. */
  status: 'pendente' | 'auto' | 'aprovado' | 'recusado' | 'expirado'
  /** It was asked in a Vault thread, and says what leaves the device. */
  cofre?: boolean
  /** A print of the tool as it described itself then. */
  versao?: string
  /** When it last ran in this thread, the tool described itself otherwise. */
  mudou?: boolean
  resultado?: string
  truncado?: boolean
  erro?: string
}

/**
 * What goes on with a card at this moment. Only this window knows, by the card's `mid`: whatever happens to its record
 * meanwhile, a question stays open until it is answered or its turn ends.
 */
interface Step {
  is: 'asks' | 'runs' | 'signs-in'
  decide?(yes: boolean): void
  /** Why it can't run yet. */
  says?: string
}
const steps = new Map<string, Step>()

export const stepOf = ({ mid }: McpToolCard) => steps.get(mid)

/** Whether the turn waits for the person. */
export const isAsking = () => [...steps.values()].some(({ decide }) => decide)

/** Puts a card's question to the person, wherever they are. It ends with the turn. */
export const decision = ({ mid, tool, servidor }: McpToolCard, step: Step, { thread, signal }: Turn) =>
  new Promise<boolean>((decide, fail) => {
    signal.throwIfAborted()
    signal.addEventListener('abort', () => fail(signal.reason), { once: true })
    steps.set(mid, { ...step, decide })
    redraw()
    if (listsOf(thread).length) {
      return announce(
        step.is === 'signs-in'
          ? t('A IA espera que você entre em {servidor}.', { servidor })
          : t('A IA espera a sua aprovação para usar {ferramenta}, de {servidor}.', { ferramenta: tool, servidor }),
      )
    }
    const text = t('A thread "{titulo}" espera por você para usar uma ferramenta. Clique aqui para abrir.', {
      titulo: thread.title,
    })
    coopToast(text, () => continueThread(thread.id))
  }).finally(() => steps.delete(mid))

/** The person's answer to what a card asks. */
export const mcpAgentDecidir = (card: McpToolCard, yes: boolean) => stepOf(card)?.decide?.(yes)

/** The servers that run unasked in a thread as it is now. What was allowed in a Synced thread says nothing of a Vault one. */
const trustedIn = ({ mcpTrusted, kind = 'sync' }: Thread) => (mcpTrusted?.kind === kind ? mcpTrusted.servers : [])

/** Lets the thread's calls to one server run unasked from here on. */
export const trustServer = (thread: Thread, { servidor }: Target) => {
  const servers = [...new Set([...trustedIn(thread), printOfServer(servidor)])]
  thread.mcpTrusted = { kind: getThreadKind(thread), servers }
  void saveThread(thread)
}

/** Every call of the thread is asked about again. */
export const trustNone = (thread: Thread) => {
  delete thread.mcpTrusted
  void saveThread(thread)
}

/** In a room others write too, and what they write could lead the person's own tools: each call is asked about there. */
export const canBeTrusted = (thread: Thread) => !services.coop?.coopIsActive(thread)

/** Whether any call of the thread may run unasked. */
export const trustsSome = (thread: Thread) => canBeTrusted(thread) && trustedIn(thread).length > 0

/** Whether the thread's calls to a server run unasked, as it stands now: whoever switches Auto MCP off is asked again at once. */
export const isTrusted = (thread: Thread, { servidor }: Target) =>
  !!thread.mcpAgentOn && canBeTrusted(thread) && trustedIn(thread).includes(printOfServer(servidor))

/** Whether a tool is another one than when it last ran in a thread. A server may change what stands under a name. */
export const hasChanged = ({ servidor, tool }: Target, described: object, { messages }: Thread) => {
  const ran = (one: ChatMessage) =>
    one.tool === tool && one.servidor === servidor && ['aprovado', 'auto'].includes(`${one.status}`)
  const before = messages.findLast(ran)?.versao
  // Threads of older versions have the short print.
  return !!before && before !== sealOf(described) && before !== printOf(described)
}

/** Lets the person sign in to a card's server, in whatever way and window. Answers false where they go on without. */
const login = async (card: McpToolCard, says: string, turn: Turn) => {
  const looking = setInterval(() => serverNamed(card.servidor)?.precisaAuth || mcpAgentDecidir(card, true), 300)
  try {
    return await decision(card, { is: 'signs-in', says }, turn)
  } finally {
    clearInterval(looking)
  }
}

/** Runs an approved call. A server that wants a sign-in first gets it, for as long as the person goes along with that. */
export const run = async (card: McpToolCard, turn: Turn): Promise<string> => {
  const { servidor } = card
  steps.set(card.mid, { is: 'runs' })
  redraw()
  try {
    // Somebody may switch a server off because of what goes on right now.
    if (serverNamed(servidor)?.status === 'parado') throw failure('O servidor {servidor} está desligado.', { servidor })
    // Whatever happens to this window while the tool runs, the card says that the call was let through.
    await storeMessages(turn.thread, [card])
    turn.signal.throwIfAborted()
    return (await velmoraMcp.call(servidor, card.tool, card.args, turn.signal)) ?? ''
  } catch (error) {
    const { precisaAuth, message } = error as Error & { precisaAuth?: boolean }
    if (turn.signal.aborted || !precisaAuth || !velmoraMcp.oauth) throw error
    // It didn't run, also where the turn ends before the person is let in.
    card.erro = message
    void storeMessages(turn.thread, [card])
    if (!(await login(card, message, turn))) throw error
    delete card.erro
    return await run(card, turn)
  } finally {
    steps.delete(card.mid)
  }
}

/** Browsers open a provider's window only within the click itself. */
export const signIn = (card: McpToolCard) => {
  const step = stepOf(card)!
  velmoraMcp.oauth!(card.servidor).catch(({ message }: Error) => {
    step.says = message
    redraw()
  })
}
