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

let close: (() => void) | undefined

/** Anything else is read, not run. */
const isPage = (text: string) => /^\s*<[a-z!?]/i.test(text) || !!extractHtmlSegment(text)

const hasScripts = (code: string) => /<script|\son\w+\s*=|javascript:/i.test(code)

const pageOf = (text: string) =>
  isPage(text) ? text : `<pre style="white-space: pre-wrap; font-size: 14px">${escapeHtml(text)}</pre>`

/** What a previewed text is as a file: the picture in it, a drawing, or a page. */
const madeOf = (text: string) => {
  const [, type, data] =
    text.match(/^\s*data:(image\/[\w.+-]+);base64,([A-Za-z\d+/=\s]+)$/i) ??
    text.match(/<img\b[^>]*?\ssrc=["']data:(image\/[\w.+-]+);base64,([A-Za-z\d+/=\s]+)["']/i) ??
    []
  if (data) return new Blob([base64ToArrayBuffer(data.replace(/\s/g, ''))], { type: type.toLowerCase() })
  const isDrawing = /^\s*<svg[\s>]/i.test(text) && !/<html[\s>]|<!doctype/i.test(text)
  return new Blob([isDrawing ? text : pageOf(text)], { type: isDrawing ? 'image/svg+xml' : 'text/html' })
}

/** Whoever works with a page fills in its forms, answers its questions and follows its links. */
const allowedIn = (isPrivate: boolean) => `allow-forms allow-modals ${isPrivate ? '' : 'allow-popups'}`

/** A text as a page of its own. Where it is private, its scripts run only if the person allowed it. */
export const previewFrame = (code: string, isPrivate: boolean, runs = !isPrivate, allowed = allowedIn(isPrivate)) => {
  const fill = ({ currentTarget }: Event) =>
    (currentTarget as HTMLIFrameElement).contentWindow?.postMessage({ code, isPrivate, runs }, '*')
  return html`<iframe
    title=${t('Preview')}
    src="/preview.html"
    sandbox="allow-scripts ${allowed}"
    @load=${{ once: true, handleEvent: fill }}
  ></iframe>`
}

/**
 * Shows a text as a page of its own. Its frame has no origin, so it reaches nothing of the program. That of a Vault thread
 * reaches no address, and runs no scripts until the person allows it: no policy keeps those from calling other people.
 */
const showPreview = (text: string, thread?: Thread) => {
  close?.()
  const code = pageOf(text)
  const isPrivate = isVault(thread)
  let runs = !isPrivate
  const run = () => {
    runs = true
    redraw()
  }
  const { documents } = services
  close = openDialog({
    title: t('Preview'),
    look: 'wide preview',
    footer:
      thread && documents
        ? () =>
            wordButton(t('Salvar em Arquivos da Thread'), () => documents.saveToFiles(thread, madeOf(text)), '', 'save')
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
      close = undefined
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
