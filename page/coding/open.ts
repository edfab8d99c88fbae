import { state } from '../kernel/state'
import { focusPrompt } from './composer'
import { projectReturns } from './moments'
import { newProject } from './project'
import { codeGuardarRecente } from './recents'
import { codeIniciarSessao } from './session'

/** Shows a project, and begins it where it hasn't. All others go on. */
export const codeAbrirPasta = async (pasta: string) => {
  const project = state.codeProjetos.get(pasta) ?? newProject(pasta)
  state.codeProjetos.set(pasta, project)
  state.codePasta = pasta
  state.codeAssistido = null
  focusPrompt()
  if (project.sessionId) {
    for (const { follow } of projectReturns.rows) void follow(project)
    return
  }
  if (!(await codeIniciarSessao(project))) return
  codeGuardarRecente(pasta)
  if (state.codePasta === pasta) focusPrompt()
}

export const codeEscolherPasta = async () => {
  const pasta = await window.velmoraCode!.pickFolder()
  if (pasta) await codeAbrirPasta(pasta)
}
