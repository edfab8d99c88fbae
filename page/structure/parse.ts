import { jsonIn } from '../../common/json'
import type { Branch, StructurePlan } from './plan'

const text = (value: unknown): string => {
  if (typeof value === 'string' || typeof value === 'number') return String(value).trim()
  // In place of a text, models also write a list, or an object such as {"passo": "Pintar", "prazo": "sexta"}.
  return Object.values(value ?? {})
    .map(text)
    .filter(Boolean)
    .join(' — ')
}
const texts = (value: unknown) => (Array.isArray(value) ? value.map(text).filter(Boolean) : [])

const branch = (item: unknown): Branch => {
  if (typeof item !== 'object' || !item) return { nome: text(item), detalhe: '' }
  const { nome, titulo, detalhe, descricao } = item as Record<string, unknown>
  return { nome: text(nome) || text(titulo) || 'Ramo', detalhe: text(detalhe) || text(descricao) }
}

/** Reads the plan in a model's answer; null if there is none. */
export const parseEstruturaJson = (
  answer: string,
): Pick<StructurePlan, 'resumo' | 'tema' | 'ramos' | 'perguntas' | 'passos'> | null => {
  const data = jsonIn(answer)
  if (!data) return null
  const resumo = text(data.resumo)
  const ramos = (Array.isArray(data.ramos) ? data.ramos : []).map(branch).filter(({ nome }) => nome)
  if (!resumo && !ramos.length) return null
  return {
    resumo: resumo || 'Estrutura gerada para o pedido.',
    tema: text(data.tema),
    ramos: ramos.length ? ramos : [{ nome: 'Análise', detalhe: '' }],
    perguntas: texts(data.perguntas),
    passos: texts(data.passos),
  }
}
