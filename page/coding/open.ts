import { state } from '../kernel/state'
import { focusPrompt } from './composer'
import { chooseChannel, isOnPrivateChannel } from './engine-choices'
import { possibleLosses } from './possible-losses'
import { type CodeProjectState, newProject } from './project'
import { projectReopens } from './project-events'
import { codeEsquecerRecente } from './recent-folders'
import { codeIniciarSessao, needsOtherChannel } from './session'
import { codeRenderStatus } from './status'
import { moveProject, readProject, saveProjectsNow } from './stored-projects'
import { dropSession } from './turn'

/** A folder's project: open, stored on this device, or new. Null if the device can't be read, which the person is told. */
export const findProject = async (pasta: string) => {
  const open = state.codeProjetos.get(pasta)
  if (open) return open
  try {
    const project = (await readProject(pasta)) ?? newProject(pasta)
    dropSession(project)
    return project
  } catch (error) {
    console.error('[Velmora] A conversa não foi lida:', error)
    codeRenderStatus('Não consegui ler a conversa deste projeto neste aparelho. Tente de novo.', 'erro')
    return null
  }
}

/** Selects a folder's project, and starts its session if it has none. The other projects go on. */
export const codeAbrirPasta = async (pasta: string) => {
  state.codePasta = pasta
  state.codeAssistido = null
  const { codeProjetos: projects } = state
  const found = await findProject(pasta)
  // The person may have signed out meanwhile.
  if (!found || state.codeProjetos !== projects) return
  // Another call may have opened the same folder meanwhile.
  const project = projects.get(pasta) ?? found
  projects.set(pasta, project)
  focusPrompt()
  // Changing the channel ends the other projects' sessions: that waits until this project gets a prompt.
  const hasSessions = [...projects.values()].some(({ sessionId }) => sessionId)
  const waits = !project.sessionId && project.mensagens.length > 0 && needsOtherChannel(project) && hasSessions
  if (waits) {
    const text =
      'Este projeto usa outro canal: ele começa com o próximo pedido, e os outros projetos terão sessões novas.'
    codeRenderStatus(text, 'aviso', project)
  }
  if (waits || project.sessionId) {
    return projectReopens.tell(project)
  }
  if ((await codeIniciarSessao(project)) && state.codePasta === pasta) focusPrompt()
}

export const codeEscolherPasta = async () => {
  const pasta = await window.velmoraCode!.pickFolder()
  if (pasta) await codeAbrirPasta(pasta)
}

/** Asks the person where a moved or renamed folder is, and moves its project there with the conversation and all drafts. */
export const codeMudarPasta = async (project: CodeProjectState) => {
  const { pasta: oldFolder } = project
  const pasta = await window.velmoraCode!.pickFolder()
  if (!pasta) return
  // The folder may simply be there again.
  if (pasta === oldFolder) return codeAbrirPasta(pasta)
  const target = await findProject(pasta)
  if (!target) return
  if (possibleLosses(target).length) {
    const text = 'A pasta {pasta} já tem uma conversa. Tire-a da lista para continuar esta lá.'
    return codeRenderStatus(text, 'erro', project, { pasta })
  }
  void saveProjectsNow()
  for (const one of [target, project]) state.codeProjetos.delete(one.pasta)
  chooseChannel(pasta, isOnPrivateChannel(oldFolder))
  await moveProject(oldFolder, pasta)
  codeEsquecerRecente(oldFolder)
  await codeAbrirPasta(pasta)
}
