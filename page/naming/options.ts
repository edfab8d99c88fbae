import { parsed } from '../../common/json'

/** A suggestion for going on with a conversation. */
export interface Option {
  titulo: string
  descricao: string
  /** The message that the person would send. */
  prompt: string
}

const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

const optionsIn = (list: unknown): Option[] =>
  (Array.isArray(list) ? list : [])
    .map(one => ({ titulo: text(one?.titulo), descricao: text(one?.descricao), prompt: text(one?.prompt) }))
    .filter(({ titulo, descricao, prompt }) => titulo || descricao || prompt)

/** Reads suggestions from a model's answer: a JSON list, alone or within other text, or separate records. */
export const parseInsightJSON = (answer: string): Option[] => {
  const whole = answer.replace(/```(?:json)?/gi, '')
  const list = optionsIn(parsed(whole.slice(whole.indexOf('['), whole.lastIndexOf(']') + 1)))
  return list.length ? list : optionsIn([...whole.matchAll(/\{[^{}]*\}/g)].map(([record]) => parsed(record)))
}
