import { argumentsOf, fitted, type ToolCall } from '../../../common/calls'
import type { EngineError } from '../../../common/coding'
import { beginning } from '../../../common/text'
import { isAllowed } from '../asking'
import { BROKEN, failure, INTERRUPTED, ONLY_READING, reasonOf } from '../failure'
import { newId } from '../id'
import { tell } from '../session'
import { toolsFor } from './tools'
import { askUser } from './tools/question'
import { type Arguments, type Job, problemIn, type Tool } from './tools/tool'

/** The most characters of tool results that a model gets in one turn. */
export const BUDGET = 240_000

/**
 * Characters that a model gets even beyond `BUDGET` if its call changed something, failed, or asked the person: else it would try
 * again.
 */
const OUTCOME = 2000

const REFUSED = { message: 'recusado pela pessoa' }

const mayRun = async (tool: Tool, given: Arguments, job: Job) => {
  const { name: action, source, pattern, asks, isBeyond } = tool
  if (!asks) return true
  const step = { action, source, pattern, isBeyond: isBeyond?.(given, job), ask: () => asks(given, job) }
  return isAllowed(step, job)
}

/**
 * Runs a tool that a model has called, and resolves to the result for the model. It never rejects: a refusal, an error or a stop
 * is a result too, since APIs refuse a conversation in which a call has none. `room` is what is left of the turn's `BUDGET`.
 */
export const callTool = async (call: ToolCall, job: Job, room: { left: number }, isCut: boolean) => {
  const { session, settings, servers, models, signal } = job
  if (signal.aborted) return INTERRUPTED.message
  const { name, arguments: written } = call.function
  const given = argumentsOf(written)
  // Many APIs use the same ids again in each reply.
  const callID = newId('call')
  const args = given ?? {}
  tell(session, 'session.next.tool.called', { callID, tool: name, title: name, input: args, args })
  const fail = (error: EngineError) => tell(session, 'session.next.tool.failed', { callID, error })

  const toolNow = (now = settings) => toolsFor(now, servers, models.isLocal).get(name)
  const tool = toolNow()
  if (!tool) {
    const unknown = {
      message: `Ferramenta desconhecida: ${name}. Use apenas as ferramentas disponíveis.`,
      words: { text: 'Ferramenta desconhecida.' },
    }
    const error = toolNow({ ...settings, acesso: 'workspace' }) ? ONLY_READING : unknown
    fail(error)
    return error.message
  }
  const note = (status: 'ok' | 'erro' | 'recusado', resumo: string, inicio = Date.now()) =>
    session.trajectory.add(session.turno, {
      tipo: 'tool',
      nome: name,
      args,
      inicio,
      fim: Date.now(),
      status,
      resumo: beginning(resumo, 400),
    })
  const takeIn = (result: string, least = 0) => {
    const shown = fitted(result, Math.max(room.left, least))
    room.left -= result.length
    return shown
  }

  const end = new AbortController()
  session.calling = { tool: name, end }
  try {
    if (!given) {
      throw failure(
        BROKEN,
        isCut
          ? 'a chamada foi cortada no limite de tokens e não foi executada. Faça o mesmo em partes menores.'
          : 'os argumentos não são um objeto JSON válido, e nada foi executado.',
      )
    }
    const problem = problemIn(tool, given)
    if (problem) throw failure(BROKEN, `${problem}, e nada foi executado.`)
    // Settings and servers may change while the person is asked.
    if (!(await mayRun(tool, given, job)) || toolNow()?.pattern !== tool.pattern) {
      note('recusado', '')
      fail(REFUSED)
      return 'O usuário RECUSOU executar esta ferramenta. Continue a tarefa sem ela, sem repetir a mesma chamada.'
    }
    const inicio = Date.now()
    const result = await tool.run(given, { ...job, signal: AbortSignal.any([signal, end.signal]) })
    end.signal.throwIfAborted()
    const { text, code = 0 } = typeof result === 'string' ? { text: result } : result
    note(signal.aborted ? 'erro' : 'ok', text, inicio)
    if (signal.aborted) fail(INTERRUPTED)
    else tell(session, 'session.next.tool.success', { callID, ...(code && { code }) })
    return takeIn(text, tool.asks || tool === askUser ? OUTCOME : 0)
  } catch (error) {
    const reason = signal.aborted ? INTERRUPTED : reasonOf(error as Error)
    note('erro', reason.message)
    fail(reason)
    return signal.aborted ? reason.message : takeIn(`A ferramenta falhou: ${reason.message}`, OUTCOME)
  } finally {
    session.calling = null
  }
}
