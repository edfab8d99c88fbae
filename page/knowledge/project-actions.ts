import { clearKnowledge, createProject, deleteProject, promoteKnowledge, renameProject } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { askConfirmation, showAlert, vxPrompt } from '../kernel/dialog'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/toast'
import type { Thread } from '../threads/thread'
import { knowledgeId, knownBase, loadBase, loadIfAnalysing, ownBase } from './bases'
import { hideRemovedCards } from './card'
import { loadProjects, projectById } from './projects'
import { copyToProject } from './replacements'

/** Changes a project, and loads the projects again. After a failure, the person sees why, and it resolves to null. */
const change = async <T>(work: () => Promise<T>, failure = ''): Promise<T | null> => {
  try {
    return await work()
  } catch (error) {
    await showAlert(failure + (error as Error).message)
    return null
  } finally {
    await loadProjects()
  }
}

/** Creates a base with a name that the person enters. Resolves to its id, or to undefined if there is none. */
export const knowledgeCreateBase = async (question = t('Nome da nova base de conhecimento:')) => {
  const name = (await vxPrompt(question))?.trim()
  if (!name) return undefined
  const created = await change(() => callService(createProject, { name }), t('Falha ao criar a base: '))
  if (created) coopToast(t('Base "{nome}" criada! Ela já aparece no seletor de bases da thread.', { nome: name }))
  return created?.id
}

/** For the projects in `state`. The console, which manages others too, passes their names itself. */
const nameOf = (projectId: string) => projectById(projectId)?.name ?? ''

export const renameBase = async (projectId: string, before = nameOf(projectId)) => {
  const name = (await vxPrompt(t('Novo nome do projeto:'), before))?.trim()
  if (name && name !== before) await change(() => callService(renameProject, { projectId, name }))
}

/** Deletes the documents and the knowledge of a project, which itself stays. */
export const clearBase = async (projectId: string, nome = nameOf(projectId)) => {
  const text = t('Remover todo o conhecimento da base do projeto "{nome}"?', { nome: nome || projectId })
  if (!(await askConfirmation(text, t('Limpar base'), true))) return
  const done = await change(async () => {
    await callService(clearKnowledge, { scope: 'project', projectId })
    await hideRemovedCards({ scope: 'project', projectId })
    return true
  })
  if (done) coopToast(t('Base do projeto limpa.'))
  void loadBase({ scope: 'project', projectId })
}

/** Deletes a project. Loading the projects again unlinks the open thread from it; other threads follow when they are opened. */
export const deleteBase = async (projectId: string, nome = nameOf(projectId)) => {
  const text = t('Apagar o projeto "{nome}" e toda a sua base de conhecimento? Não há como desfazer.', {
    nome: nome || projectId,
  })
  if (!(await askConfirmation(text, t('Apagar projeto'), true))) return
  await change(async () => {
    await callService(deleteProject, { projectId })
    await hideRemovedCards({ scope: 'project', projectId })
  })
}

/** The most document names in a question. */
const MAX_NAMED = 20

/** Copies a thread's own knowledge to the project that it is linked to. */
export const knowledgePromote = async (thread: Thread) => {
  const { projectId } = thread
  if (!projectId) return
  const { name: projeto, isOwn } = projectById(projectId) ?? {}
  const base = ownBase(thread)
  await loadIfAnalysing(base)
  const docs = knownBase(base).status?.meta?.docs ?? []
  const names = docs.map(({ name }) => name)
  const documentos = names.slice(0, MAX_NAMED).join(', ') + (names.length > MAX_NAMED ? '…' : '')
  const question = isOwn
    ? 'Levar o que esta thread sabe para a base "{projeto}"?\n\nSó você lê essa base. As suas threads ligadas a ela passam a usar: {documentos}.'
    : 'Levar o que esta thread sabe para a base "{projeto}"?\n\nTodos na sua empresa passam a ler o que até agora só você lê: {documentos}.'
  if (!(await askConfirmation(t(question, { projeto, documentos }), t('Compartilhar')))) return
  // Only what the question named: other documents may have been analysed since.
  const docKeys = docs.map(({ key }) => key)
  const shared = await change(
    () =>
      copyToProject(projectId, docs, () =>
        callService(promoteKnowledge, { projectId, threadId: knowledgeId(thread), docKeys }),
      ),
    t('Falha ao promover: '),
  )
  if (!shared) return
  void loadBase({ scope: 'project', projectId })
  await showAlert(
    shared.aviso ? t(shared.aviso) : t('Promovido! Base do projeto agora tem {n} conceitos.', { n: shared.nodes }),
  )
}
