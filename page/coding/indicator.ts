import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import type { CodeProjectState } from './project'

/** What the agent is at. */
const codeAtividadeAtual = ({ mensagens, pensando }: CodeProjectState) => {
  const tool = mensagens.findLast(one => one.tipo === 'ferramenta' && one.estado === 'rodando')
  if (tool?.tipo === 'ferramenta') return `${[t(tool.acao), tool.alvo].filter(Boolean).join(' ')}…`
  return pensando ? t('pensando…') : t('trabalhando…')
}

/** The last line of a conversation while its agent works. */
export const workingIndicator = (project: CodeProjectState) => html`<div class="line">
  <div class="works"><i></i><span id="codeTrabalhando">${codeAtividadeAtual(project)}</span></div>
</div>`
