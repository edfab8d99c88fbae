import { t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'

/** A part of a model's reasoning. `kind` is guessed from its words. */
export interface Step {
  text: string
  kind: 'start' | 'conclusion' | 'revise' | 'branch' | 'step'
}

const KINDS = {
  start: { colour: '#1a8a4f', icon: 'play', label: 'Início' },
  conclusion: { colour: '#7c6ff7', icon: 'flag', label: 'Conclusão' },
  revise: { colour: '#d9822b', icon: 'rotate-ccw', label: 'Reavaliação' },
  branch: { colour: '#3a7bd5', icon: 'git-branch', label: 'Hipótese' },
  step: { colour: '#8a8a99', icon: 'circle', label: 'Passo' },
} as const
export const trackerKindMeta = (kind: Step['kind']) => KINDS[kind]

/** Words that suggest a kind. The first match counts. */
const SIGNS: [Step['kind'], RegExp][] = [
  ['conclusion', /portanto|logo|conclu|final|então a resposta|therefore|so the answer|in conclusion/],
  ['revise', /mas |porém|espera|na verdade|revis|corrig|wait|actually|hmm|let me reconsider/],
  ['branch', /se |caso |talvez|possib|might|maybe|could|if /],
]
const BEGINNING = /^(?:primeiro|vamos|preciso|então|ok,|okay|let me|first|the user|o usuário)/

const kindOf = (text: string, at: number): Step['kind'] => {
  const words = text.toLowerCase()
  if (!at && BEGINNING.test(words)) return 'start'
  return SIGNS.find(([, sign]) => sign.test(words))?.[0] ?? 'step'
}

const MAX = 24

const blocks = (text: string, separator: RegExp) =>
  text
    .split(separator)
    .map(block => block.trim())
    .filter(Boolean)

/** Splits a reasoning into paragraphs, or else lines or sentences. If there are too many, those in the middle are left out. */
export const trackerParseSteps = (reasoning: string): Step[] => {
  const separators = [/\n\s*\n/, /\n/, /(?<=[.!?])\s+/]
  const steps = separators.reduce<string[]>(
    (parts, separator) => (parts.length > 1 ? parts : blocks(reasoning, separator)),
    [],
  )
  const omitted = steps.length - MAX + 1
  if (omitted > 1) steps.splice(12, omitted, t('… ({n} passos intermediários omitidos)', { n: omitted }))
  return steps.map((text, at) => ({ text, kind: kindOf(text, at) }))
}

/** The steps as HTML, for the short list in a reply. */
export const trackerStepsHtml = (reasoning: string) =>
  trackerParseSteps(reasoning)
    .map(
      ({ text, kind }) =>
        `<p class="tracker-step" style="--kind: ${KINDS[kind].colour}">${escapeHtml(text.replace(/\s+/g, ' '))}</p>`,
    )
    .join('') || escapeHtml(reasoning)
