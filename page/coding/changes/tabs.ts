import './changes.css'
import type { ChangedFile } from '../../../common/desktop'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longList } from '../../kernel/long-lists'
import { html, nothing, redraw } from '../../kernel/markup'
import { changeCounts } from '../cards'
import { codeIconeArquivo } from '../files/icons'
import { codeAbrirArquivo } from '../files/open'
import type { ToolLine } from '../message'
import type { CodeProjectState, CodeViewerTab } from '../project'
import { filesChange } from '../project-events'
import { fixedTabs, showTab } from '../viewer'
import { codeAbrirDiff } from './diff-tab'

/** Asks git for the files changed since the last commit. Without git or a repository, their tab disappears. */
const codeGitAtualizar = async (project: CodeProjectState) => {
  const status = await window.velmoraCode!.gitStatus(project.pasta).catch(() => null)
  project.gitArquivos = status?.ok ? status.arquivos : null
  if (!project.gitArquivos && project.abaAtiva === 'alteracoes') project.abaAtiva = 'resumo'
  redraw()
}

filesChange.on(codeGitAtualizar)

const tabName = (name: string) => html`<span class="cut" id="codeViewerNome">${name}</span>`

/** The meaning of git's letters. */
const LABELS: Record<ChangedFile['s'], string> = { M: 'modificado', A: 'novo', D: 'excluído', R: 'renomeado' }

/** How high a row is, in px: `changes.css` says the same. */
const ROW_HEIGHT_PX = 32

/** A path in one line. If it is too long, its beginning is cut off, and not the file's name. */
const pathInLine = (path: string) => html`<span class="cut" dir="rtl"><bdi dir="ltr">${path}</bdi></span>`

const codeGitItemHtml = (project: CodeProjectState, { p, s, a, d }: ChangedFile) => html`<li>
  <button class="row soft item" title=${`${p} — ${t(LABELS[s])}`} @click=${() => codeAbrirDiff(project, p)}>
    <b class="letter ${s}">${s}</b>${pathInLine(p)}
    ${changeCounts(a, d)}
  </button>
</li>`

const changedFiles = (project: CodeProjectState, files: ChangedFile[]) =>
  longList(files, ROW_HEIGHT_PX, file => codeGitItemHtml(project, file))

const codeRenderAlteracoes = (project: CodeProjectState, files: ChangedFile[]) => html`<div class="minor list scroller">
  <h3 class="fine">
    <span>${t('Arquivos alterados: {n}', { n: files.length })}</span>
    ${wordButton(t('Atualizar'), () => codeGitAtualizar(project), 'small quiet', 'refresh-cw', { title: t('Reler o git') })}
  </h3>
  ${files.length ? changedFiles(project, files) : html`<p>Nenhuma alteração pendente neste projeto.</p>`}
</div>`

const STATE_ICONS = { rodando: 'loader-circle', feito: 'circle-check', falhou: 'circle-x' } as const

/** A line of a list. If it has a path, it opens that file. */
const item = (project: CodeProjectState, look: string, path: string | null, content: unknown) =>
  path && !project.suggestToHost
    ? html`<li><button class="row soft item ${look}" title=${path} @click=${() => codeAbrirArquivo(project, path)}>${content}</button></li>`
    : html`<li><div class="row item ${look}">${content}</div></li>`

const step = (project: CodeProjectState, { estado, acao, alvo, arquivo }: ToolLine) =>
  item(
    project,
    estado,
    arquivo,
    html`${icon(STATE_ICONS[estado], estado === 'rodando' ? 'ic-spin' : '')}<span class="cut"><b>${t(acao)}</b> ${alvo}</span>`,
  )

const codeRenderResumo = (project: CodeProjectState) => {
  const { mensagens, gitArquivos: changed } = project
  const steps = mensagens.filter(one => one.tipo === 'ferramenta')
  // If the tool failed, its file may not exist.
  const files = [...new Set(steps.flatMap(({ arquivo, estado }) => (estado === 'feito' && arquivo) || []))]
  return html`<div class="minor list scroller">
    <h3 class="fine">Progresso</h3>
    ${steps.length ? longList(steps, ROW_HEIGHT_PX, one => step(project, one)) : html`<p>O agente ainda não trabalhou nesta sessão.</p>`}
    ${
      changed
        ? html`<h3 class="fine">${t('Arquivos alterados · {n}', { n: changed.length })}</h3>
            ${changed.length ? changedFiles(project, changed) : html`<p>Nenhuma alteração pendente.</p>`}
            <button class="row soft item" @click=${() => showTab(project, 'alteracoes')}>${icon('file-diff')}<span>Ver todas as alterações</span></button>`
        : nothing
    }
    <h3 class="fine">Arquivos da sessão</h3>
    ${
      files.length
        ? longList(files, ROW_HEIGHT_PX, path =>
            item(project, '', path, html`${icon(codeIconeArquivo(path))}${pathInLine(path)}`),
          )
        : html`<p>Nenhum arquivo aberto pelo agente ainda.</p>`
    }
  </div>`
}

fixedTabs.of = project => {
  const { gitArquivos: files } = project
  const summary: CodeViewerTab = {
    id: 'resumo',
    icon: 'list-checks',
    label: t('Resumo'),
    head: () => tabName(t('Resumo da sessão')),
    view: () => codeRenderResumo(project),
  }
  if (!files) return [summary]
  const changes: CodeViewerTab = {
    id: 'alteracoes',
    icon: 'file-diff',
    label: t('Alterações'),
    badge: () => (files.length ? html`<em>${files.length}</em>` : nothing),
    head: () => tabName(t('Alterações do projeto')),
    view: () => codeRenderAlteracoes(project, files),
  }
  return [summary, changes]
}
