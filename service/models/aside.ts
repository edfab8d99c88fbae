import { askAside, doneIn, questionOf } from '../../common/asides'
import type { ModelMessage } from '../../common/chat'
import { replyIn } from '../../common/reply-language'
import { type Backend, post } from '../api/route'
import { askWhole, saidIn } from './answer'
import { modelOf, stale } from './chat'
import type { Instructions } from './helpers'
import type { Models } from './offer'
import { spend } from './spending'
import { whileWaited } from './waiting'

/** The most tokens of an answer: enough for the summary of a conversation, and some thoughts before it. */
const LONGEST = 8000

/** The date with its weekday, since conversations speak of "next Friday" too. */
const dated = (day: string) => new Date(day).toLocaleDateString('pt-BR', { dateStyle: 'full', timeZone: 'UTC' })

/** Titles, summaries and the like. The service words these questions itself, so that nobody can use them as free prompts. */
export const addAsides = (backend: Backend, models: Models, instructions: Instructions) => {
  post(backend, askAside, { limit: 256 * 1024, guests: true }, async (request, caller, context) => {
    const { aside, language, today, provider, forOthers, ...asked } = request
    const member = caller.member!
    const api = await models.find(caller, provider)
    if (!api) throw stale()
    const followed = await instructions.for(member.host || forOthers ? null : member.orgId)
    const messages: ModelMessage[] = [
      ...(followed ? [{ role: 'system' as const, content: `Instruções da organização:\n${followed}` }] : []),
      { role: 'user', content: questionOf(aside, language) },
      { role: 'system', content: `${replyIn(language)}\n\nHoje é ${dated(today)}.` },
    ]
    const kind = aside.job === 'summary' ? 'summary' : 'aside'
    return whileWaited(context, async signal => {
      const model = modelOf(api.provider, asked.model)
      const ask = () => askWhole(api, { ...asked, model, messages, isAside: true, max_tokens: LONGEST }, signal)
      const begin = (tokens: number) => backend.access.begin(member, api.provider, kind, tokens)
      return { done: doneIn(aside.job, saidIn(await spend(begin, messages, signal, ask))) }
    })
  })
}
