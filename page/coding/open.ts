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

/** The project of a folder, open or as it was left here. Null if this device can't tell: the person hears of it. */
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

/** Shows a project, and begins it where it hasn't. All others go on. */
export const codeAbrirPasta = async (pasta: string) => {
  state.codePasta = pasta
  state.codeAssistido = null
  const { codeProjetos: all } = state
  const found = await findProject(pasta)
  // Its account may have left meanwhile.
  if (!found || state.codeProjetos !== all) return
  // Somebody may have been quicker.
  const project = all.get(pasta) ?? found
  all.set(pasta, project)
  focusPrompt()
  // Whoever only looks at it ends no other project's session: its own begins with the next prompt.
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

/** The person shows where a folder is by now that had another name or place: all that was said and written there goes along. */
export const codeMudarPasta = async (project: CodeProjectState) => {
  const { pasta: before } = project
  const pasta = await window.velmoraCode!.pickFolder()
  if (!pasta) return
  // It may just be there again.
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
