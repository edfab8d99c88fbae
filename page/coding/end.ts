import { onAccount } from '../account/lifetime'
import { sure } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { holdingsOf } from './holdings'
import { projectEnds } from './moments'
import { type CodeProjectState, isBusy } from './project'
import { codeGuardarRecente, projectName } from './recents'
import { keepNow } from './record'
import { stopEngine } from './session'
import { codeRenderStatus } from './status'
import { sessionLost, stopTurn } from './turn'

const working = () => [...state.codeProjetos.values()].filter(isBusy)

onAccount({
  name: 'code-agents',
  order: 60,
  mayEnd() {
    const projetos = working().map(({ pasta }) => projectName(pasta))
    const question = t('Há agentes trabalhando: {projetos}. Sair encerra o trabalho deles. Sair mesmo assim?', {
      projetos: projetos.join(', '),
    })
    return !projetos.length || sure(question, t('Sair'), true)
  },
})

/** Whether the latest key was one that reloads the page. A reload ends no agent, so the person isn't asked about it. */
let reloads = false
addEventListener(
  'keydown',
  ({ key, ctrlKey, metaKey }) => {
    reloads = key === 'F5' || ((ctrlKey || metaKey) && key.toLowerCase() === 'r')
  },
  true,
)
// Closing the window ends the agents, so the browser asks first.
addEventListener('beforeunload', event => {
  if (!reloads && working().length) event.preventDefault()
})

/** Stops a project's agent and closes the project. Opening its folder again brings back the conversation and the drafts. */
export const putAway = (project: CodeProjectState) => {
  stopTurn(project)
  sessionLost(project)
  void keepNow()
  state.codeProjetos.delete(project.pasta)
  if (state.codePasta === project.pasta) state.codePasta = ''
  if (holdingsOf(project).length) codeGuardarRecente(project.pasta)
  projectEnds.tell(project)
  if (state.codeProjetos.size) return
  // After the last project, the engine and what the person started here would only keep folders and memory in use.
  const { previewStop, termStop } = window.velmoraCode!
  void Promise.allSettled([stopEngine(), previewStop(), termStop()])
}

/** Closes a project. If its agent works, the person is asked first. */
export const codeEncerrar = async (project: CodeProjectState) => {
  // A colleague's project goes on: only watching it ends.
  if (project.suggest) {
    state.codeAssistido = null
    return redraw()
  }
  const question = t('O agente ainda está trabalhando neste projeto. Encerrar mesmo assim?')
  if (isBusy(project) && !(await sure(question, t('Encerrar'), true))) return
  putAway(project)
  const isLast = !state.codeProjetos.size
  codeRenderStatus(isLast ? 'Sessão encerrada.' : 'Projeto encerrado. O outro projeto continua trabalhando.')
}
