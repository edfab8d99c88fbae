import type { EnginePermissionRequest } from '../../common/coding'
import { icon } from '../kernel/icon'
import { keep, kept } from '../kernel/kept'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { answerPermission } from './answers'
import { saidBy } from './engine'
import { codePlaces } from './places'
import { activeProject, type CodeProjectState } from './project'
import { codeRenderStatus } from './status'

/** Whether the calls of tool servers are approved by themselves in a folder. Files and commands always ask. */
const keyOf = ({ pasta }: CodeProjectState) => `vx-code-trust:${pasta}`
const isTrusted = (project: CodeProjectState) => kept(keyOf(project)) === 'auto'
export const codeConfiancaSet = (project: CodeProjectState, nivel: 'auto' | 'manual') => keep(keyOf(project), nivel)

/** Approves what the person trusts in this folder, and answers whether it did. */
export const approveTrusted = (project: CodeProjectState, { id, source }: EnginePermissionRequest) => {
  const card = project.mensagens.findLast(one => one.tipo === 'permissao' && one.pedido.id === id)
  if (source !== 'mcp' || !isTrusted(project) || card?.tipo !== 'permissao') return false
  card.respondida = 'auto'
  answerPermission(card, 'once').catch(error => {
    // Nobody has answered it then.
    card.respondida = undefined
    codeRenderStatus(() => t('Não consegui aprovar automaticamente: ') + saidBy(error as Error), 'erro', project)
  })
  return true
}

const codeRevogarConfianca = (project: CodeProjectState) => {
  codeConfiancaSet(project, 'manual')
  const text = () => t('Aprovação automática das chamadas MCP revogada — voltamos a confirmar uma a uma.')
  codeRenderStatus(text, undefined, project)
}

codePlaces.marks.add({
  name: 'trust',
  view() {
    const project = activeProject()
    return project && isTrusted(project)
      ? html`<button
          class="chip trust"
          id="codeTrustChip"
          title="As chamadas MCP nesta pasta estão sendo aprovadas automaticamente — clique para voltar a confirmar uma a uma"
          @click=${() => codeRevogarConfianca(project)}
        >${icon('shield-check')}<span>MCP auto</span></button>`
      : nothing
  },
})
