import './file.css'
import { ref } from 'lit-html/directives/ref.js'
import { FILE_CHANGED, type ProjectFile } from '../../../common/coding'
import { icon, iconButton, spinner, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import type { CodeProjectState, CodeViewerTab } from '../project'
import { closeTab } from '../viewer'
import { EXIT_HINT } from './editor'
import { codeAbaCarregar, codeSalvarArquivo, type FileTab, mayDiscardChanges } from './file-tab'
import { codeAlternarPrevia, codeRenderPrevia, codeTipoRenderizavel } from './preview'

/** Why a text can't be changed here. */
const READ_ONLY: Record<NonNullable<ProjectFile['readOnly']>, string> = {
  binary: 'Este arquivo não é de texto.',
  encoding: 'Só para ler: este texto não está em UTF-8, e perderia letras ao ser salvo.',
  cut: 'Só para ler: o arquivo é grande demais, e aqui está só o começo.',
}

/** Reads the file again, or loads its preview again. */
const codeRecarregarArquivo = async (project: CodeProjectState, tab: FileTab) => {
  if (tab.previa && tab.alterado) {
    // Unsaved changes stay in the editor.
    tab.previa.loads++
    return redraw()
  }
  if (await mayDiscardChanges(tab)) await codeAbaCarregar(project, tab)
}

const saveButton = (project: CodeProjectState, tab: FileTab) => html`
  <button
    class="btn small go"
    id="codeViewerSalvarBtn"
    title="Salvar (Ctrl+S)"
    ?disabled=${tab.salvando}
    @click=${() => codeSalvarArquivo(project, tab)}
  >
    ${tab.salvando ? html`${spinner()}<span>Salvando…</span>` : html`${icon('save')}<span>Salvar</span>`}
  </button>`

const previewButton = (project: CodeProjectState, tab: FileTab) => {
  const label = tab.previa ? t('Ver o código') : t('Ver renderizado')
  return html`<button
    class="icon"
    id="codeViewerPreviaBtn"
    title=${label}
    aria-label=${label}
    @click=${() => codeAlternarPrevia(project, tab)}
  >${icon(tab.previa ? 'code' : 'play')}</button>`
}

/** The bar above a file: its path, a short note, and buttons. */
export const fileBar = (
  project: CodeProjectState,
  tab: CodeViewerTab,
  tag: string,
  reload: () => unknown,
  more: unknown = nothing,
) => html`
  <code class="cut" id="codeViewerNome" title=${tab.title}>${tab.title}</code>
  ${tag ? html`<span class="chip" id="codeViewerTag">${tag}</span>` : nothing}
  <span class="grow"></span>
  ${more}
  ${iconButton('refresh-cw', t('Recarregar'), reload)}
  <button class="icon" id="codeViewerFecharBtn" title="Fechar" aria-label="Fechar" @click=${() => closeTab(project, tab)}>
    ${icon('x')}
  </button>`

export const fileHead = (project: CodeProjectState, tab: FileTab) => {
  const more = html`
    ${tab.alterado ? html`<span class="changed" id="codeViewerAlterado">● alterado</span>` : nothing}
    ${
      // The notice about a deleted file has a button of its own.
      tab.alterado && !tab.excluido ? saveButton(project, tab) : nothing
    }
    ${tab.editor && codeTipoRenderizavel(tab.caminho) ? previewButton(project, tab) : nothing}`
  return fileBar(project, tab, t(tab.tag), () => codeRecarregarArquivo(project, tab), more)
}

const noticeBar = (look: string, text: string, acts: unknown = nothing) =>
  html`<div class="minor row notice ${look}" role=${look ? 'alert' : nothing}><span>${text}</span>${acts}</div>`

/** What the person has to know about the file before they continue. */
const notice = (project: CodeProjectState, tab: FileTab) => {
  const { novo, excluido, erro, lido, previa, alterado } = tab
  if (novo) {
    return noticeBar(
      'warns',
      t(FILE_CHANGED),
      html`${wordButton(t('Salvar por cima'), () => codeSalvarArquivo(project, tab, true), 'small')}
        ${wordButton(t('Ver o novo'), async () => (await mayDiscardChanges(tab)) && codeAbaCarregar(project, tab), 'small')}`,
    )
  }
  if (excluido) {
    const saveAgainButton = html`<button class="btn small" ?disabled=${tab.salvando} @click=${() => codeSalvarArquivo(project, tab, true)}>
      Salvar de novo
    </button>`
    const text = t('Este arquivo não existe mais na pasta. Aqui está como ele era.')
    return noticeBar('warns', text, tab.editor && !lido?.readOnly ? saveAgainButton : nothing)
  }
  if (erro) return noticeBar('fails', erro())
  if (lido?.readOnly) return noticeBar('', t(READ_ONLY[lido.readOnly]))
  return previa?.kind === 'web' && alterado ? noticeBar('', t('A prévia mostra o arquivo como foi salvo.')) : nothing
}

const body = (tab: FileTab) => {
  if (tab.previa) return codeRenderPrevia(tab)
  if (tab.editor) {
    return html`<div class="editor" ${ref(tab.editor.place)}></div>
      ${tab.lido?.readOnly ? nothing : html`<small class="way-out" aria-hidden="true">${t(EXIT_HINT)}</small>`}`
  }
  return tab.lido || tab.erro ? nothing : html`<p class="says">carregando…</p>`
}

export const fileView = (project: CodeProjectState, tab: FileTab) => html`${notice(project, tab)} ${body(tab)}`
