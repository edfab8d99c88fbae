import type { EnginePermissionRequest } from '../../common/coding'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { removeLocal } from '../kernel/local-storage'
import { html, nothing } from '../kernel/markup'
import { currentPattern } from '../mcp/servers/bridge'
import { answerPermission } from './answers'
import { permissionOf } from './apply-event'
import { codeAcessoSalvo } from './engine-choices'
import { activeProject, type CodeProjectState } from './project'
import { newRecentList } from './recent-list'
import { codeRenderStatus, showFailure } from './status'

const keyOf = ({ pasta }: CodeProjectState) => `vx-code-trust:${pasta}`

/** The patterns of the MCP tools that are approved automatically in a folder. */
const trustedIn = (project: CodeProjectState) => newRecentList(keyOf(project), 100)

/** Whether the tool with this pattern still exists unchanged, as the person allowed it. */
export const isUnchangedTool = (pattern: string) => {
  const [server, tool] = JSON.parse(pattern)
  return currentPattern(server, tool) === pattern
}

/** Only MCP tools can be trusted, and none of them while the agent's access is read-only. */
export const canBeTrusted = (source: EnginePermissionRequest['source']) =>
  source === 'mcp' && codeAcessoSalvo() !== 'readonly'

export const trustTool = (project: CodeProjectState, { pattern }: EnginePermissionRequest) =>
  trustedIn(project).add(pattern)

/** Approves a request if the person trusts the tool in this folder. Returns whether it did. */
export const approveTrusted = (project: CodeProjectState, { id, source, pattern }: EnginePermissionRequest) => {
  const card = permissionOf(project, id)
  if (!card || !canBeTrusted(source) || !trustedIn(project).all().includes(pattern)) return false
  card.respondida = 'auto'
  answerPermission(card, 'once').catch(error => {
    // The approval didn't arrive, so the person has to answer.
    card.respondida = undefined
    showFailure(error, project, 'Não consegui aprovar automaticamente: ')
  })
  return true
}

const codeRevogarConfianca = (project: CodeProjectState) => {
  removeLocal(keyOf(project))
  const text = 'Aprovação automática das chamadas MCP revogada — voltamos a confirmar uma a uma.'
  codeRenderStatus(text, undefined, project)
}

export const trustChip = () => {
  const project = activeProject()
  const trusted = project && canBeTrusted('mcp') ? trustedIn(project).all() : []
  const ferramentas = trusted
    .filter(isUnchangedTool)
    .map(one => JSON.parse(one).slice(0, 2).join(' → '))
    .join(', ')
  const title = 'Nesta pasta o agente usa sem perguntar: {ferramentas}. Clique para confirmar cada chamada de novo.'
  return project && ferramentas
    ? html`<button
        class="chip accent trust"
        id="codeTrustChip"
        title=${t(title, { ferramentas })}
        @click=${() => codeRevogarConfianca(project)}
      >${icon('shield-check')}<span>MCP auto</span></button>`
    : nothing
}
