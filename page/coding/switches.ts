import type { AccessMode, EngineId } from '../../common/coding'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { askEngine, tellEngine } from './engine'
import { turnEnds } from './moments'
import {
  chooseAccess,
  chooseChannel,
  chooseModel,
  chooseMotor,
  codeAcessoRotulo,
  codeAcessoSalvo,
  codeMotorEscolhido,
  codeMotorRotulo,
} from './motor'
import { activeProject, type CodeProjectState, codeHaTrabalhoEmVoo } from './project'
import { CHANNEL_BUSY, codeIniciarSessao, stopEngine } from './session'
import { codeRenderStatus, tellFailure, tellOutcome } from './status'

/** Ends the engine, and begins the project that shows on the next one. Nobody may be working. */
const restart = async (why: string) => {
  const project = activeProject()
  codeRenderStatus(why, 'carregando')
  await stopEngine()
  if (project) await codeIniciarSessao(project)
}

/** Gives a live session another model, from its next call on. One that is refused now is tried again after the turn. */
const changeModel = async (project: CodeProjectState, id: string) => {
  project.modeloPedido = null
  try {
    await tellEngine('POST /api/session/{id}/model', { id: project.sessionId! }, { model: { id } })
    project.modeloId = id
    codeRenderStatus('Modelo agora é {modelo}', 'ok', project, { modelo: id })
  } catch (error) {
    if (!codeHaTrabalhoEmVoo()) return tellFailure(error as Error, project)
    project.modeloPedido = id
    codeRenderStatus('Há trabalho em execução — o modelo troca assim que o turno terminar.', 'aviso', project)
  }
}
turnEnds.on(project => {
  if (project.modeloPedido) void changeModel(project, project.modeloPedido)
})

/** Chooses the agent's model, and with it the channel: an engine talks to one server only. */
export const codeTrocarModelo = async (id: string, isLocal: boolean) => {
  const project = activeProject()
  const changesChannel = !!state.codeMotor && isLocal !== state.codeUsandoLocal
  if (changesChannel && codeHaTrabalhoEmVoo()) return codeRenderStatus(CHANNEL_BUSY, 'aviso')
  chooseModel(id, isLocal)
  if (project) chooseChannel(project.pasta, isLocal)
  state.codeUsandoLocal = isLocal
  redraw()
  if (changesChannel) return restart('Trocando de canal...')
  if (project?.sessionId) return changeModel(project, id)
  // Perhaps it didn't begin because of the model before.
  if (project) await codeIniciarSessao(project)
}

/** Chooses the engine of the next start, or ends the one that runs and goes on with the other. Answers whether it may. */
export const codeTrocarMotorPara = async (id: EngineId) => {
  if (id === codeMotorEscolhido()) return true
  if (state.codeMotor && codeHaTrabalhoEmVoo()) {
    const text =
      'Há um projeto trabalhando — não troco de motor no meio do trabalho. Aguarde terminar (ou encerre) e tente de novo.'
    codeRenderStatus(text, 'aviso')
    return false
  }
  chooseMotor(id)
  if (state.codeMotor) await restart('Trocando de motor...')
  else {
    const motor = codeMotorRotulo()
    codeRenderStatus('Motor: {motor} — vale para a próxima pasta aberta.', 'ok', undefined, { motor })
  }
  return true
}

/** Takes back every "always" of a session. */
export const codeVoltarAPerguntar = (id: string) =>
  tellOutcome(
    () => askEngine('POST /api/session/{id}/permission/forget', { id }),
    'O agente volta a perguntar antes de cada ação.',
  )

/** Chooses what the agent may do unasked. It holds at once, also within a turn. */
export const codeTrocarAcesso = (mode: AccessMode) => {
  if (mode === codeAcessoSalvo()) return
  const change = async () => {
    if (state.codeMotor) await tellEngine('POST /api/access', {}, { mode })
    chooseAccess(mode)
  }
  return tellOutcome(change, 'Acesso: {modo}.', { modo: codeAcessoRotulo(mode) })
}
