import { type ConciergeEntry, PASTED } from '../../common/concierge'
import { getFileCategory, readFileContent } from '../documents/extract'
import { fileToBase64 } from '../kernel/files'
import { failure, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { pictureForModels } from '../kernel/picture'
import { withoutActions } from './markers'
import type { Pasted, Talk } from './talk'

const CON_PASTE_MAX = 20_000
const CON_IMG_MAX_BYTES = 4 * 1024 * 1024

const nameOf = (file: File, isPicture: boolean) => {
  if (file.name && !(isPicture && file.name === 'image.png')) return file.name
  if (!isPicture) return 'arquivo-colado'
  return `imagem-${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}.png`
}

const readPicture = async (file: File): Promise<Pasted> => {
  if (file.size > CON_IMG_MAX_BYTES) throw failure('Imagem muito grande para o Concierge (máximo 4 MB).')
  const base64 = await Promise.resolve(pictureForModels(file))
    .then(fileToBase64)
    .catch(() => {
      throw failure('Não foi possível ler a imagem.')
    })
  return { tipo: 'imagem', name: nameOf(file, true), base64 }
}

const readText = async (file: File): Promise<Pasted> => {
  const { text, length } = await readFileContent(file, { most: CON_PASTE_MAX })
  if (!text?.trim()) throw failure('O Concierge não conseguiu ler este arquivo.')
  return {
    tipo: 'texto',
    name: nameOf(file, false),
    text: text.slice(0, CON_PASTE_MAX),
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

const blockOf = ({ name, text, truncado }: Extract<Pasted, { tipo: 'texto' }>) =>
  withoutActions(`${PASTED}${name}${truncado ? ' (trecho)' : ''}]\n${text}`)

/** The content of a request for the model: its text, and the files that were pasted for it. */
export const juntarColadosAoConteudo = (texto: string, files: Pasted[]): ConciergeEntry['content'] => {
  const texts = files.flatMap(file => (file.tipo === 'texto' ? blockOf(file) : [])).join('\n\n')
  const pictures = files.flatMap(file => (file.tipo === 'imagem' ? file.base64 : []))
  const whole = [withoutActions(texto), texts].filter(Boolean).join('\n\n')
  if (!pictures.length) return whole
  const seen = pictures.map(url => ({ type: 'image_url' as const, image_url: { url } }))
  const said = whole ? [{ type: 'text' as const, text: whole }] : []
  return texto ? [...said, ...seen] : [...seen, ...said]
}
