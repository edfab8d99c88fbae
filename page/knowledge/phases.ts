import type { UploadProgress } from '../../common/knowledge'
import { t } from '../kernel/language'

const part = ({ feito = 0, total = 0 }: UploadProgress, least = 1) => (total >= least ? ` (${feito}/${total})` : '')

/** How the reading of a document's parts is told, by how much of it is done. */
const conceptsText = ({ feito = 0, total = 0 }: UploadProgress) => {
  const done = total ? feito / total : 0
  if (done < 0.25) return t('lendo as partes do documento')
  if (done < 0.5) return t('buscando conceitos e entidades')
  if (done < 0.75) return t('cruzando referências entre as partes')
  return t('ligando as ideias do documento')
}

const phaseNow = (progress?: UploadProgress): { icon: string; text: string } => {
  switch (progress?.fase) {
    case 'abrindo':
      return { icon: 'file-input', text: t('abrindo o documento') }
    case 'texto': {
      const words = progress.words ? ` · ${progress.words} ${t('palavras')}` : ''
      return { icon: 'layers', text: t('separando o documento em partes') + words }
    }
    case 'conceitos':
      return { icon: 'cpu', text: conceptsText(progress) + part(progress) }
    case 'resumo':
      return { icon: 'brain', text: t('sintetizando o que a ia entendeu') + part(progress, 2) }
    case 'resumoFinal':
      return { icon: 'brain', text: t('escrevendo o resumo do documento inteiro') }
    case 'salvando':
      return { icon: 'database', text: t('gravando na base de conhecimento') }
    default:
      return { icon: 'loader-circle', text: t('processando') }
  }
}

/** What an analysis does at this moment, in words, and how long it may still take; nothing was heard of one that waits. */
export const phaseOf = (progress?: UploadProgress) => {
  const { words = 0, chars = 0, etaSeg: eta } = progress ?? {}
  return { ...phaseNow(progress), eta, isLong: words > 2000 || chars > 12_000 }
}
