import { parseJson } from '../../common/json'

/** A suggestion for going on with a conversation. */
export interface Suggestion {
  titulo: string
  descricao: string
  /** The message that the person would send. */
  prompt: string
}

const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

const suggestionsIn = (list: unknown): Suggestion[] =>
  (Array.isArray(list) ? list : [])
    .map(one => ({ titulo: text(one?.titulo), descricao: text(one?.descricao), prompt: text(one?.prompt) }))
    .filter(({ titulo, descricao, prompt }) => titulo || descricao || prompt)

/** Reads suggestions from a model's answer: a JSON list, alone or within other text, or separate records. */
export const parseInsightJSON = (answer: string): Suggestion[] => {
  const whole = answer.replace(/```(?:json)?/gi, '')
  const list = suggestionsIn(parseJson(whole.slice(whole.indexOf('['), whole.lastIndexOf(']') + 1)))
  return list.length ? list : suggestionsIn([...whole.matchAll(/\{[^{}]*\}/g)].map(([record]) => parseJson(record)))
}
