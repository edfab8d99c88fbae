import { END_OF_DATA } from '../../../common/chat'
import { beginning } from '../../../common/text'
import { type ChatMessage, hasFailed } from '../../threads/message'
import type { McpToolCard } from './calls'

/** The most characters of earlier results that a model gets again. */
const MOST = 60_000

const hasRun = ({ role, status, inactive }: ChatMessage) =>
  role === 'mcp' && !inactive && ['aprovado', 'auto'].includes(`${status}`)

/**
 * Tells the model which tools have already run for a prompt whose answer broke off or is asked for again, so that no meeting is
 * created twice. Complete answers say themselves what was done for them.
 */
export const doneFor = (messages: ChatMessage[], prompt: ChatMessage) => {
  const at = messages.indexOf(prompt)
  const last = messages.findLastIndex((one, place) => place < at && one.role === 'ai' && !hasFailed(one))
  const next = messages.findIndex((one, place) => place > at && one.role === 'user')
  const cards = messages.slice(last + 1, next < 0 ? undefined : next).filter(hasRun) as McpToolCard[]
  if (!cards.length) return
  const room = Math.floor(MOST / cards.length)
  const lines = cards.map(({ servidor, tool, args, resultado, erro }) => {
    const result = erro ? { erro } : { resultado: resultado ?? '(sem resposta: não se sabe se a ação foi feita)' }
    return beginning(JSON.stringify({ servidor, tool, args, ...result }), room)
  })
  return `FERRAMENTAS QUE JÁ RODARAM para este pedido, antes de a resposta ser interrompida ou pedida de novo. Não repita nenhuma ação já feita:
${lines.join('\n')}

${END_OF_DATA}`
}
