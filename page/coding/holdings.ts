import { t } from '../kernel/language'
import { unsavedIn } from './files/unsaved'
import type { CodeProjectState } from './project'
import { codeNomeCurto } from './recents'

/** What would be lost with a project, in words. Empty if nothing was ever said or written in it. */
export const holdingsOf = (project: CodeProjectState) => {
  const { mensagens, fila, texto, rascunhos } = project
  const arquivos = unsavedIn(project).map(({ caminho }) => codeNomeCurto(caminho))
  return [
    ...(mensagens.length ? [t('a conversa com o agente')] : []),
    ...(fila.length ? [t('o que espera na fila')] : []),
    ...(texto.trim() || rascunhos.length ? [t('o rascunho')] : []),
    ...(arquivos.length ? [t('o que não foi salvo em {arquivos}', { arquivos: arquivos.join(', ') })] : []),
  ]
}
