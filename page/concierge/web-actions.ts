import { type ConciergeImage, searchImages } from '../../common/concierge'
import { beginning } from '../../common/text'
import { callService } from '../account/call-service'
import { followEnd } from '../chat/message-lists'
import { requestFor } from '../chat/request'
import { t, translatedError } from '../kernel/language'
import { html, markupOf, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { knowledgeAnalisarUrl } from '../knowledge/actions'
import { analysesOf } from '../knowledge/analysis'
import { projectById } from '../knowledge/projects'
import type { Destination } from '../knowledge/source'
import { newAnswer } from '../threads/message'
import { putMessage } from '../threads/put-message'
import { activeThread, type Thread } from '../threads/thread'
import { ActionError, ensureKind, inThread, NO_THREAD, type RunAction } from './action'
import type { Gallery } from './talk'

/* Actions that use the web. */

/** The URL for an address as people and models write it; null if it isn't one. */
export const addressOf = (text: string) => {
  const url = /^https?:\/\//i.test(text) ? text : `https://${text}`
  return !/\s/.test(text) && /\.|localhost/.test(text) && URL.canParse(url) ? new URL(url).href : null
}

/** The place for what a page says; null if the project's knowledge base is wanted and the thread has none. */
const placeFor = (thread: Thread, wanted?: string): Destination | null => {
  if (wanted === 'chat') return { scope: 'chat' }
  if (wanted !== 'project') return { scope: 'thread' }
  const project = projectById(thread.projectId)
  return project ? { scope: 'project', projectId: project.id } : null
}

const RESULT_TEXTS = {
  chat: 'URL analisada; resumo publicado no chat (nada foi guardado na base).',
  project: 'URL analisada e enviada para a base do projeto.',
  thread: 'URL analisada e enviada para a base de conhecimento da thread.',
}

export const analisarUrl = inThread(async (thread, [texto, destino], { signal }) => {
  const url = addressOf(texto)
  if (!url) throw translatedError('URL inválida. Cole um endereço http/https completo.')
  const destination = placeFor(thread, destino)
  if (!destination) throw translatedError('Esta thread não está ligada à base de um projeto.')
  ensureKind(thread)
  const analysis = await knowledgeAnalisarUrl(thread, url, destination, signal)
  if (!analysis) {
    const reason = analysesOf(thread).findLast(({ source }) => source.url === url)?.failure
    throw reason
      ? new ActionError(t('Falha ao analisar a URL: ').trim(), reason)
      : translatedError('A análise da URL não aconteceu: outra análise já estava em andamento ou foi cancelada.')
  }
  // Nothing from a Vault thread may reach the concierge's model.
  const dados = thread.kind !== 'cofre' && 'resumo' in analysis ? beginning(String(analysis.resumo), 1800) : ''
  return { resultado: t(RESULT_TEXTS[analysis.scope]), dados }
})

export const buscarImagem: RunAction = async ([termo], { talk, aim, signal }) => {
  if (aim.thread?.kind === 'cofre' || !requestFor(aim.thread ?? null).search) {
    throw translatedError('A busca de imagens usa a busca na web, que não está disponível aqui.')
  }
  const { imagens } = await callService(searchImages, { termo: termo.slice(0, 200) }, { signal, timeout: 30_000 })
  if (!imagens.length) {
    throw translatedError('Não encontrei imagens gratuitas para essa busca. Se quiser, posso gerar uma imagem.')
  }
  talk.lines.push({ role: 'images', termo, images: imagens, sent: new Set() })
  redraw()
  const dados = imagens.map(
    ({ img, titulo, page, fonte }, at) =>
      `${at + 1}. "${titulo || termo}" — imagem: ${img} | fonte: ${page} (${fonte})`,
  )
  return {
    resultado: t('Imagens encontradas (sempre mostre o link da fonte como crédito ao usuário)'),
    dados: dados.join('\n'),
  }
}

/** A picture as its message stores it, with the credit that the image bank asks for. */
const storedPicture = ({ img, titulo, page, fonte }: ConciergeImage) => html`<div class="conc-img-chat">
  <img
    src=${img}
    alt=""
    loading="lazy"
    referrerpolicy="no-referrer"
    style="display: block; max-width: 240px; max-height: 180px; border-radius: 10px"
  />
  <div>${titulo}</div>
  <small><a href=${page || img}>${page || img}</a>${fonte ? ` · ${fonte}` : ''}</small>
</div>`

/** Puts a picture of a gallery into the open thread. */
export const enviarImagemParaThread = ({ sent }: Gallery, image: ConciergeImage) => {
  const thread = activeThread()
  if (!thread || !state.threads.includes(thread)) {
    return coopToast(t(NO_THREAD))
  }
  const message = newAnswer({ isHtml: true, content: markupOf(storedPicture(image)) })
  followEnd(thread)
  sent.add(image)
  putMessage(thread, message)
  coopToast(t('Imagem e link enviados para o chat da thread.'))
}
