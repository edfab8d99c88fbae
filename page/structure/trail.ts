import { withoutMarkers } from '../content/markers'
import { plainText } from '../content/plain'
import { t } from '../kernel/language'
import { bare } from '../kernel/text'
import type { ChatMessage } from '../threads/message'
import { type Branch, PLAY, planOf, plansIn, runName, type StructurePlan } from './plan'

/** One plan of a thread, with what came of it. */
export interface Step extends StructurePlan {
  /** What the model answered when it was carried out for the first time. */
  resultado: string
}

/** Characters of an answer that a trail quotes. */
const QUOTED = 8000

const resultOf = (messages: ChatMessage[], planned: ChatMessage) => {
  let runs = false
  for (const { role, content = '', isHtml, estrutura, inactive } of messages.slice(messages.indexOf(planned) + 1)) {
    if (inactive) continue
    if (estrutura) return ''
    if (role === 'user') {
      // Another subject began before it was carried out.
      if (!content.startsWith(PLAY)) return ''
      runs = true
    } else if (runs && role === 'ai' && content) {
      const text = (isHtml ? plainText(content) : withoutMarkers(content)).trim()
      const quote = text.slice(0, QUOTED)
      // A block of code that was cut would take in everything after it.
      const end = (quote.match(/^```/gm)?.length ?? 0) % 2 ? '\n```' : ''
      return quote + end + (text.length > QUOTED ? '\n[... truncado]' : '')
    }
  }
  return ''
}

/** The way of a conversation through its plans. */
export const estruturasDaThread = (messages: ChatMessage[]): Step[] =>
  plansIn(messages).map(message => ({ ...planOf(message), resultado: resultOf(messages, message) }))

/** A text as a label of a chart: without what would end the label, or begin something else. */
const trilhaLimpa = (text: string, longest = 60) =>
  text
    .replace(/["`\n\r]|%%/g, ' ')
    .trim()
    .slice(0, longest)

export const nameOf = ({ prompt, resumo }: Step, longest?: number) => trilhaLimpa(prompt || resumo, longest)

/** The place of a branch among all steps. */
interface Place {
  step: number
  branch: number
}

const places = (steps: Step[], wanted: (branch: Branch, place: Place) => boolean): Place[] =>
  steps.flatMap(({ ramos }, step) =>
    ramos.flatMap((one, branch) => (wanted(one, { step, branch }) ? { step, branch } : [])),
  )

/** The earlier branch that a step goes deeper into: the one that its plan names, or the first one in its request. */
export const trilhaTemaLink = (steps: Step[], at: number): Place | undefined => {
  const { tema, prompt } = steps[at]
  const before = steps.slice(0, at)
  const topic = bare(tema)
  const named = topic
    ? places(before, ({ nome }) => {
        const name = bare(nome)
        return !!name && (name.includes(topic) || topic.includes(name))
      })
    : []
  if (named.length) return named.find(({ step }) => step === named.at(-1)!.step)
  const request = bare(prompt)
  const first = ({ step, branch }: Place) => request.indexOf(bare(steps[step].ramos[branch].nome))
  return places(before, ({ nome }) => bare(nome).length >= 4 && request.includes(bare(nome))).sort(
    (one, other) => first(one) - first(other) || other.step - one.step || one.branch - other.branch,
  )[0]
}

/** The trail as a chart, in the language of Mermaid. */
export const trilhaMermaid = (steps: Step[]) =>
  [
    'graph TD',
    ...steps.flatMap((step, at) => {
      const id = `E${at + 1}`
      const link = trilhaTemaLink(steps, at)
      const before = steps[at - 1]
      const decision = before?.executado ? trilhaLimpa(runName(before.executado), 50) : t('avançou')
      return [
        `${id}["${id} · ${nameOf(step)}"]`,
        ...(link ? [`E${link.step + 1}R${link.branch + 1} -->|"${t('aprofunda')}"| ${id}`] : []),
        ...(before && !link ? [`E${at} -->|"${decision}"| ${id}`] : []),
        ...step.ramos.flatMap(({ nome }, branch) => [
          `${id}R${branch + 1}(["${trilhaLimpa(nome, 40) || t('Ramo')}"])`,
          `${id} --- ${id}R${branch + 1}`,
        ]),
      ]
    }),
  ].join('\n  ')

export const CONTINUED = () => t('continuação (focada neste pedido, com o conhecimento das etapas anteriores)')

/** How a step came from the one before it. */
export const decisionBefore = (steps: Step[], at: number) =>
  t('partiu da decisão "{decisao}" da Etapa {n}, reaproveitando o conhecimento adquirido nela.', {
    decisao: steps[at - 1].executado ? runName(steps[at - 1].executado) : t('etapa anterior'),
    n: at,
  })
