import type { AccessMode, EngineId } from '../../common/coding'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { onCatalogo } from '../models/providers'
import { askEngine, sendSetting } from './engine'
import {
  chooseAccess,
  chooseChannel,
  chooseEngine,
  chooseModel,
  cloudProvider,
  codeAcessoRotulo,
  codeAcessoSalvo,
  codeEscolherModelo,
  codeMotorEscolhido,
  codeMotorRotulo,
  modelIds,
} from './engine-choices'
import { activeProject, type CodeProjectState, codeHaTrabalhoEmVoo } from './project'
import { projectCloses, turnEnds } from './project-events'
import { CHANNEL_BUSY, codeIniciarSessao, hasOldServer, stopEngine } from './session'
import { codeRenderStatus, runAndReport, showFailure } from './status'

/** Restarts the engine, and gives the selected project a new session. No agent may be working. */
const restartEngine = async (statusText: string) => {
  // Not a colleague's project that is watched meanwhile: its agent runs on another computer.
  const project = state.codeProjetos.get(state.codePasta)
  if (!project) return stopEngine()
  codeRenderStatus(statusText, 'carregando', project)
  await stopEngine()
  await codeIniciarSessao(project)
}

/** Changes a session's model by its next turn. If the engine refuses that during a turn, it is retried afterwards. */
const changeModel = async (project: CodeProjectState, id: string) => {
  project.modeloPedido = null
  try {
    await sendSetting('POST /api/session/{id}/model', { id: project.sessionId! }, { model: { id } })
    project.modeloId = id
    codeRenderStatus('Modelo agora é {modelo}', 'ok', project, { modelo: id })
  } catch (error) {
    if (!codeHaTrabalhoEmVoo()) return showFailure(error as Error, project)
    project.modeloPedido = id
    codeRenderStatus('Há trabalho em execução — o modelo troca assim que o turno terminar.', 'aviso', project)
  }
}
turnEnds.on(project => {
  if (project.modeloPedido) void changeModel(project, project.modeloPedido)
})

/**
 * Has sessions whose model is gone continue with another one: the account may have got another API for coding, or that API other
 * models. If the engine knows none of them, it needs a restart, which waits until no agent works any more.
 */
const replaceLostModels = () => {
  const { codeMotor: engine, codeUsandoLocal: isLocal } = state
  const api = cloudProvider()
  if (!engine || isLocal || !api?.models.length) return
  const ids = modelIds(api)
  const lost = [...state.codeProjetos.values()].filter(
    ({ sessionId, modeloId }) => sessionId && modeloId && !ids.includes(modeloId),
  )
  if (!lost.length) return
  const known = modelIds(engine.provedor)
  const models = ids.filter(id => known.includes(id))
  if (models.length)
    for (const project of lost) void changeModel(project, codeEscolherModelo({ ...api, models }, engine.id))
  else if (!codeHaTrabalhoEmVoo()) void restartEngine('Subindo o motor de código...')
}
onCatalogo(replaceLostModels)

/** Selects a model, and with it the channel. Another channel needs a restart, since an engine talks to one server only. */
export const codeTrocarModelo = async (id: string, isLocal: boolean) => {
  const project = activeProject()
  const changesChannel = !!state.codeMotor && isLocal !== state.codeUsandoLocal
  if (changesChannel && codeHaTrabalhoEmVoo()) return codeRenderStatus(CHANNEL_BUSY, 'aviso')
  chooseModel(id, isLocal)
  if (project) chooseChannel(project.pasta, isLocal)
  state.codeUsandoLocal = isLocal
  redraw()
  if (changesChannel) return restartEngine('Trocando de canal...')
  if (project?.sessionId) return changeModel(project, id)
  // The previous model may be why the session couldn't start.
  if (project) await codeIniciarSessao(project)
}

/** Selects an engine, and restarts if one is running. Resolves to false if an agent works, so that nothing has changed. */
export const codeTrocarMotorPara = async (id: EngineId) => {
  if (id === codeMotorEscolhido()) return true
  if (state.codeMotor && codeHaTrabalhoEmVoo()) {
    const text =
      'Há um projeto trabalhando — não troco de motor no meio do trabalho. Aguarde terminar (ou encerre) e tente de novo.'
    codeRenderStatus(text, 'aviso')
    return false
  }
  chooseEngine(id)
  if (state.codeMotor) await restartEngine('Trocando de motor...')
  else {
    const motor = codeMotorRotulo()
    codeRenderStatus('Motor: {motor} — vale para a próxima pasta aberta.', 'ok', undefined, { motor })
  }
  return true
}

/** Cancels every "always" that the person answered in a session. */
export const codeVoltarAPerguntar = (id: string) =>
  runAndReport(
    () => askEngine('POST /api/session/{id}/permission/forget', { id }),
    'O agente volta a perguntar antes de cada ação.',
  )

/** Takes up a new address of the person's model server. That needs a restart, which waits until no agent works any more. */
export const codeServidorMudou = () => {
  if (hasOldServer() && !codeHaTrabalhoEmVoo()) void restartEngine('Trocando de canal...')
}
// Afterwards, since the project goes on with its queue first.
for (const event of [turnEnds, projectCloses]) event.on(() => queueMicrotask(codeServidorMudou))
turnEnds.on(() => queueMicrotask(replaceLostModels))

/** Sets what the agent may do without asking. It applies at once, even during a turn. */
export const codeTrocarAcesso = (mode: AccessMode) => {
  if (mode === codeAcessoSalvo()) return
  const change = async () => {
    if (state.codeMotor) await sendSetting('POST /api/access', {}, { mode })
    chooseAccess(mode)
  }
  return runAndReport(change, 'Acesso: {modo}.', { modo: codeAcessoRotulo(mode) })
}
