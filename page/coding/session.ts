import type { CodeStartConfig } from '../../common/coding'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { ensureDeviceToken } from './device'
import { askEngine } from './engine'
import { sessionStarts } from './moments'
import { codeAcessoSalvo, codeEscolherModelo, codeMotorEscolhido, codeMotorRotulo, findProvider } from './motor'
import type { CodeProjectState } from './project'
import { codeRenderStatus } from './status'

/** What an engine is started with, apart from the folder. */
const choices = async (): Promise<CodeStartConfig & { provedor: NonNullable<CodeStartConfig['provedor']> }> => {
  const motor = codeMotorEscolhido()
  const acesso = codeAcessoSalvo(motor)
  await ensureDeviceToken()
  const features = await services.models?.loadUserFeatures()
  return { motor, acesso, provedor: findProvider(features?.llmProviders) }
}

/** Makes the project's session, on the engine that runs or on one that it starts. */
const begin = async (project: CodeProjectState) => {
  const epoch = state.featuresEpoch
  const say = (text: string, tone?: 'carregando' | 'ok') => codeRenderStatus(text, tone, project)
  const { start, subscribe } = window.velmoraCode!
  say(t('Preparando o ambiente...'), 'carregando')
  if (!state.codeMotor) {
    const config = await choices()
    const { motor, provedor } = config
    say(
      motor === 'harness'
        ? t('Subindo o {motor}...', { motor: codeMotorRotulo(motor) })
        : t('Subindo o motor de código...'),
      'carregando',
    )
    await start({ ...config, cwd: project.pasta })
    // The agent speaks as soon as it has a prompt, and says nothing twice.
    await subscribe()
    if (epoch !== state.featuresEpoch) return
    state.codeMotor = { id: motor!, provedor }
  }
  const { id: motor, provedor } = state.codeMotor
  const modelo = codeEscolherModelo(provedor, motor)
  if (!modelo) throw new Error(t('A API "{nome}" não tem nenhum modelo configurado.', { nome: provedor.label }))
  const { id } = await askEngine(
    'POST /api/session',
    {},
    { model: { id: modelo }, location: { directory: project.pasta } },
  )
  if (!id) throw new Error(t('O motor não devolveu uma sessão.'))
  project.modeloId = modelo
  for (const { follow } of sessionStarts.rows) await follow(project, id)
  if (epoch !== state.featuresEpoch) return
  project.sessionId = id
  say(
    t('Pronto — {api} · {modelo} · motor {motor}', { api: provedor.label, modelo, motor: codeMotorRotulo(motor) }),
    'ok',
  )
}

/** One after the other: an engine that starts is there for the next project. */
let last: Promise<unknown> = Promise.resolve()

/** Gets a project ready for a prompt, and answers whether it is. It says why not. */
export const codeIniciarSessao = async (project: CodeProjectState) => {
  const mine = last.then(() => (project.sessionId ? undefined : begin(project)))
  last = mine.catch(() => {})
  try {
    await mine
  } catch (error) {
    codeRenderStatus((error as Error).message, 'erro', project)
  }
  redraw()
  return !!project.sessionId
}
