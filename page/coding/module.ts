import type { EngineId } from '../../common/coding'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { loadChoices } from './pickers'
import { activeProject, waitsForPerson } from './project'
import { codeRenderStatus } from './status'
import { codeServidorMudou, codeTrocarMotorPara } from './switches'
import './catch-up'
import './changes/tabs'
import './screen'

export { codeRetomar } from './resume'
export { codeSalaAberta } from './together/room'

const code = {
  /** Call it when the person has changed the address of their model server. */
  codeServidorMudou,

  /** The number of projects, apart from the one on the screen, that wait for the person's answer. */
  waiting() {
    const shownProject = state.view === 'code' ? activeProject() : undefined
    return [...state.codeProjetos.values()].filter(one => one !== shownProject && waitsForPerson(one)).length
  },

  /** Call it when the MCP servers have changed: tells the person whether the running agent can use them right away. */
  codeAvisoMcpMudou() {
    const project = activeProject()
    if (state.view !== 'code' || !project?.sessionId) return
    if (state.codeMotor?.id === 'harness') {
      codeRenderStatus('Plugin atualizado — o agente já pode usá-lo no próximo pedido.', 'ok')
    } else {
      codeRenderStatus('MCP mudou — Encerre e reabra o módulo para o agente usar os servidores novos.', 'aviso')
    }
  },
}

declare module '../kernel/services' {
  interface Services {
    code?: typeof code
  }
}
services.code = code

/** Opens the coding screen with one of the two engines. While an agent works, the running engine stays. */
export const openCodeModule = async (motor: EngineId) => {
  showScreen('code')
  void loadChoices()
  const isChosen = await codeTrocarMotorPara(motor)
  if (isChosen && !activeProject()) codeRenderStatus('Escolha a pasta do projeto para começar.')
}
