import { guard } from 'lit-html/directives/guard.js'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { partirFences } from '../../content/fences'
import { highlightCode } from '../../content/highlight'
import { checkboxesAsText, renderMarkdown } from '../../content/markdown'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { encodedPath, errorText } from '../engine'
import type { CodeProjectState } from '../project'
import type { FileTab, Preview } from './file-tab'
import { extensionOf } from './icons'

const KINDS: Record<string, Preview['kind']> = {
  html: 'web',
  htm: 'web',
  svg: 'web',
  md: 'markdown',
  markdown: 'markdown',
}

/** The kind of preview for a file, by its name; undefined if it has none. */
export const codeTipoRenderizavel = (path: string) => KINDS[extensionOf(path)]

const serve = async (project: CodeProjectState, preview: Preview) => {
  try {
    preview.base = (await window.velmoraCode!.previewStart(project.pasta)).base
  } catch (error) {
    preview.erro = () => t('Não consegui servir a prévia: ') + errorText(error as Error)
  }
  redraw()
}

const newPreview = (tab: FileTab): Preview => {
  const kind = codeTipoRenderizavel(tab.caminho)
  return {
    kind,
    base: '',
    erro: null,
    loads: 0,
    place(host) {
      if (host) return
      // Leaving the tab ends the preview, so that the project's files are only served while somebody looks at them.
      tab.previa = null
      if (kind === 'web') void window.velmoraCode!.previewStop()
    },
  }
}

export const codeAlternarPrevia = (project: CodeProjectState, tab: FileTab) => {
  tab.previa = tab.previa ? null : newPreview(tab)
  if (tab.previa?.kind === 'web') void serve(project, tab.previa)
  redraw()
}

const frame = (path: string, { base, loads }: Preview) =>
  keyed(
    loads,
    // The preview has an origin of its own, so that its scripts can't reach the program.
    html`<iframe
      title=${path}
      src=${`${base}/${encodedPath(path)}`}
      sandbox="allow-scripts allow-same-origin allow-forms allow-popups"
    ></iframe>`,
  )

const codeHtml = (code: string, language: string) =>
  `<div class="code-block-wrapper"><div class="code-block"><div>${highlightCode(code, language).html}</div></div></div>`

const markdownHtml = (text: string) =>
  partirFences(text)
    .map(part =>
      part.type === 'code' ? codeHtml(part.code, part.lang) : renderMarkdown(checkboxesAsText(part.value), true),
    )
    .join('')

export const codeRenderPrevia = ({ previa, editor, caminho }: FileTab) => {
  const { kind, base, erro, place } = previa!
  const text = editor!.state.doc
  return html`<div class="rendered ${kind}" ${ref(place)}>
    ${
      kind === 'markdown'
        ? html`<div class="prose">${guard([text], () => unsafeHTML(markdownHtml(text.toString())))}</div>`
        : base
          ? frame(caminho, previa!)
          : html`<p class="says">${erro?.() ?? t('preparando a prévia…')}</p>`
    }
  </div>`
}
