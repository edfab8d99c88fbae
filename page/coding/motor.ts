import type { AccessMode, CodeProvider, EngineId } from '../../common/coding'
import { keep, kept } from '../kernel/kept'
import { t } from '../kernel/language'
import { accountState, deviceState, state } from '../kernel/state'

declare module '../kernel/state' {
  interface State {
    /** Whether the outside program is on this machine. */
    hasOpencode: boolean
    /** The engine that runs, with the API that it was started with: all sessions are its own. Null while none runs. */
    codeMotor: { id: EngineId; provedor: CodeProvider } | null
    /** The private channel: the agent talks to the model server of the person's own network, and nothing leaves it. */
    codeUsandoLocal: boolean
  }
}
deviceState({ hasOpencode: false })
accountState(() => ({ codeMotor: null, codeUsandoLocal: false }))

/** How people know our own engine. */
export const HARNESS = 'Artífice'

const MOTOR = 'vx_code_motor'

/** The engine that the next start uses. Our own is the one that every machine has. */
export const codeMotorEscolhido = (): EngineId =>
  state.hasOpencode && kept(MOTOR) !== 'harness' ? 'opencode' : 'harness'
export const chooseMotor = (id: EngineId) => keep(MOTOR, id)

export const codeMotorRotulo = (id = codeMotorEscolhido()) => (id === 'harness' ? HARNESS : id)

/** What the agent may do, as the person chose it for an engine. */
export const codeAcessoSalvo = (motor = codeMotorEscolhido()): AccessMode => {
  const saved = kept(`vx_code_acesso_${motor}`)
  return saved === 'readonly' || saved === 'full' ? saved : 'workspace'
}

const modelIds = ({ models }: CodeProvider) =>
  models.map(one => (typeof one === 'string' ? one : one.id)).filter(Boolean)

/** The model of an API to begin with: the person's choice while the API has it, else the API's own. */
export const codeEscolherModelo = (provedor: CodeProvider, motor = codeMotorEscolhido()) => {
  const ids = modelIds(provedor)
  const standard = provedor.defaultModel ?? ''
  if (!ids.length) return standard
  const saved = kept(`vx_code_modelo_${motor}`) ?? kept('vx_code_modelo') ?? ''
  return [saved, standard].find(id => ids.includes(id)) ?? ids[0]
}

/** The account's API for coding, or the server of the person's own network. */
export const findProvider = (providers: (CodeProvider & { kind: string; active?: boolean })[] = []): CodeProvider => {
  const found = providers.find(({ kind, active }) => kind === 'code' && active !== false)
  if (!found) throw new Error(t('Nenhuma API de código cadastrada. Peça ao administrador.'))
  return found
}
