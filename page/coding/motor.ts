import type { AccessMode, CodeProvider, EngineId } from '../../common/coding'
import { keep, kept } from '../kernel/kept'
import { t } from '../kernel/language'
import { accountState, state } from '../kernel/state'
import { HARNESS } from './names'

declare module '../kernel/state' {
  interface State {
    /** The engine that runs, with the API that it was started with: all sessions are its own. Null while none runs. */
    codeMotor: { id: EngineId; provedor: CodeProvider } | null
    /**
     * The private channel: the agent talks to the model server of the person's own network, and nothing leaves it. It is that
     * of the engine which runs, or else of the next one: an engine talks to one server only.
     */
    codeUsandoLocal: boolean
  }
}
accountState(() => ({ codeMotor: null, codeUsandoLocal: false }))

const MOTOR = 'vx_code_motor'
const MODELO = 'vx_code_modelo'
const MODELO_LOCAL = 'vx_code_modelo_local'
const ACESSO = 'vx_code_acesso'

/** The engine of the next start. Our own is the one that every machine has. */
export const codeMotorEscolhido = (): EngineId =>
  state.hasOpencode && kept(MOTOR) !== 'harness' ? 'opencode' : 'harness'

export const codeMotorRotulo = (id = codeMotorEscolhido()) => (id === 'harness' ? HARNESS : id)

/** What the agent may do, as the person chose it for an engine. */
export const codeAcessoSalvo = (motor = codeMotorEscolhido()): AccessMode => {
  const saved = kept(`${ACESSO}_${motor}`)
  return saved === 'readonly' || saved === 'full' ? saved : 'workspace'
}
export const chooseAccess = (mode: AccessMode) => keep(`${ACESSO}_${codeMotorEscolhido()}`, mode)

/** From the narrowest to the widest. */
const WIDTHS: AccessMode[] = ['readonly', 'workspace', 'full']

/** Each engine keeps its access, but no change of engines lets the agent do more: nobody has said so. */
export const chooseMotor = (id: EngineId) => {
  const before = codeAcessoSalvo()
  keep(MOTOR, id)
  if (WIDTHS.indexOf(codeAcessoSalvo()) > WIDTHS.indexOf(before)) chooseAccess(before)
}

const CANAL = 'vx_code_canal'

/** Whether a folder's agent works on the private channel. One where none has worked yet goes along with the others. */
export const worksPrivately = (folder = '') => {
  const saved = kept(`${CANAL}:${folder}`)
  return saved ? saved === 'local' : state.codeUsandoLocal
}
export const chooseChannel = (folder: string, isLocal: boolean) =>
  keep(`${CANAL}:${folder}`, isLocal ? 'local' : 'cloud')

const ACCESS = { readonly: 'Read Only', workspace: 'Workspace Write', full: 'Full access' }
export const codeAcessoRotulo = (mode: AccessMode) => ACCESS[mode]

export const modelIds = ({ models }: CodeProvider) =>
  models.map(one => (typeof one === 'string' ? one : one.id)).filter(Boolean)

/** The account's API for coding. */
export const cloudProvider = (): CodeProvider | undefined =>
  state.llmProviders?.find(({ kind, active }) => kind === 'code' && active !== false)

/** The model server of the person's own network, with what it said that it has; undefined without one. */
export const localProvider = (): CodeProvider | undefined => {
  if (!state.LOCAL_LLM_URL) return
  const { models = [], catalogUrl } = state.localSettings.providers.find(({ provider }) => provider === 'local') ?? {}
  return { id: 'local', label: t('Servidor local'), models: catalogUrl ? models : [] }
}

/** The model of an API to begin with: the person's choice while the API has it, else the API's own. */
export const codeEscolherModelo = (provedor: CodeProvider, motor = codeMotorEscolhido()) => {
  const ids = modelIds(provedor)
  const standard = provedor.defaultModel ?? ''
  const saved = provedor.id === 'local' ? kept(MODELO_LOCAL) : (kept(`${MODELO}_${motor}`) ?? kept(MODELO))
  return [saved, standard].find(id => id && ids.includes(id)) ?? ids[0] ?? standard
}

export const chooseModel = (id: string, isLocal: boolean) =>
  keep(isLocal ? MODELO_LOCAL : `${MODELO}_${codeMotorEscolhido()}`, id)
