import type { ModelMessage } from '../../common/chat'
import { languageRule } from '../../common/reply-language'
import { sideJob, sideJobPrompt, sideJobResult } from '../../common/side-jobs'
import { addRoute, type Backend } from '../api/route'
import { answerText, askForCompletion } from './answer'
import { modelGone, requireModel } from './chat'
import type { Instructions } from './context-sources'
import type { Models } from './models'
import { askAndCount } from './spending'
import { whileConnected } from './while-connected'

/** The most tokens of an answer: enough for the summary of a conversation, and some thoughts before it. */
const MAX_ANSWER_TOKENS = 8000

/** The date with its weekday, since conversations speak of "next Friday" too. */
const dated = (day: string) => new Date(day).toLocaleDateString('pt-BR', { dateStyle: 'full', timeZone: 'UTC' })

/** Titles, summaries and the like. The service words these questions itself, so that nobody can use them as free prompts. */
export const addSideJobs = (backend: Backend, models: Models, instructions: Instructions) => {
  addRoute(backend, sideJob, { limit: 256 * 1024, guests: true }, async (request, caller, context) => {
    const { aside, language, today, provider, forOthers, ...asked } = request
    const member = caller.member!
    const api = await models.find(caller, provider)
    if (!api) throw modelGone()
    const extraInstructions = await instructions.for(member.host || forOthers ? null : member.orgId)
    const messages: ModelMessage[] = [
      ...(extraInstructions
        ? [{ role: 'system' as const, content: `Instruções da organização:\n${extraInstructions}` }]
        : []),
      { role: 'user', content: sideJobPrompt(aside, language) },
      { role: 'system', content: `${languageRule(language)}\n\nHoje é ${dated(today)}.` },
    ]
    const kind = aside.job === 'summary' ? 'summary' : 'aside'
    return whileConnected(context, async signal => {
      const model = requireModel(api.provider, asked.model)
      const ask = () =>
        askForCompletion(api, { ...asked, model, messages, isSideJob: true, max_tokens: MAX_ANSWER_TOKENS }, signal)
      const begin = (tokens: number) => backend.access.countRequest(member, api.provider, kind, tokens)
      return { done: sideJobResult(aside.job, answerText(await askAndCount(begin, messages, signal, ask))) }
    })
  })
}
