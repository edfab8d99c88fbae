import type { EnginePermissionRequest } from '../../common/coding'
import { icon } from '../kernel/icon'
import { forget } from '../kernel/kept'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { answerPermission } from './answers'
import { saidBy } from './engine'
import { latest } from './latest'
import { codePlaces } from './places'
import { activeProject, type CodeProjectState } from './project'
import { codeRenderStatus } from './status'

const keyOf = ({ pasta }: CodeProjectState) => `vx-code-trust:${pasta}`

/** The tools of servers that are approved by themselves in a folder, by their patterns. Files and commands always ask. */
const trustedIn = (project: CodeProjectState) => latest(keyOf(project), 100)

export const trustTool = (project: CodeProjectState, { pattern }: EnginePermissionRequest) =>
  trustedIn(project).add(pattern)

/** Approves what the person trusts in this folder, and answers whether it did. */
export const approveTrusted = (project: CodeProjectState, { id, source, pattern }: EnginePermissionRequest) => {
  const card = project.mensagens.findLast(one => one.tipo === 'permissao' && one.pedido.id === id)
  if (source !== 'mcp' || card?.tipo !== 'permissao' || !trustedIn(project).all().includes(pattern)) return false
  card.respondida = 'auto'
  answerPermission(card, 'once').catch(error => {
    // Nobody has answered it then.
    card.respondida = undefined
    codeRenderStatus(() => t('Não consegui aprovar automaticamente: ') + saidBy(error as Error), 'erro', project)
  })
  return true
}

const codeRevogarConfianca = (project: CodeProjectState) => {
  forget(keyOf(project))
  const text = () => t('Aprovação automática das chamadas MCP revogada — voltamos a confirmar uma a uma.')
  codeRenderStatus(text, undefined, project)
}

codePlaces.marks.add({
  name: 'trust',
  view() {
    const project = activeProject()
    const names = project
      ? trustedIn(project)
          .all()
          .map(pattern => JSON.parse(pattern).join(' → '))
      : []
    return project && names.length
      ? html`<button
          class="chip trust"
          id="codeTrustChip"
          title=${t(
            'Nesta pasta o agente usa sem perguntar: {ferramentas}. Clique para confirmar cada chamada de novo.',
            {
              ferramentas: names.join(', '),
            },
          )}
          @click=${() => codeRevogarConfianca(project)}
        >${icon('shield-check')}<span>MCP auto</span></button>`
      : nothing
  },
})
