import './changes.css'
import type { ChangedFile } from '../../../common/desktop'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longList } from '../../kernel/long-lists'
import { html, nothing } from '../../kernel/markup'
import { tabName } from '../files/file-view'
import type { CodeProjectState } from '../project'
import { fixedTabs } from '../viewer'
import { codeAbrirDiff } from './diff-tab'
import { codeGitAtualizar } from './git'

/** What became of a file. */
const LABELS: Record<ChangedFile['s'], string> = { M: 'modificado', A: 'novo', D: 'excluído', R: 'renomeado' }

/** How high a row is, in px: `changes.css` says the same. */
export const HEIGHT = 32

const codeGitItemHtml = (project: CodeProjectState, { p, s, a, d }: ChangedFile) => html`<li>
  <button class="row soft item" title=${`${p} — ${t(LABELS[s])}`} @click=${() => codeAbrirDiff(project, p)}>
    <b class="letter ${s}">${s}</b><span class="cut">${p}</span>
    <span class="count"><i class="says-good">+${a}</i> <i class="says-bad">−${d}</i></span>
  </button>
</li>`

export const changedFiles = (project: CodeProjectState, files: ChangedFile[]) =>
  longList(files, HEIGHT, file => codeGitItemHtml(project, file))

const codeRenderAlteracoes = (project: CodeProjectState, files: ChangedFile[]) => html`<div class="minor list scroller">
  <h3 class="fine">
    <span>${t('Arquivos alterados: {n}', { n: files.length })}</span>
    <button class="btn small quiet" title="Reler o git" @click=${() => codeGitAtualizar(project)}>
      ${icon('refresh-cw')}<span>Atualizar</span>
    </button>
  </h3>
  ${files.length ? changedFiles(project, files) : html`<p>Nenhuma alteração pendente neste projeto.</p>`}
</div>`

fixedTabs.add({
  name: 'changes',
  order: 20,
  tab(project) {
    const { gitArquivos: files } = project
    return files
      ? {
          id: 'alteracoes',
          icon: 'file-diff',
          label: t('Alterações'),
          title: t('Alterações'),
          badge: () => (files.length ? html`<em>${files.length}</em>` : nothing),
          head: () => tabName(t('Alterações do projeto')),
          view: () => codeRenderAlteracoes(project, files),
        }
      : undefined
  },
})
