import { argumentsOf, type ToolCall, truncateResult } from '../../../common/calls'
import type { EngineError } from '../../../common/coding'
import { beginning } from '../../../common/text'
import { failure, INTERRUPTED, INVALID_CALL, READ_ONLY_ACCESS, reasonOf } from '../failure'
import { newId } from '../id'
import { isAllowed } from '../permissions'
import { sendEvent } from '../session'
import { toolsFor } from './tools'
import { askUser } from './tools/question'
import { type Arguments, argumentProblem, type Tool, type ToolContext } from './tools/tool'

/** The most characters of tool results that a model gets in one turn. */
export const MAX_TURN_CHARS = 240_000

/**
 * The characters of a result that a model gets even beyond `MAX_TURN_CHARS`, if the call changed something, failed, or asked the
 * person. Otherwise, the model would repeat the call.
 */
const MIN_RESULT_CHARS = 2000

const REFUSED = { message: 'recusado pela pessoa' }

const mayRun = async (tool: Tool, args: Arguments, context: ToolContext) => {
  const { name: action, source, pattern, asks, asksAnyway } = tool
  if (!asks) return true
  const step = { action, source, pattern, asksAnyway: asksAnyway?.(args, context), newCard: () => asks(args, context) }
  return isAllowed(step, context)
}

/**
 * Runs a tool that a model has called, and resolves to the result for the model. It never rejects: a refusal, an error or a stop
 * is a result too, since APIs refuse a conversation in which a call has none. `resultBudget` is what is left of `MAX_TURN_CHARS`.
 */
export const callTool = async (
  call: ToolCall,
  context: ToolContext,
  resultBudget: { left: number },
  isCut: boolean,
) => {
  const { session, settings, servers, models, signal } = context
  if (signal.aborted) return INTERRUPTED.message
  const { name, arguments: rawArgs } = call.function
  const parsedArgs = argumentsOf(rawArgs)
  // Many APIs use the same ids again in each reply.
  const callID = newId('call')
  const args = parsedArgs ?? {}
  sendEvent(session, 'session.next.tool.called', { callID, tool: name, title: name, input: args, args })
  const fail = (error: EngineError) => sendEvent(session, 'session.next.tool.failed', { callID, error })

  const findTool = (withSettings = settings) => toolsFor(withSettings, servers, models.isLocal).get(name)
  const tool = findTool()
  if (!tool) {
    const unknown = {
      message: `Ferramenta desconhecida: ${name}. Use apenas as ferramentas disponíveis.`,
      words: { text: 'Ferramenta desconhecida.' },
    }
    const error = findTool({ ...settings, acesso: 'workspace' }) ? READ_ONLY_ACCESS : unknown
    fail(error)
    return error.message
  }
  const addStep = (status: 'ok' | 'erro' | 'recusado', resumo: string, inicio = Date.now()) =>
    session.trajectory.add(session.turno, {
      tipo: 'tool',
      nome: name,
      args,
      inicio,
      fim: Date.now(),
      status,
      resumo: beginning(resumo, 400),
    })
  const limitResult = (result: string, minChars = 0) => {
    const shown = truncateResult(result, Math.max(resultBudget.left, minChars))
    resultBudget.left -= result.length
    return shown
  }

  const end = new AbortController()
  session.runningTool = { tool: name, end }
  try {
    if (!parsedArgs) {
      throw failure(
        INVALID_CALL,
        isCut
          ? 'a chamada foi cortada no limite de tokens e não foi executada. Faça o mesmo em partes menores.'
          : 'os argumentos não são um objeto JSON válido, e nada foi executado.',
      )
    }
    const problem = argumentProblem(tool, parsedArgs)
    if (problem) throw failure(INVALID_CALL, `${problem}, e nada foi executado.`)
    // Settings and servers may change while the person is asked.
    if (!(await mayRun(tool, parsedArgs, context)) || findTool()?.pattern !== tool.pattern) {
      addStep('recusado', '')
      fail(REFUSED)
      return 'O usuário RECUSOU executar esta ferramenta. Continue a tarefa sem ela, sem repetir a mesma chamada.'
    }
    const inicio = Date.now()
    const result = await tool.run(parsedArgs, { ...context, signal: AbortSignal.any([signal, end.signal]) })
    end.signal.throwIfAborted()
    const { text, code = 0 } = typeof result === 'string' ? { text: result } : result
    addStep(signal.aborted ? 'erro' : 'ok', text, inicio)
    if (signal.aborted) fail(INTERRUPTED)
    else sendEvent(session, 'session.next.tool.success', { callID, ...(code && { code }) })
    return limitResult(text, tool.asks || tool === askUser ? MIN_RESULT_CHARS : 0)
  } catch (error) {
    const reason = signal.aborted ? INTERRUPTED : reasonOf(error as Error)
    addStep('erro', reason.message)
    fail(reason)
    return signal.aborted ? reason.message : limitResult(`A ferramenta falhou: ${reason.message}`, MIN_RESULT_CHARS)
  } finally {
    session.runningTool = null
  }
}
