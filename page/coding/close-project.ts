import { addAccountHooks } from '../account/lifecycle'
import { askConfirmation } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { possibleLosses } from './possible-losses'
import { type CodeProjectState, isBusy } from './project'
import { projectCloses } from './project-events'
import { codeGuardarRecente, projectName } from './recent-folders'
import { stopEngine } from './session'
import { codeRenderStatus } from './status'
import { saveProjectsNow } from './stored-projects'
import { dropSession, stopTurn } from './turn'

const busyProjects = () => [...state.codeProjetos.values()].filter(isBusy)

addAccountHooks({
  name: 'code-agents',
  order: 60,
  mayEnd() {
    const projetos = busyProjects().map(({ pasta }) => projectName(pasta))
    const question = t('Há agentes trabalhando: {projetos}. Sair encerra o trabalho deles. Sair mesmo assim?', {
      projetos: projetos.join(', '),
    })
    return !projetos.length || askConfirmation(question, t('Sair'), true)
  },
})

/** Whether the latest key was one that reloads the page. A reload ends no agent, so the person isn't asked about it. */
let isReloading = false
addEventListener(
  'keydown',
  ({ key, ctrlKey, metaKey }) => {
    isReloading = key === 'F5' || ((ctrlKey || metaKey) && key.toLowerCase() === 'r')
  },
  true,
)
// Closing the window ends the agents, so the browser asks first.
addEventListener('beforeunload', event => {
  if (!isReloading && busyProjects().length) event.preventDefault()
})

/** Stops a project's agent and closes the project. Opening its folder again brings back the conversation and the drafts. */
export const closeProject = (project: CodeProjectState) => {
  stopTurn(project)
  dropSession(project)
  void saveProjectsNow()
  state.codeProjetos.delete(project.pasta)
  if (state.codePasta === project.pasta) state.codePasta = ''
  if (possibleLosses(project).length) codeGuardarRecente(project.pasta)
  projectCloses.tell(project)
  if (state.codeProjetos.size) return
  // Without a project, the engine, the preview and the terminal's command would only keep folders and memory in use.
  const { previewStop, termStop } = window.velmoraCode!
  void Promise.allSettled([stopEngine(), previewStop(), termStop()])
}

/** Closes a project. If its agent works, the person is asked first. */
export const codeEncerrar = async (project: CodeProjectState) => {
  // A colleague's project goes on: only watching it ends.
  if (project.suggestToHost) {
    state.codeAssistido = null
    return redraw()
  }
  const question = t('O agente ainda está trabalhando neste projeto. Encerrar mesmo assim?')
  if (isBusy(project) && !(await askConfirmation(question, t('Encerrar'), true))) return
  closeProject(project)
  const isLast = !state.codeProjetos.size
  codeRenderStatus(isLast ? 'Sessão encerrada.' : 'Projeto encerrado. O outro projeto continua trabalhando.')
}
