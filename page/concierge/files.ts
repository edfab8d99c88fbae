import { type ConciergeEntry, PASTED_FILE_PREFIX } from '../../common/concierge'
import { getFileCategory, readFileContent } from '../documents/extract'
import { fileToBase64 } from '../kernel/files'
import { t, translatedError } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { pictureForModels } from '../kernel/picture'
import { coopToast } from '../kernel/toast'
import { withoutActions } from './markers'
import type { PastedFile, Talk } from './talk'

const CON_PASTE_MAX = 20_000
const CON_IMG_MAX_BYTES = 4 * 1024 * 1024

const nameOf = (file: File, isPicture: boolean) => {
  if (file.name && !(isPicture && file.name === 'image.png')) return file.name
  if (!isPicture) return 'arquivo-colado'
  return `imagem-${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}.png`
}

const readPicture = async (file: File): Promise<PastedFile> => {
  if (file.size > CON_IMG_MAX_BYTES) throw translatedError('Imagem muito grande para o Concierge (máximo 4 MB).')
  const base64 = await pictureForModels(file)
    .then(fileToBase64)
    .catch(() => {
      throw translatedError('Não foi possível ler a imagem.')
    })
  return { tipo: 'imagem', name: nameOf(file, true), base64 }
}

const readText = async (file: File): Promise<PastedFile> => {
  const { text, length } = await readFileContent(file, { most: CON_PASTE_MAX })
  if (!text?.trim()) throw translatedError('O Concierge não conseguiu ler este arquivo.')
  return {
    tipo: 'texto',
    name: nameOf(file, false),
    text,
    truncado: length > CON_PASTE_MAX,
  }
}

/** Reads pasted files one after the other, to go with the next request. */
export const colarArquivosNoConcierge = async (talk: Talk, files: File[]) => {
  let refusal = ''
  for (const file of files) {
    const read = getFileCategory(file) === 'image' ? readPicture : readText
    try {
      talk.colados.push(await read(file))
    } catch (error) {
      refusal = (error as Error).message
    }
    redraw()
  }
  if (talk.end.signal.aborted) return
  coopToast(refusal || t('Arquivo pronto — ele será enviado junto com sua próxima mensagem.'))
}

const blockOf = ({ name, text, truncado }: Extract<PastedFile, { tipo: 'texto' }>) =>
  withoutActions(`${PASTED_FILE_PREFIX}${name}${truncado ? ' (trecho)' : ''}]\n${text}`)

/** The content of a request for the model: its text, and the files that were pasted for it. */
export const juntarColadosAoConteudo = (texto: string, files: PastedFile[]): ConciergeEntry['content'] => {
  const texts = files.flatMap(file => (file.tipo === 'texto' ? blockOf(file) : [])).join('\n\n')
  const pictures = files.flatMap(file => (file.tipo === 'imagem' ? file.base64 : []))
  const allText = [withoutActions(texto), texts].filter(Boolean).join('\n\n')
  if (!pictures.length) return allText
  const imageParts = pictures.map(url => ({ type: 'image_url' as const, image_url: { url } }))
  const textParts = allText ? [{ type: 'text' as const, text: allText }] : []
  return texto ? [...textParts, ...imageParts] : [...imageParts, ...textParts]
}
