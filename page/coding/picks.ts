import { live } from 'lit-html/directives/live.js'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { state } from '../kernel/state'
import { chooseBase, codeBase } from './knowledge'
import { cloudProvider, codeEscolherModelo, localProvider, modelIds } from './motor'
import { codePlaces } from './places'
import { activeProject } from './project'
import { codeRenderStatus } from './status'
import { codeTrocarModelo } from './switches'

const codeTrocarBase = (id: string) => {
  chooseBase(id)
  const nome = codeBase()?.name
  const said = () =>
    id ? t('Base "{nome}" será consultada a cada prompt.', { nome }) : t('Consulta à base de conhecimento desligada.')
  codeRenderStatus(said, 'ok')
}

codePlaces.picks.add({
  name: 'knowledge',
  order: 10,
  view() {
    const { codeBases: bases, codeUsandoLocal: isPrivate } = state
    if (!bases.length) return nothing
    const chosen = codeBase()?.id ?? ''
    return html`<label
      class="pick"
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
        @change=${({ target }: Event) => codeTrocarBase((target as HTMLSelectElement).value)}
      >
        <option value="" .selected=${live(!chosen)}>Base de conhecimento: não</option>
        ${bases.map(
          ({ id, name }) =>
            html`<option value=${id} .selected=${live(id === chosen)}>${t('Base: {nome}', { nome: name })}</option>`,
        )}
      </select>${icon('chevron-down')}
    </label>`
  },
})

/** All models that can be chosen, those of the private channel last. */
export const modelChoices = () => {
  const { codeMotor: runs, codeUsandoLocal: isPrivate } = state
  // What an engine was started with holds until it ends.
  const cloud = runs && !isPrivate ? runs.provedor : cloudProvider()
  const local = runs && isPrivate ? runs.provedor : localProvider()
  return [
    ...(cloud ? modelIds(cloud) : []).map(id => ({ id, isLocal: false })),
    // It may not have said yet what it has.
    ...(local ? (modelIds(local).length ? modelIds(local) : ['']) : []).map(id => ({ id, isLocal: true })),
  ]
}

codePlaces.picks.add({
  name: 'model',
  order: 20,
  view() {
    const { codeUsandoLocal: isPrivate } = state
    const choices = modelChoices()
    // One is no choice.
    if (choices.length < 2) return nothing
    const provider = state.codeMotor?.provedor ?? (isPrivate ? localProvider() : cloudProvider())
    const chosen = activeProject()?.modeloId ?? (provider && codeEscolherModelo(provider))
    return html`<label class="pick" title="Modelo usado pelo agente">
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
  },
})
