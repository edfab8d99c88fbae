import { live } from 'lit-html/directives/live.js'
import { fieldValue, option } from '../kernel/fields'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { refreshLocalLlmCatalog } from '../models/local-server'
import { cloudProvider, codeEscolherModelo, isOnPrivateChannel, localProvider, modelIds } from './engine-choices'
import { bases, chooseBase, codeBase, loadBases } from './knowledge'
import { activeProject } from './project'
import { codeRenderStatus } from './status'
import { codeTrocarModelo } from './switches'

/** Reloads the models and knowledge bases that the top bar offers. Resolves once the account's models are there. */
export const loadChoices = async () => {
  loadBases()
  const address = state.LOCAL_LLM_URL
  // The model server in the person's own network may be off.
  void refreshLocalLlmCatalog(address, () => state.LOCAL_LLM_URL === address).catch(() => {})
  await services.models?.loadUserFeatures()
}

const codeTrocarBase = (id: string) => {
  chooseBase(id)
  const nome = codeBase()?.name ?? ''
  const text = id ? 'Base "{nome}" será consultada a cada prompt.' : 'Consulta à base de conhecimento desligada.'
  codeRenderStatus(text, 'ok', undefined, { nome })
}

export const knowledgePicker = () => {
  const isPrivate = isOnPrivateChannel(activeProject()?.pasta)
  if (!bases.all.length) return nothing
  const chosen = codeBase()?.id ?? ''
  return html`<label
    class="row soft minor pick"
    title=${
      isPrivate
        ? t('No canal privado a base de conhecimento não é consultada')
        : t('Base de conhecimento consultada pelo agente a cada prompt')
    }
  >
    ${icon('brain')}
    <select
      id="codeBase"
      aria-label="Base de conhecimento"
      ?disabled=${isPrivate}
      @change=${(event: Event) => codeTrocarBase(fieldValue(event))}
    >
      ${option(chosen, '', t('Base de conhecimento: não'))}
      ${bases.all.map(({ id, name }) => option(chosen, id, t('Base: {nome}', { nome: name })))}
    </select>${icon('chevron-down')}
  </label>`
}

/** All models that can be chosen, those of the private channel last. */
export const modelChoices = () => {
  const { codeMotor: engine, codeUsandoLocal: isEngineLocal } = state
  // On the private channel, a running engine keeps the models that it was started with.
  const cloud = engine && !isEngineLocal ? engine.provedor : cloudProvider()
  const local = engine && isEngineLocal ? engine.provedor : localProvider()
  const localIds = local ? modelIds(local) : []
  // Even without a known model, the private channel gets an entry: otherwise nobody could switch from it to the other channel.
  if (!localIds.length && (local || isOnPrivateChannel(activeProject()?.pasta))) localIds.push('')
  return [
    ...(cloud ? modelIds(cloud) : []).map(id => ({ id, isLocal: false })),
    ...localIds.map(id => ({ id, isLocal: true })),
  ]
}

export const modelPicker = () => {
  const project = activeProject()
  const isPrivate = isOnPrivateChannel(project?.pasta)
  const choices = modelChoices()
  // A single model is no choice.
  if (choices.length < 2) return nothing
  const engineProvider = state.codeUsandoLocal === isPrivate ? state.codeMotor?.provedor : undefined
  const provider = engineProvider ?? (isPrivate ? localProvider() : cloudProvider())
  const chosen = (project?.sessionId && project.modeloId) || (provider && codeEscolherModelo(provider)) || ''
  return html`<label class="row soft minor pick" title="Modelo usado pelo agente">
    ${icon(isPrivate ? 'shield-half' : 'cpu')}
    <select
      id="codeModelo"
      aria-label="Modelo usado pelo agente"
      @change=${({ target }: Event) => {
        const select = target as HTMLSelectElement
        const { id, isLocal } = choices[select.selectedIndex]
        void codeTrocarModelo(id, isLocal)
      }}
    >
      ${choices.map(
        ({ id, isLocal }) => html`<option .selected=${live(id === chosen && isLocal === isPrivate)}>
          ${!isLocal ? id : id ? t('Servidor local ({modelo})', { modelo: id }) : t('Servidor local')}
        </option>`,
      )}
    </select>${icon('chevron-down')}
  </label>`
}
