import { hashOf, secureHashOf } from '../../../common/hash'
import { listsOf } from '../../chat/message-lists'
import type { Turn } from '../../chat/turn'
import { announce } from '../../kernel/announce'
import { t, translatedError } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { services } from '../../kernel/services'
import { coopToast } from '../../kernel/toast'
import type { ChatMessage } from '../../threads/message'
import { continueThread } from '../../threads/open'
import { saveThread, storeMessages } from '../../threads/store'
import { getThreadKind, type Thread } from '../../threads/thread'
import { hashOfServer, serverNamed, velmoraMcp } from '../servers/bridge'
import type { McpPreCallQuestion } from './questions'
import type { ToolRef } from './tools'

/** The message about a tool call that a model has proposed: the call, the person's decision and the result. */
export interface McpToolCard extends ChatMessage, ToolRef {
  role: 'mcp'
  /** The tool's name as the model knows it. */
  nomeFn: string
  /** Once the call has run, the arguments that it ran with. */
  args: Record<string, unknown>
  perguntas?: McpPreCallQuestion[]
  sel?: Record<string, string>
  /** "pendente" after the turn has ended means that nobody decided, and nobody can any more. */
  status: 'pendente' | 'auto' | 'aprovado' | 'recusado' | 'expirado'
  /** Set if the call was proposed in a Vault thread. */
  cofre?: boolean
  /** A hash of the tool's description when the call was proposed. */
  versao?: string
  /** Set if the tool's description has changed since it last ran in this thread, or while the person was being asked. */
  mudou?: boolean
  resultado?: string
  truncado?: boolean
  erro?: string
}

/**
 * What a card is doing at this moment. It is kept in this window only, by the card's `mid`, and not in the message, which sync
 * may replace: a question stays open until it is answered or its turn ends.
 */
interface Step {
  phase: 'asks' | 'runs' | 'signs-in'
  decide?(yes: boolean): void
  /** Why the call can't run yet. */
  reason?: string
}
const steps = new Map<string, Step>()

export const stepOf = ({ mid }: McpToolCard) => steps.get(mid)

/** Whether a turn is waiting for the person's decision. */
export const isAwaitingDecision = () => [...steps.values()].some(({ decide }) => decide)

/** Asks the person about a card, with a notice if they don't see the thread. Rejects if the turn ends before they decide. */
export const askDecision = ({ mid, tool, servidor }: McpToolCard, step: Step, { thread, signal }: Turn) =>
  new Promise<boolean>((decide, fail) => {
    signal.throwIfAborted()
    signal.addEventListener('abort', () => fail(signal.reason), { once: true })
    steps.set(mid, { ...step, decide })
    redraw()
    if (listsOf(thread).length) {
      return announce(
        step.phase === 'signs-in'
          ? t('A IA espera que você entre em {servidor}.', { servidor })
          : t('A IA espera a sua aprovação para usar {ferramenta}, de {servidor}.', { ferramenta: tool, servidor }),
      )
    }
    const text = t('A thread "{titulo}" espera por você para usar uma ferramenta. Clique aqui para abrir.', {
      titulo: thread.title,
    })
    coopToast(text, () => continueThread(thread.id))
  }).finally(() => steps.delete(mid))

/** Passes on the person's decision about a card. */
export const mcpAgentDecidir = (card: McpToolCard, yes: boolean) => stepOf(card)?.decide?.(yes)

/** A hash of which messages others have sent to a thread, in which version; undefined if there are none. */
const messagesOfOthers = ({ messages }: Thread) => {
  const theirs = messages.flatMap(({ remote, mid, changedTs }) => (remote ? [[mid, changedTs]] : []))
  return theirs.length ? secureHashOf(theirs) : undefined
}

/**
 * The servers that a thread trusts. Trust that was given while the thread was of another kind doesn't count, nor does trust from
 * before others wrote in it: the model goes on reading that after their room has ended.
 */
const trustedIn = (thread: Thread) => {
  const { mcpTrusted, kind = 'sync' } = thread
  return mcpTrusted?.kind === kind && mcpTrusted.others === messagesOfOthers(thread) ? mcpTrusted.servers : []
}

/** From now on, the thread's calls to this server run without asking. */
export const trustServer = (thread: Thread, { servidor }: ToolRef) => {
  const servers = [...new Set([...trustedIn(thread), hashOfServer(servidor)])]
  const others = messagesOfOthers(thread)
  thread.mcpTrusted = { kind: getThreadKind(thread), servers, ...(others && { others }) }
  void saveThread(thread)
}

/** From now on, the person is asked about every call of the thread again. */
export const revokeTrust = (thread: Thread) => {
  delete thread.mcpTrusted
  void saveThread(thread)
}

/** Whether a thread can trust servers. In a room it can't: what others write could make the model misuse the person's tools. */
export const canTrustServers = (thread: Thread) => !services.coop?.coopIsActive(thread)

/** Whether some of the thread's calls may run without asking. */
export const hasTrustedServers = (thread: Thread) => canTrustServers(thread) && trustedIn(thread).length > 0

/** Whether the thread's calls to a server run without asking. After Auto MCP is switched off, none does. */
export const isTrusted = (thread: Thread, { servidor }: ToolRef) =>
  !!thread.mcpAgentOn && canTrustServers(thread) && trustedIn(thread).includes(hashOfServer(servidor))

/** Whether a tool's description has changed since it last ran in a thread: the server may have replaced the tool. */
export const hasChanged = ({ servidor, tool }: ToolRef, described: object, { messages }: Thread) => {
  const hasRun = (message: ChatMessage) =>
    message.tool === tool && message.servidor === servidor && ['aprovado', 'auto'].includes(`${message.status}`)
  const lastVersion = messages.findLast(hasRun)?.versao
  // Threads from older versions of the program have a shorter hash.
  return !!lastVersion && lastVersion !== secureHashOf(described) && lastVersion !== hashOf(described)
}

/** Waits until the person has signed in to a card's server, in any window. Resolves to false if they go on without it. */
const waitForLogin = async (card: McpToolCard, reason: string, turn: Turn) => {
  const timer = setInterval(() => serverNamed(card.servidor)?.precisaAuth || mcpAgentDecidir(card, true), 300)
  try {
    return await askDecision(card, { phase: 'signs-in', reason }, turn)
  } finally {
    clearInterval(timer)
  }
}

/** Runs an approved call. If the server requires a sign-in, asks the person for it and tries again. */
export const run = async (card: McpToolCard, turn: Turn): Promise<string> => {
  const { servidor } = card
  steps.set(card.mid, { phase: 'runs' })
  redraw()
  try {
    // The person may have switched the server off to stop this very call.
    if (serverNamed(servidor)?.status === 'parado')
      throw translatedError('O servidor {servidor} está desligado.', { servidor })
    // Stored before the call: if this window closes while the tool runs, the card still says that it was approved.
    await storeMessages(turn.thread, [card])
    turn.signal.throwIfAborted()
    return (await velmoraMcp.call(servidor, card.tool, card.args, turn.signal)) ?? ''
  } catch (error) {
    const { precisaAuth, message } = error as Error & { precisaAuth?: boolean }
    if (turn.signal.aborted || !precisaAuth || !velmoraMcp.oauth) throw error
    // The call didn't run, and the card has to say so even if the turn ends before the sign-in.
    card.erro = message
    void storeMessages(turn.thread, [card])
    if (!(await waitForLogin(card, message, turn))) throw error
    delete card.erro
    return await run(card, turn)
  } finally {
    steps.delete(card.mid)
  }
}

/** Call it directly in the click handler, or browsers block the sign-in window. */
export const signIn = (card: McpToolCard) => {
  const step = stepOf(card)!
  velmoraMcp.oauth!(card.servidor).catch(({ message }: Error) => {
    step.reason = message
    redraw()
  })
}
