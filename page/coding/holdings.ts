import { t } from '../kernel/language'
import { unsavedIn } from './files/unsaved'
import type { CodeProjectState } from './project'
import { codeNomeCurto } from './recents'

/** What would be missed of a project, in words. One in which nobody has said or written anything has none. */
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
