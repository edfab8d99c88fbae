import type { UploadProgress } from '../../common/knowledge'
import type { IconName } from '../kernel/icon'
import { t } from '../kernel/language'

/** How the reading of a document's parts is told, by how much of it is done. */
const CONCEPTS = [
  'lendo as partes do documento',
  'buscando conceitos e entidades',
  'cruzando referências entre as partes',
  'ligando as ideias do documento',
]

/** What is heard of an analysis, or that its service isn't reached. */
export type Progress = Omit<UploadProgress, 'fase'> & { fase: UploadProgress['fase'] | 'offline' }

/** What each phase looks like and says, and from how many parts on these are counted. */
const PHASES: Record<string, [icon: IconName, text: string, counted?: number]> = {
  abrindo: ['file-input', 'abrindo o documento'],
  texto: ['layers', 'separando o documento em partes'],
  conceitos: ['cpu', '', 1],
  resumo: ['brain', 'sintetizando o que a ia entendeu', 2],
  resumoFinal: ['brain', 'escrevendo o resumo do documento inteiro'],
  salvando: ['database', 'gravando na base de conhecimento'],
  offline: ['cloud-off', 'esperando a conexão voltar'],
}

/** What an analysis does at this moment, in words, and how long it may still take; nothing was heard of one that waits. */
export const phaseOf = (progress: Partial<Progress> = {}) => {
  const { fase = '', words = 0, chars = 0, feito = 0, total = 0, etaSeg: eta } = progress
  const [icon, text, counted] = PHASES[fase] ?? ['loader-circle', 'processando']
  const quarter = Math.min(3, Math.floor((4 * feito) / total) || 0)
  const read = fase === 'texto' && words ? ` · ${words} ${t('palavras')}` : ''
  const parts = counted && total >= counted ? ` (${feito}/${total})` : ''
  return { icon, text: t(text || CONCEPTS[quarter]) + read + parts, eta, isLong: words > 2000 || chars > 12_000 }
}
