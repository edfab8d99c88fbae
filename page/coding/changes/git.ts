import { redraw } from '../../kernel/markup'
import { filesChange } from '../files/change'
import { sessionStarts } from '../moments'
import type { CodeProjectState } from '../project'

/** Asks git what has changed since the last commit. Without git, or a repository, there is nothing to tell. */
export const codeGitAtualizar = async (project: CodeProjectState) => {
  const status = await window.velmoraCode!.gitStatus(project.pasta).catch(() => null)
  project.gitArquivos = status?.ok ? status.arquivos : null
  if (!project.gitArquivos && project.abaAtiva === 'alteracoes') project.abaAtiva = 'resumo'
  redraw()
}

filesChange.on(codeGitAtualizar)
sessionStarts.add({ name: 'git', follow: project => void codeGitAtualizar(project) })
