import { state } from '../kernel/state'
import { focusPrompt } from './composer'
import { holdingsOf } from './holdings'
import { projectReturns } from './moments'
import { chooseChannel, worksPrivately } from './motor'
import { type CodeProjectState, newProject } from './project'
import { codeEsquecerRecente } from './recents'
import { keepNow, moveProject, readProject } from './record'
import { codeIniciarSessao, needsOther } from './session'
import { codeRenderStatus } from './status'
import { sessionLost } from './turn'

/** A folder's project: open, stored on this device, or new. Null if the device can't be read, which the person is told. */
export const findProject = async (pasta: string) => {
  const open = state.codeProjetos.get(pasta)
  if (open) return open
  try {
    const project = (await readProject(pasta)) ?? newProject(pasta)
    sessionLost(project)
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
  const { codeProjetos: all } = state
  const found = await findProject(pasta)
  // The person may have signed out meanwhile.
  if (!found || state.codeProjetos !== all) return
  // Another call may have opened the same folder meanwhile.
  const project = all.get(pasta) ?? found
  all.set(pasta, project)
  focusPrompt()
  // Changing the channel ends the other projects' sessions: that waits until this project gets a prompt.
  const hasSessions = [...all.values()].some(({ sessionId }) => sessionId)
  const waits = !project.sessionId && project.mensagens.length > 0 && needsOther(project) && hasSessions
  if (waits) {
    const text =
      'Este projeto usa outro canal: ele começa com o próximo pedido, e os outros projetos terão sessões novas.'
    codeRenderStatus(text, 'aviso', project)
  }
  if (waits || project.sessionId) {
    return projectReturns.tell(project)
  }
  if ((await codeIniciarSessao(project)) && state.codePasta === pasta) focusPrompt()
}

export const codeEscolherPasta = async () => {
  const pasta = await window.velmoraCode!.pickFolder()
  if (pasta) await codeAbrirPasta(pasta)
}

/** Asks the person where a moved or renamed folder is, and moves its project there with the conversation and all drafts. */
export const codeMudarPasta = async (project: CodeProjectState) => {
  const { pasta: before } = project
  const pasta = await window.velmoraCode!.pickFolder()
  if (!pasta) return
  // The folder may simply be there again.
  if (pasta === before) return codeAbrirPasta(pasta)
  const there = await findProject(pasta)
  if (!there) return
  if (holdingsOf(there).length) {
    const text = 'A pasta {pasta} já tem uma conversa. Tire-a da lista para continuar esta lá.'
    return codeRenderStatus(text, 'erro', project, { pasta })
  }
  void keepNow()
  for (const one of [there, project]) state.codeProjetos.delete(one.pasta)
  chooseChannel(pasta, worksPrivately(before))
  await moveProject(before, pasta)
  codeEsquecerRecente(before)
  await codeAbrirPasta(pasta)
}
