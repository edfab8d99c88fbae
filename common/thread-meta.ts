import { jsonIn } from './json'

/** A thread's title, description and tags, as a model proposes them. Each may be empty. */
export interface ThreadMeta {
  title: string
  desc: string
  tags: string[]
}

/** Tells a model the form of the answer that `readMeta` reads. */
export const metaFormat = (title: string, tags: string) =>
  `Responda SOMENTE com JSON válido, sem Markdown e sem nenhum outro texto, nesta forma:\n{"titulo": "${title}", "descricao": "uma frase de no máximo 15 palavras", "tags": ["${tags}"]}`

const oneLine = (value: unknown, maxLength: number) =>
  typeof value === 'string' ? value.replace(/\s+/g, ' ').trim().slice(0, maxLength) : ''

const tagsIn = (list: unknown) => {
  const tags = Array.isArray(list) ? list.map(tag => oneLine(tag, 40).toLowerCase().replace(/^#/, '').trim()) : []
  return [...new Set(tags.filter(Boolean))].slice(0, 6)
}

/** Reads a model's answer; null if it has no JSON object. */
export const readMeta = (answer: string): ThreadMeta | null => {
  const found = jsonIn(answer)
  return found
    ? { title: oneLine(found.titulo, 60), desc: oneLine(found.descricao, 140), tags: tagsIn(found.tags) }
    : null
}
