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

/** A reload ends no agent, and so nobody is asked about it. */
let reloads = false
addEventListener(
  'keydown',
  ({ key, ctrlKey, metaKey }) => {
    reloads = key === 'F5' || ((ctrlKey || metaKey) && key.toLowerCase() === 'r')
  },
  true,
)
/** The browser asks before the window closes. */
addEventListener('beforeunload', event => {
  if (!reloads && working().length) event.preventDefault()
})

/** Stops all that works for a project, and puts it away with what was said and written there: its folder brings that back. */
export const putAway = (project: CodeProjectState) => {
  stopTurn(project)
  sessionLost(project)
  void keepNow()
  state.codeProjetos.delete(project.pasta)
  if (state.codePasta === project.pasta) state.codePasta = ''
  if (holdingsOf(project).length) codeGuardarRecente(project.pasta)
  projectEnds.tell(project)
  if (state.codeProjetos.size) return
  // It holds on to folders and memory, and so does whatever the person started there.
  const { previewStop, termStop } = window.velmoraCode!
  void Promise.allSettled([stopEngine(), previewStop(), termStop()])
}

/** Ends the project that shows, and only what works for it. */
export const codeEncerrar = async (project: CodeProjectState) => {
  // A colleague's is theirs to end.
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
