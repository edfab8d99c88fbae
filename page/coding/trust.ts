import type { EnginePermissionRequest } from '../../common/coding'
import { icon } from '../kernel/icon'
import { forget } from '../kernel/kept'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { patternNow } from '../mcp/servers/bridge'
import { answerPermission } from './answers'
import { permissionOf } from './events'
import { latest } from './latest'
import { codeAcessoSalvo } from './motor'
import { activeProject, type CodeProjectState } from './project'
import { codeRenderStatus, tellFailure } from './status'

const keyOf = ({ pasta }: CodeProjectState) => `vx-code-trust:${pasta}`

/** The patterns of the MCP tools that are approved automatically in a folder. */
const trustedIn = (project: CodeProjectState) => latest(keyOf(project), 100)

/** Whether the tool with this pattern still exists unchanged, as the person allowed it. */
export const isThere = (pattern: string) => {
  const [server, tool] = JSON.parse(pattern)
  return patternNow(server, tool) === pattern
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
    tellFailure(error, project, 'Não consegui aprovar automaticamente: ')
  })
  return true
}

const codeRevogarConfianca = (project: CodeProjectState) => {
  forget(keyOf(project))
  const text = 'Aprovação automática das chamadas MCP revogada — voltamos a confirmar uma a uma.'
  codeRenderStatus(text, undefined, project)
}

export const trustChip = () => {
  const project = activeProject()
  const trusted = project && canBeTrusted('mcp') ? trustedIn(project).all() : []
  const ferramentas = trusted
    .filter(isThere)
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
