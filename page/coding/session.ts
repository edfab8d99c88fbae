import type { CodeProvider } from '../../common/coding'
import { newQueue } from '../../common/queue'
import { offlineError } from '../account/call-service'
import { unreachableError } from '../chat/client'
import { announce } from '../kernel/announce'
import { t, translatedError } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { normalizarLocalUrl, refreshLocalLlmCatalog } from '../models/local-server'
import { sendSettings } from './agent/presets'
import { ensureDeviceToken } from './device'
import { askEngine } from './engine'
import {
  chooseChannel,
  cloudProvider,
  codeAcessoSalvo,
  codeEscolherModelo,
  codeMotorEscolhido,
  codeMotorRotulo,
  isOnPrivateChannel,
  localProvider,
} from './engine-choices'
import { activeProject, type CodeProjectState, codeHaTrabalhoEmVoo, isBusy, waitsForPerson } from './project'
import { sessionStarts } from './project-events'
import { codeGuardarRecente } from './recent-folders'
import { codeRenderStatus, showFailure } from './status'
import { dropSession } from './turn'

/** Whether the project was closed meanwhile, or the person has signed out. */
const isClosed = (project: CodeProjectState) => state.codeProjetos.get(project.pasta) !== project

const findCloudProvider = async (): Promise<CodeProvider> => {
  await ensureDeviceToken()
  await services.models?.loadUserFeatures()
  if (!state.llmProviders) throw offlineError()
  const provedor = cloudProvider()
  if (!provedor) throw translatedError('Nenhuma API de código cadastrada. Peça ao administrador.')
  return provedor
}

const findLocalProvider = async (): Promise<CodeProvider> => {
  const url = normalizarLocalUrl(state.LOCAL_LLM_URL)
  if (!url)
    throw translatedError('Servidor local não configurado. Defina o endereço em Configurações → Servidor local.')
  // Only a `TypeError` means that nothing answers there. For a server that is too busy to answer, the last known models are used.
  const isCurrent = () => normalizarLocalUrl(state.LOCAL_LLM_URL) === url
  const isReachable = await refreshLocalLlmCatalog(url, isCurrent).then(
    () => true,
    ({ name }) => name !== 'TypeError',
  )
  // The person has saved another address meanwhile.
  if (!isCurrent()) return findLocalProvider()
  const provedor = localProvider()
  if (!isReachable || !provedor?.models.length) throw unreachableError(url)
  return provedor
}

const startEngine = async (project: CodeProjectState) => {
  const id = codeMotorEscolhido()
  const isLocal = state.codeUsandoLocal
  const provedor = await (isLocal ? findLocalProvider() : findCloudProvider())
  if (isClosed(project)) return
  if (!codeEscolherModelo(provedor, id)) {
    throw translatedError('A API "{nome}" não tem nenhum modelo configurado.', { nome: provedor.label || provedor.id })
  }
  const text = isLocal
    ? 'Subindo o motor de código (canal privado)...'
    : id === 'harness'
      ? 'Subindo o {motor}...'
      : 'Subindo o motor de código...'
  codeRenderStatus(text, 'carregando', project, { motor: codeMotorRotulo(id) })
  const { start, subscribe, status } = window.velmoraCode!
  const localUrl = isLocal ? normalizarLocalUrl(state.LOCAL_LLM_URL) : undefined
  await start({ motor: id, acesso: codeAcessoSalvo(id), provedor, cwd: project.pasta, localUrl })
  const started = await status()
  // Before the first prompt: events that come before anybody listens are lost.
  await subscribe()
  // The person may have chosen the other channel for the next folder since they closed this one.
  if (isClosed(project)) return endEngine()
  state.codeMotor = {
    id,
    localUrl: started.localUrl,
    // The service has the account's current API answer, also if that has changed since this start. But `opencode` only knows the
    // models that it was started with.
    get provedor() {
      return (id === 'harness' && !started.local && cloudProvider()) || provedor
    },
  }
  // The engine's actual channel: the person may have chosen the other one since this start, or since one before a reload.
  state.codeUsandoLocal = started.local
}

const endEngine = async () => {
  // A project may have started a session on this engine while this stop was waiting in the queue.
  codeInvalidarSessoes()
  // The next engine starts even if this one doesn't end properly.
  await window.velmoraCode!.stop().catch(() => {})
}

/** Why the channel can't change while an agent works: that would need another engine. */
export const CHANNEL_BUSY =
  'Há um projeto trabalhando — não troco de canal no meio do trabalho. Aguarde o agente terminar (ou encerre o turno) e tente de novo.'

/** Whether the running engine is on another channel than the project. */
export const needsOtherChannel = ({ pasta }: CodeProjectState) =>
  !!state.codeMotor && isOnPrivateChannel(pasta) !== state.codeUsandoLocal

/** Whether the running engine uses an earlier address of the person's model server. */
export const hasOldServer = () =>
  !!state.codeMotor?.localUrl && state.codeMotor.localUrl !== normalizarLocalUrl(state.LOCAL_LLM_URL)

/** Whether the person has chosen another engine, channel or model server while this engine was starting. */
const isOutdated = (project: CodeProjectState) =>
  (!!state.codeMotor && state.codeMotor.id !== codeMotorEscolhido()) || needsOtherChannel(project) || hasOldServer()

/** Creates the project's session. Starts an engine for it if none is running on the project's channel. */
const startSession = async (project: CodeProjectState): Promise<void> => {
  if (project.sessionId || isClosed(project)) return
  if (needsOtherChannel(project)) {
    if (codeHaTrabalhoEmVoo()) throw translatedError(CHANNEL_BUSY)
    await endEngine()
  }
  if (!state.codeMotor) {
    state.codeUsandoLocal = isOnPrivateChannel(project.pasta)
    await startEngine(project)
    if (isOutdated(project)) {
      await endEngine()
      return startSession(project)
    }
  }
  if (isClosed(project) || !state.codeMotor) return
  const { id: motor, provedor } = state.codeMotor
  const modelo = codeEscolherModelo(provedor, motor)
  const location = { directory: project.pasta }
  const { id } = await askEngine('POST /api/session', {}, { model: { id: modelo }, location })
  if (!id) throw translatedError('O motor não devolveu uma sessão.')
  if (motor === 'harness') await sendSettings()
  // The engine may have been stopped meanwhile, for another one.
  if (isClosed(project) || !state.codeMotor) return
  // The file tree and the trajectory belong to the previous session.
  Object.assign(project, { arvoreNos: undefined, trajetoria: undefined })
  sessionStarts.tell(project)
  const texto = 'Sessão nova: o agente não se lembra do que está acima.'
  const last = project.mensagens.at(-1)
  if (last && !('texto' in last && last.texto === texto)) project.mensagens.push({ tipo: 'aviso', texto })
  Object.assign(project, { sessionId: id, modeloId: modelo, turno: 0, ended: 0, heard: 0 })
  chooseChannel(project.pasta, state.codeUsandoLocal)
  codeGuardarRecente(project.pasta)
  showReady(project)
  if (project === activeProject()) announce(project.status.text())
}

/** Has the status line name the model that answers, or say that the agent works or waits for the person. */
export const showReady = (project: CodeProjectState) => {
  const engine = state.codeMotor!
  const isPrivate = state.codeUsandoLocal
  project.status = {
    text() {
      if (waitsForPerson(project)) return t('Esperando a sua resposta')
      if (!isPrivate && isBusy(project)) return t('Trabalhando nesta pasta')
      const { id, provedor } = engine
      const api = provedor.label || provedor.id
      const values = { api, modelo: project.modeloId, motor: codeMotorRotulo(id) }
      // After a reload, the name is unknown until the account's APIs have loaded.
      if (!api) return ''
      return isPrivate
        ? t('Canal privado — {api} · {modelo} · motor {motor}', values)
        : t('Pronto — {api} · {modelo} · motor {motor}', values)
    },
    get tone() {
      return waitsForPerson(project) ? 'espera' : 'ok'
    },
  }
  redraw()
}

/** Runs starts and stops of the engine one at a time, so that projects opened together share one. */
const inOrder = newQueue()

/** Gives a project a session, and resolves to whether it has one. If not, its status line says why. */
export const codeIniciarSessao = async (project: CodeProjectState) => {
  codeRenderStatus('Preparando o ambiente...', 'carregando', project)
  try {
    await inOrder(() => startSession(project))
  } catch (error) {
    showFailure(error as Error, project)
  }
  redraw()
  return !!project.sessionId
}

/** Drops the engine and the sessions of all projects. Each gets a new session when it is next opened or prompted. */
export const codeInvalidarSessoes = () => {
  state.codeMotor = null
  for (const project of state.codeProjetos.values()) dropSession(project)
  redraw()
}

export const stopEngine = () => {
  // Right away, so that nothing is sent to an engine that is about to end.
  codeInvalidarSessoes()
  return inOrder(endEngine)
}
