import './panel.css'
import { repeat } from 'lit-html/directives/repeat.js'
import { REASONS } from '../../common/extract/document'
import { icon, iconButton, wordButton } from '../kernel/icon'
import { fmtNumber, t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { activeThread, formatDate, type Thread, type ThreadAttachment } from '../threads/thread'
import { copyAttachmentContent, copyFileId, copyStoredFile, downloadSavedFile } from './actions'
import { analyseFiles } from './analysis'
import { analyseForBase, chooseAction } from './choices'
import { idOf, isPicture, isTruncated, lookOf } from './files'
import { dropZone } from './intake'
import { hidePreview, showPreview } from './preview'
import { fileTile, readingText } from './prompt-files'
import { progressOf, retryReading, storedFile, tellAbsent } from './reading'
import { removeAttachment } from './removing'
import { sendFileCardToChat } from './staged'

const counts = new WeakMap<ThreadAttachment, { content: string; words: number }>()

/** The number of words. A long text is only counted once. */
const wordsIn = (file: ThreadAttachment, content: string) => {
  let count = counts.get(file)
  if (count?.content !== content) counts.set(file, (count = { content, words: content.match(/\S+/g)?.length ?? 0 }))
  return fmtNumber(count!.words)
}

/** Shows whether a file could be read. */
const badge = (file: ThreadAttachment) => {
  const { extracting, extractError, extractNote = isTruncated(file) ? REASONS.partial : '', content } = file
  // Hundreds of files may be waiting, so only the icons of those that are being read turn.
  const look = progressOf(file.fid) === undefined ? '' : 'ic-spin'
  if (extracting) return html`<span>${icon('loader-circle', look)}${readingText(file)}</span>`
  if (extractError)
    return html`<span class="says-bad" title=${t(extractError)}>${icon('circle-alert')}${t('erro')}</span>`
  if (isPicture(file)) return html`<span>${icon('eye')}${t('imagem')}</span>`
  if (!content) return html`<span>${t('sem texto')}</span>`
  const words = `~${wordsIn(file, content)} ${t('palavras')}`
  return extractNote
    ? html`<span class="says-warn" title=${t(extractNote)}>${icon('info')}${words}</span>`
    : html`<span>${icon('check')}${words}</span>`
}

const analysisMark = ({ analysisStatus }: ThreadAttachment) => {
  if (!analysisStatus) return nothing
  const label = analysisStatus === 'analyzed' ? t('Analisado') : t('Guardado (não analisado)')
  return html`<i class="file-state ${analysisStatus}" role="img" title=${label} aria-label=${label}></i>`
}

const sendToBase = async (thread: Thread, file: ThreadAttachment) => {
  const whole = await storedFile(file)
  if (!whole) return tellAbsent(file)
  await analyseForBase(thread, [idOf(thread, file)], [whole])
}

/** Offers what to do with a file that was only stored, or that couldn't be read. */
const nextActions = (thread: Thread, file: ThreadAttachment) => {
  if (file.extractError) {
    return html`<p class="file-reason">${t(file.extractError)}</p>
      ${
        file.storageId
          ? html`<div class="file-next">${wordButton(t('Tentar novamente'), () => retryReading(thread, idOf(thread, file)), 'quiet small', 'refresh-cw')}</div>`
          : nothing
      }`
  }
  if (file.analysisStatus !== 'stored' || file.extracting) return nothing
  return html`<div class="file-next">
    ${wordButton(t('Analisar agora'), () => analyseFiles(thread, [idOf(thread, file)]), 'quiet small', 'sparkles')}
    ${
      file.content
        ? wordButton(t('Copiar conteúdo'), () => copyStoredFile(thread, file), 'quiet small', 'copy')
        : nothing
    }
    ${
      services.knowledge && file.storageId && !isPicture(file)
        ? wordButton(t('Enviar para a base'), () => sendToBase(thread, file), 'quiet small', 'brain')
        : nothing
    }
  </div>`
}

const row = (thread: Thread) => (file: ThreadAttachment) => {
  const { name, fid, date, content, extracting, storageId } = file
  const look = lookOf(file)
  return html`<li class="file-row" style="--kind: ${look.color}">
    <span
      class="file-thumb"
      @pointerenter=${(event: PointerEvent) => event.pointerType === 'mouse' && showPreview(event.currentTarget as Element, file)}
      @pointerleave=${hidePreview}
    >${fileTile(file)}${analysisMark(file)}</span>
    <div class="grow">
      <span class="cut" title=${name}>${name}</span>
      <div class="fine row file-facts"><b>${t(look.label)}</b><span>${date && formatDate(date)}</span></div>
      <div class="fine row file-facts">
        ${
          fid
            ? html`<button
                class="file-id"
                type="button"
                title="ID do arquivo — use no prompt para referenciar"
                aria-label=${`${t('Copiar ID')}: ${fid}`}
                @click=${(event: Event) => copyFileId(file, event)}
              >${fid}${icon('copy')}${icon('check')}</button>`
            : nothing
        }
        ${badge(file)}
      </div>
      ${nextActions(thread, file)}
    </div>
    <div class="file-acts">
      ${extracting ? nothing : iconButton('file-plus', t('Adicionar arquivo ao prompt'), () => sendFileCardToChat(thread, file), { look: 'file-add' })}
      ${content && !extracting ? iconButton('copy', t('Copiar texto extraído'), () => copyAttachmentContent(file)) : nothing}
      ${storageId && !extracting ? iconButton('download', t('Baixar arquivo original'), () => downloadSavedFile(file)) : nothing}
      ${iconButton('trash-2', t('Remover'), () => removeAttachment(thread, file), { look: 'danger' })}
    </div>
  </li>`
}

/** The files of the open thread. */
export const filesPanel = () => {
  const thread = activeThread()
  if (!thread) return nothing
  return html`<section class="panel files-panel" id="filesContent">
    <h2>${icon('paperclip')}Arquivos da Thread</h2>
    ${dropZone(t('Arraste PDFs, imagens ou docs'), chooseAction)}
    ${
      thread.attachments.length
        ? html`<ul>${repeat(thread.attachments, file => file.fid ?? file, row(thread))}</ul>`
        : html`<p class="faint">Nenhum arquivo anexado ainda.</p>`
    }
  </section>`
}
