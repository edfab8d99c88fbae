import type { AccessMode, CodeProvider, EngineId } from '../../common/coding'
import { t } from '../kernel/language'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { accountState, state } from '../kernel/state'
import { HARNESS_NAME } from './harness-name'

declare module '../kernel/state' {
  interface State {
    /**
     * The running engine, and the model API that answers it; null while none runs. All projects share it. On the private channel,
     * it keeps the address of the person's model server that it was started with.
     */
    codeMotor: { id: EngineId; provedor: CodeProvider; localUrl?: string | null } | null
    /**
     * Whether the running engine is on the private channel: its models come from a server in the person's own network, and
     * nothing reaches the service. An engine can't use both channels. Folders without a choice of their own follow this one, even
     * while no engine runs.
     */
    codeUsandoLocal: boolean
  }
}
accountState(() => ({ codeMotor: null, codeUsandoLocal: false }))

const MOTOR = 'vx_code_motor'
const MODELO = 'vx_code_modelo'
const MODELO_LOCAL = 'vx_code_modelo_local'
const ACESSO = 'vx_code_acesso'

/** The engine that the next start uses. Our own one is always there. */
export const codeMotorEscolhido = (): EngineId =>
  state.hasOpencode && readLocal(MOTOR) !== 'harness' ? 'opencode' : 'harness'

export const codeMotorRotulo = (id = codeMotorEscolhido()) => (id === 'harness' ? HARNESS_NAME : id)

/** The access mode that the person chose for an engine's agents. */
export const codeAcessoSalvo = (motor = codeMotorEscolhido()): AccessMode => {
  const saved = readLocal(`${ACESSO}_${motor}`)
  return saved === 'readonly' || saved === 'full' ? saved : 'workspace'
}
export const chooseAccess = (mode: AccessMode) => writeLocal(`${ACESSO}_${codeMotorEscolhido()}`, mode)

/** From the narrowest to the widest. */
const ACCESS_MODES: AccessMode[] = ['readonly', 'workspace', 'full']

/** Selects the engine for the next start. Each has an access mode of its own, but a change of engine never widens the access. */
export const chooseEngine = (id: EngineId) => {
  const oldAccess = codeAcessoSalvo()
  writeLocal(MOTOR, id)
  if (ACCESS_MODES.indexOf(codeAcessoSalvo()) > ACCESS_MODES.indexOf(oldAccess)) chooseAccess(oldAccess)
}

const CANAL = 'vx_code_canal'

/** Whether a folder's agent is on the private channel. A folder without a choice follows `codeUsandoLocal`. */
export const isOnPrivateChannel = (folder = '') => {
  const saved = readLocal(`${CANAL}:${folder}`)
  return saved ? saved === 'local' : state.codeUsandoLocal
}
export const chooseChannel = (folder: string, isLocal: boolean) =>
  writeLocal(`${CANAL}:${folder}`, isLocal ? 'local' : 'cloud')

const ACCESS_LABELS = { readonly: 'Read Only', workspace: 'Workspace Write', full: 'Full access' }
export const codeAcessoRotulo = (mode: AccessMode) => ACCESS_LABELS[mode]

export const modelIds = ({ models }: CodeProvider) =>
  models.map(one => (typeof one === 'string' ? one : one.id)).filter(Boolean)

/** The account's API for coding. */
export const cloudProvider = (): CodeProvider | undefined =>
  state.llmProviders?.find(({ kind, active }) => kind === 'code' && active !== false)

/** The model server in the person's own network, with the models that it last listed; undefined if none is set up. */
export const localProvider = (): CodeProvider | undefined => {
  if (!state.LOCAL_LLM_URL) return
  const { models = [], catalogUrl } = state.localSettings.providers.find(({ provider }) => provider === 'local') ?? {}
  return { id: 'local', label: t('Servidor local'), models: catalogUrl ? models : [] }
}

/** The model for a new session: the person's choice if the API still has it, else the API's default, or its first model. */
export const codeEscolherModelo = (provedor: CodeProvider, motor = codeMotorEscolhido()) => {
  const ids = modelIds(provedor)
  const apiDefault = provedor.defaultModel ?? ''
  const saved =
    provedor.id === 'local' ? readLocal(MODELO_LOCAL) : (readLocal(`${MODELO}_${motor}`) ?? readLocal(MODELO))
  return [saved, apiDefault].find(id => id && ids.includes(id)) ?? ids[0] ?? apiDefault
}

export const chooseModel = (id: string, isLocal: boolean) =>
  writeLocal(isLocal ? MODELO_LOCAL : `${MODELO}_${codeMotorEscolhido()}`, id)
