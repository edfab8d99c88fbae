import './panel.css'
import { fieldValue } from '../kernel/fields'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { needsKind } from '../threads/kind'
import { activeThread, type Thread } from '../threads/thread'
import { baseView, failureLine, hint } from './base-view'
import { type Base, isKnowledgeLocal, knowledgeId, knownBase, loadBase, ownBase } from './bases'
import { reviewCards } from './card'
import { baseFacts, panelFacts } from './facts'
import { kbActiveProjectId, linkProject, loadProjects, projectById, projectOptions } from './projects'

/** The base that the person has chosen for a thread's answers. */
const chosenBase = (thread: Thread): Base =>
  thread.projectId && !isKnowledgeLocal(thread) ? { scope: 'project', projectId: thread.projectId } : ownBase(thread)

/** Loads again everything that shows of a thread's knowledge. */
export const renderKnowledgeBasePanel = async (thread = activeThread()) => {
  if (!thread || needsKind(thread)) return
  void loadBase(ownBase(thread))
  if (isKnowledgeLocal(thread)) return
  void reviewCards(thread)
  await loadProjects()
}

const scopeLine = ({ projectId }: Thread) => {
  if (!projectId) return t('Base desta thread (padrão)')
  const { name, isOwn = state.kbScope !== 'org' } = projectById(projectId) ?? {}
  const scope = isOwn ? t('Base pessoal') : t('Base compartilhada da empresa')
  return name ? `${scope} · ${name}` : scope
}

const chooser = (thread: Thread) => html`
  <div class="minor row kb-scope">${icon('brain')}<span class="cut">${scopeLine(thread)}</span></div>
  <select
    class="field"
    aria-label="Base de Conhecimento"
    @change=${(event: Event) => linkProject(fieldValue(event) || null)}
  >
    <option value="" .selected=${!thread.projectId}>Base desta thread (padrão)</option>
    ${projectOptions(thread.projectId)}
  </select>`

/** A thread whose knowledge stays on this device has no other base to choose. */
const ownKnowledge = (thread: Thread) => html`
  ${hint('lock', t('A base de conhecimento por projeto está disponível no modo nuvem (provedor local em uso).'))}
  ${baseView(ownBase(thread), baseFacts)}`

/**
 * After a thread has changed its kind, says how many documents from before are stored where its answers can't use them. Not for
 * branches, which have only the cards of their origin and not its knowledge.
 */
const unusedDocumentsHint = (thread: Thread) => {
  if (needsKind(thread) || thread.branchOf) return nothing
  const isOnDevice = isKnowledgeLocal(thread)
  const count = isOnDevice
    ? thread.messages.filter(({ isAnalysis, analysis }) => isAnalysis && analysis?.scope === 'thread').length
    : (knownBase({ scope: 'device', threadId: knowledgeId(thread) }).status?.meta?.docs.length ?? 0)
  if (!count) return nothing
  return hint(
    'info',
    t(
      isOnDevice
        ? 'Documentos desta thread que continuam na nuvem e que a IA local não usa: {n}'
        : 'Documentos desta thread que continuam só neste aparelho e que a IA na nuvem não usa: {n}',
      { n: count },
    ),
  )
}

const detail = (thread: Thread) => {
  if (needsKind(thread)) return html`<p class="faint">A base desta thread ainda não tem documentos.</p>`
  if (isKnowledgeLocal(thread)) return ownKnowledge(thread)
  const base = chosenBase(thread)
  return html`
    ${chooser(thread)}
    ${state.kbFailure ? failureLine(t('Não foi possível carregar os projetos: ') + state.kbFailure, loadProjects) : nothing}
    ${baseView(base, status => panelFacts(status, base.scope === 'project'))}`
}

export const knowledgePanel = () => {
  const thread = activeThread()
  return html`<section class="panel kb-panel" id="knowledgeBasePanelContent">
    <h2>${icon('brain')}Base de Conhecimento</h2>
    ${
      thread
        ? html`${detail(thread)} ${unusedDocumentsHint(thread)}
            ${
              services.coop?.isReadByOthers(thread) && !kbActiveProjectId(thread)
                ? hint('users', t('Numa sala, as respostas não usam esta base: nem todos ali podem lê-la.'))
                : nothing
            }
            ${hint(
              'paperclip',
              t(
                'Para adicionar documentos, anexe um arquivo em "Arquivos da Thread" e escolha esta base como destino.',
              ),
            )}`
        : nothing
    }
  </section>`
}
