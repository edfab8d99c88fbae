import type { UploadProgress } from '../../common/knowledge'
import type { IconName } from '../kernel/icon'
import { t } from '../kernel/language'

/** What the progress line says while the parts of a document are read, one text for each quarter. */
const CONCEPTS = [
  'lendo as partes do documento',
  'buscando conceitos e entidades',
  'cruzando referências entre as partes',
  'ligando as ideias do documento',
]

/** The progress that the service reports, or 'offline' while it can't be reached. */
export type Progress = Omit<UploadProgress, 'fase'> & { fase: UploadProgress['fase'] | 'offline' }

/** Icon and text of each phase. `counted` is the number of parts from which on the text counts them. */
const PHASES: Record<string, [icon: IconName, text: string, counted?: number]> = {
  abrindo: ['file-input', 'abrindo o documento'],
  texto: ['layers', 'separando o documento em partes'],
  conceitos: ['cpu', '', 1],
  resumo: ['brain', 'sintetizando o que a ia entendeu', 2],
  resumoFinal: ['brain', 'escrevendo o resumo do documento inteiro'],
  salvando: ['database', 'gravando na base de conhecimento'],
  offline: ['cloud-off', 'esperando a conexão voltar'],
}

/** The current phase of an analysis as people read it, with the time left. There is no progress while the analysis waits. */
export const phaseOf = (progress: Partial<Progress> = {}) => {
  const { fase = '', words = 0, chars = 0, feito = 0, total = 0, etaSeg: eta } = progress
  const [icon, text, counted] = PHASES[fase] ?? ['loader-circle', 'processando']
  const quarter = Math.min(3, Math.floor((4 * feito) / total) || 0)
  const wordCount = fase === 'texto' && words ? ` · ${words} ${t('palavras')}` : ''
  const parts = counted && total >= counted ? ` (${feito}/${total})` : ''
  return { icon, text: t(text || CONCEPTS[quarter]) + wordCount + parts, eta, isLong: words > 2000 || chars > 12_000 }
}
