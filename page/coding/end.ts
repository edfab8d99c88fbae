import { onAccount } from '../account/lifetime'
import { sure } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { projectEnds } from './moments'
import { activeProject, isBusy } from './project'
import { projectName } from './recents'
import { forgetProject } from './record'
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

/** Ends the project that shows, and only what works for it. */
export const codeEncerrar = async () => {
  const project = activeProject()
  if (!project) return
  // A colleague's is theirs to end.
  if (project.suggest) {
    state.codeAssistido = null
    return redraw()
  }
  const question = t('O agente ainda está trabalhando neste projeto. Encerrar mesmo assim?')
  if (isBusy(project) && !(await sure(question, t('Encerrar'), true))) return
  // What is unsaved may keep it.
  for (const tab of project.abas) if ((await tab.close?.()) === false) return
  stopTurn(project)
  project.fila = []
  sessionLost(project)
  state.codeProjetos.delete(project.pasta)
  state.codePasta = ''
  void forgetProject(project)
  for (const { follow } of projectEnds.rows) void follow(project)
  if (state.codeProjetos.size) {
    return codeRenderStatus(() => t('Projeto encerrado. O outro projeto continua trabalhando.'))
  }
  codeRenderStatus(() => t('Sessão encerrada.'))
  // It holds on to folders and memory, and so does whatever the person started there.
  const { previewStop, termStop } = window.velmoraCode!
  await Promise.allSettled([stopEngine(), previewStop(), termStop()])
}
