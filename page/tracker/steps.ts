import { t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'

/** A stretch of a model's reasoning, by what it seems to do. */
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

/** The first of them whose words a text has gives its kind. */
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

const blocks = (text: string, between: RegExp) =>
  text
    .split(between)
    .map(block => block.trim())
    .filter(Boolean)

/** Reads a reasoning as steps: its paragraphs, else its lines, else its sentences. Of too many, the middle ones go. */
export const trackerParseSteps = (reasoning: string): Step[] => {
  const ways = [/\n\s*\n/, /\n/, /(?<=[.!?])\s+/]
  const found = ways.reduce<string[]>((now, way) => (now.length > 1 ? now : blocks(reasoning, way)), [])
  const left = found.length - MAX + 1
  if (left > 1) found.splice(12, left, t('… ({n} passos intermediários omitidos)', { n: left }))
  return found.map((text, at) => ({ text, kind: kindOf(text, at) }))
}

/** The steps in short, for the list in a reply. */
export const trackerStepsHtml = (reasoning: string) =>
  trackerParseSteps(reasoning)
    .map(
      ({ text, kind }) =>
        `<p class="tracker-step" style="--kind: ${KINDS[kind].colour}">${escapeHtml(text.replace(/\s+/g, ' '))}</p>`,
    )
    .join('') || escapeHtml(reasoning)
