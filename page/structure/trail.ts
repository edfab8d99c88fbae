import { beginning } from '../../common/text'
import { withoutMarkers } from '../content/markers'
import { plainText } from '../content/plain'
import { t } from '../kernel/language'
import { searchable } from '../kernel/text'
import type { ChatMessage } from '../threads/message'
import { type Branch, executedLabel, planOf, plansIn, RUN_PREFIX, type StructurePlan } from './plan'

/** A step of a thread's trail: a plan, and its result. */
export interface Step extends StructurePlan {
  /** The first answer to a run of the plan; empty if there is none. */
  resultado: string
}

/** How many characters of an answer a trail quotes. */
const MAX_QUOTE_CHARS = 8000

const resultOf = (messages: ChatMessage[], planned: ChatMessage) => {
  const later = messages.slice(messages.indexOf(planned) + 1)
  const { refeitoTs = 0 } = planOf(planned)
  let hasRun = false
  for (const { role, content = '', isHtml, estrutura, inactive, runs, ts = refeitoTs } of later) {
    if (inactive) continue
    if (estrutura) return ''
    if (role === 'user') {
      // The person went on to another subject before the plan had a result.
      if (!content.startsWith(RUN_PREFIX)) return ''
      // People also return to an earlier plan. Older prompts, and those of others in a room, don't tell which plan they run.
      hasRun = (!runs || runs.mid === planned.mid) && ts >= refeitoTs
    } else if (hasRun && role === 'ai' && content) {
      const text = (isHtml ? plainText(content) : withoutMarkers(content)).trim()
      const quote = beginning(text, MAX_QUOTE_CHARS)
      // If a block of code was cut, it has to be closed, or everything after it would be code too.
      const closingFence = (quote.match(/^```/gm)?.length ?? 0) % 2 ? '\n```' : ''
      return quote + closingFence + (text.length > MAX_QUOTE_CHARS ? '\n[... truncado]' : '')
    }
  }
  return ''
}

/** The trail of a conversation: its plans in their order, each with its result. */
export const estruturasDaThread = (messages: ChatMessage[]): Step[] =>
  plansIn(messages).map(message => ({ ...planOf(message), resultado: resultOf(messages, message) }))

/** A text as a label of the flowchart, without characters that have a meaning in Mermaid. */
const trilhaLimpa = (text: string, longest = 60) =>
  text
    .replace(/["`\n\r]|%%/g, ' ')
    .trim()
    .slice(0, longest)

export const stepName = ({ prompt, resumo }: Step, longest?: number) => trilhaLimpa(prompt || resumo, longest)

/** A branch, by its index and that of its step. */
interface BranchPosition {
  step: number
  branch: number
}

const branchesWhere = (steps: Step[], matches: (branch: Branch, place: BranchPosition) => boolean): BranchPosition[] =>
  steps.flatMap(({ ramos }, step) =>
    ramos.flatMap((one, branch) => (matches(one, { step, branch }) ? { step, branch } : [])),
  )

/** The earlier branch that a step deepens: the one that its plan names, or else the first one that its request mentions. */
export const trilhaTemaLink = (steps: Step[], at: number): BranchPosition | undefined => {
  const { tema, prompt } = steps[at]
  const earlier = steps.slice(0, at)
  const topic = searchable(tema)
  const named = topic
    ? branchesWhere(earlier, ({ nome }) => {
        const name = searchable(nome)
        return !!name && (name.includes(topic) || topic.includes(name))
      })
    : []
  if (named.length) return named.find(({ step }) => step === named.at(-1)!.step)
  const request = searchable(prompt)
  const positionOf = ({ step, branch }: BranchPosition) => request.indexOf(searchable(steps[step].ramos[branch].nome))
  return branchesWhere(earlier, ({ nome }) => searchable(nome).length >= 4 && request.includes(searchable(nome))).sort(
    (one, other) => positionOf(one) - positionOf(other) || other.step - one.step || one.branch - other.branch,
  )[0]
}

/** The trail as a flowchart, in the language of Mermaid. */
export const trilhaMermaid = (steps: Step[]) =>
  [
    'graph TD',
    ...steps.flatMap((step, at) => {
      const id = `E${at + 1}`
      const link = trilhaTemaLink(steps, at)
      const previous = steps[at - 1]
      const decision = previous?.executado ? trilhaLimpa(executedLabel(previous.executado), 50) : t('avançou')
      return [
        `${id}["${id} · ${stepName(step)}"]`,
        ...(link ? [`E${link.step + 1}R${link.branch + 1} -->|"${t('aprofunda')}"| ${id}`] : []),
        ...(previous && !link ? [`E${at} -->|"${decision}"| ${id}`] : []),
        ...step.ramos.flatMap(({ nome }, branch) => [
          `${id}R${branch + 1}(["${trilhaLimpa(nome, 40) || t('Ramo')}"])`,
          `${id} --- ${id}R${branch + 1}`,
        ]),
      ]
    }),
  ].join('\n  ')

export const continuedText = () => t('continuação (focada neste pedido, com o conhecimento das etapas anteriores)')

/** Says from which decision of the previous step a step began. */
export const decisionBefore = (steps: Step[], at: number) =>
  t('partiu da decisão "{decisao}" da Etapa {n}, reaproveitando o conhecimento adquirido nela.', {
    decisao: steps[at - 1].executado ? executedLabel(steps[at - 1].executado) : t('etapa anterior'),
    n: at,
  })
