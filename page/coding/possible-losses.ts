import { t } from '../kernel/language'
import { unsavedIn } from './files/unsaved'
import type { CodeProjectState } from './project'
import { codeNomeCurto } from './recent-folders'

/** Texts that name what the person would lose with a project; none if it has no content. */
export const possibleLosses = (project: CodeProjectState) => {
  const { mensagens, fila, texto, rascunhos } = project
  const arquivos = unsavedIn(project).map(({ caminho }) => codeNomeCurto(caminho))
  return [
    ...(mensagens.length ? [t('a conversa com o agente')] : []),
    ...(fila.length ? [t('o que espera na fila')] : []),
    ...(texto.trim() || rascunhos.length ? [t('o rascunho')] : []),
    ...(arquivos.length ? [t('o que não foi salvo em {arquivos}', { arquivos: arquivos.join(', ') })] : []),
  ]
}
