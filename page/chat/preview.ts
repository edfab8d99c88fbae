import { keyed } from 'lit-html/directives/keyed.js'
import './preview.css'
import { extractHtmlSegment } from '../content/html'
import { openDialog } from '../kernel/dialog'
import { base64ToArrayBuffer } from '../kernel/files'
import { wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { escapeHtml } from '../kernel/text'
import { saveThread } from '../threads/store'
import { addLog, isVault, type Thread } from '../threads/thread'

let closePreview: (() => void) | undefined

/** Whether a text is an HTML page. Any other is shown as plain text. */
const isPage = (text: string) => /^\s*<[a-z!?]/i.test(text) || !!extractHtmlSegment(text)

const hasScripts = (code: string) => /<script|\son\w+\s*=|javascript:/i.test(code)

const pageOf = (text: string) =>
  isPage(text) ? text : `<pre style="white-space: pre-wrap; font-size: 14px">${escapeHtml(text)}</pre>`

/** The file that a previewed text is saved as: the picture in it, an SVG or an HTML page. */
const fileFromText = (text: string) => {
  const [, type, data] =
    text.match(/^\s*data:(image\/[\w.+-]+);base64,([A-Za-z\d+/=\s]+)$/i) ??
    text.match(/<img\b[^>]*?\ssrc=["']data:(image\/[\w.+-]+);base64,([A-Za-z\d+/=\s]+)["']/i) ??
    []
  if (data) return new Blob([base64ToArrayBuffer(data.replace(/\s/g, ''))], { type: type.toLowerCase() })
  const isDrawing = /^\s*<svg[\s>]/i.test(text) && !/<html[\s>]|<!doctype/i.test(text)
  return new Blob([isDrawing ? text : pageOf(text)], { type: isDrawing ? 'image/svg+xml' : 'text/html' })
}

/** Lets people use a page's forms, dialogs and links. Links of a private page stay blocked. */
const allowedIn = (isPrivate: boolean) => `allow-forms allow-modals ${isPrivate ? '' : 'allow-popups'}`

/** A frame that shows a text as a page. In a private thread, its scripts only run if the person allows it. */
export const previewFrame = (code: string, isPrivate: boolean, runs = !isPrivate, allowed = allowedIn(isPrivate)) => {
  const sendCode = ({ currentTarget }: Event) =>
    (currentTarget as HTMLIFrameElement).contentWindow?.postMessage({ code, isPrivate, runs }, '*')
  return html`<iframe
    title=${t('Preview')}
    src="/preview.html"
    sandbox="allow-scripts ${allowed}"
    @load=${{ once: true, handleEvent: sendCode }}
  ></iframe>`
}

/**
 * Shows a text as a page. Its frame has no origin, so it can't access the program. In a Vault thread, the frame can't load
 * anything, and scripts wait for the person's permission: no browser policy stops them from opening peer-to-peer connections.
 */
const showPreview = (text: string, thread?: Thread) => {
  closePreview?.()
  const code = pageOf(text)
  const isPrivate = isVault(thread)
  let runs = !isPrivate
  const run = () => {
    runs = true
    redraw()
  }
  const { documents } = services
  closePreview = openDialog({
    title: t('Preview'),
    look: 'wide preview',
    footer:
      thread && documents
        ? () =>
            wordButton(
              t('Salvar em Arquivos da Thread'),
              () => documents.saveToFiles(thread, fileFromText(text), isPage(text) ? undefined : text),
              '',
              'save',
            )
        : undefined,
    body: () =>
      html`${
        runs || !hasScripts(code)
          ? ''
          : html`<p class="row held">
            Esta thread é privada, e scripts poderiam enviar o que está nela. Por isso eles não rodam.
            ${wordButton(t('Executar scripts'), run, 'small')}
          </p>`
      }${keyed(runs, previewFrame(code, isPrivate, runs))}`,
    onClose() {
      closePreview = undefined
    },
  })
}

export const previewCode = (code: string, thread?: Thread) => {
  showPreview(code, thread)
  if (!thread || thread.previews.some(preview => preview.code === code)) return
  thread.previews.push({ code, timestamp: addLog(thread, 'preview', 'Preview visualizado').time })
  void saveThread(thread)
}

export const reopenPreview = (thread: Thread, at: number) => {
  const preview = thread.previews[at]
  if (preview) showPreview(preview.code, thread)
}
