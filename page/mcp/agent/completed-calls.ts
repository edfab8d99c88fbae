import { END_OF_DATA } from '../../../common/chat'
import { beginning } from '../../../common/text'
import { type ChatMessage, hasFailed, isPrompt } from '../../threads/message'
import type { McpToolCard } from './calls'

/** The most characters of earlier results that a model gets again. */
const MAX_RESULT_CHARS = 60_000

const hasRun = ({ role, status, inactive }: ChatMessage) =>
  role === 'mcp' && !inactive && ['aprovado', 'auto'].includes(`${status}`)

/**
 * Tells the model which tools have already run for a prompt whose answer broke off or is asked for again, so that no meeting is
 * created twice. Complete answers say themselves what was done for them.
 */
export const completedCallsText = (messages: ChatMessage[], prompt: ChatMessage) => {
  const promptIndex = messages.indexOf(prompt)
  const lastAnswer = messages.findLastIndex((one, index) => index < promptIndex && one.role === 'ai' && !hasFailed(one))
  const nextPrompt = messages.findIndex((one, index) => index > promptIndex && isPrompt(one))
  const cards = messages.slice(lastAnswer + 1, nextPrompt < 0 ? undefined : nextPrompt).filter(hasRun) as McpToolCard[]
  if (!cards.length) return
  const charsPerCall = Math.floor(MAX_RESULT_CHARS / cards.length)
  const lines = cards.map(({ servidor, tool, args, resultado, erro, ts }) => {
    // People may ask again weeks later. This format is read alike in all languages: 2027-01-03 14:05:09.
    const time = ts && { quando: new Date(ts).toLocaleString('sv-SE') }
    const result = erro ? { erro } : { resultado: resultado ?? '(sem resposta: não se sabe se a ação foi feita)' }
    return beginning(JSON.stringify({ ...time, servidor, tool, args, ...result }), charsPerCall)
  })
  return `FERRAMENTAS QUE JÁ RODARAM para este pedido, antes de a resposta ser interrompida ou pedida de novo. Não repita nenhuma ação já feita. O que só foi consultado vale para a hora em "quando": se pode ter mudado desde então, consulte de novo:
${lines.join('\n')}

${END_OF_DATA}`
}
