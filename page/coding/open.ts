import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { focusPrompt } from './composer'
import { projectReturns } from './moments'
import { newProject } from './project'
import { readProject } from './record'
import { codeIniciarSessao, needsOther } from './session'
import { codeRenderStatus } from './status'
import { sessionLost } from './turn'

/** The project of a folder, with all that was said and written there; null if this device can't tell. */
const projectIn = async (pasta: string) => {
  const { codeProjetos: open } = state
  if (open.has(pasta)) return open.get(pasta)!
  try {
    const project = (await readProject(pasta)) ?? newProject(pasta)
    sessionLost(project)
    // Somebody was quicker.
    if (!open.has(pasta)) open.set(pasta, project)
    return open.get(pasta)!
  } catch (error) {
    console.error('[Velmora] A conversa não foi lida:', error)
    return null
  }
}

const hasSessions = () => [...state.codeProjetos.values()].some(({ sessionId }) => sessionId)

/** Shows a project, and begins it where it hasn't. All others go on. */
export const codeAbrirPasta = async (pasta: string) => {
  state.codePasta = pasta
  state.codeAssistido = null
  const project = await projectIn(pasta)
  if (!project) {
    return codeRenderStatus(() => t('Não consegui ler a conversa deste projeto neste aparelho. Tente de novo.'), 'erro')
  }
  // Its account may have left meanwhile.
  if (state.codeProjetos.get(pasta) !== project) return
  focusPrompt()
  // Whoever only looks at it ends no other project's session: its own begins with the next prompt.
  const waits = !project.sessionId && project.mensagens.length > 0 && needsOther(project) && hasSessions()
  if (waits) {
    const text = () =>
      t('Este projeto usa outro canal: ele começa com o próximo pedido, e os outros projetos terão sessões novas.')
    codeRenderStatus(text, 'aviso', project)
  }
  if (waits || project.sessionId) {
    for (const { follow } of projectReturns.rows) void follow(project)
    return
  }
  if ((await codeIniciarSessao(project)) && state.codePasta === pasta) focusPrompt()
}

export const codeEscolherPasta = async () => {
  const pasta = await window.velmoraCode!.pickFolder()
  if (pasta) await codeAbrirPasta(pasta)
}
