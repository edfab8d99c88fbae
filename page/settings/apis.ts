import './apis.css'
import { repeat } from 'lit-html/directives/repeat.js'
import { acknowledgeApi, type ModelProvider, removeApi } from '../../common/models'
import { ask } from '../account/ask'
import { sure, tell } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { modeloRefreshStatus, modeloUpdateBadge } from '../models/badges'
import { applyTextChoice, invalidateUserFeatures } from '../models/features'
import { catalogoModelIds } from '../models/registry'
import { apiEditor, editedApi, settingsApiEdit } from './api-editor'
import { ownChoice, settingsAiModoSave } from './modes'
import { changedApis, own, settingsApisListRefresh } from './own-apis'

const remove = async (record: ModelProvider) => {
  const { featuresEpoch: epoch } = state
  if (!(await sure(`${t('Remover a API "')}${record.id}"?`, t('Remover'), true))) return
  try {
    await ask(removeApi, { id: record.id })
    if (epoch !== state.featuresEpoch) return
    await invalidateUserFeatures()
    await settingsApisListRefresh()
  } catch (error) {
    if (epoch === state.featuresEpoch) await tell((error as Error).message)
  }
}

const seen = (record: ModelProvider) => {
  if (record.modelUpdate) record.modelUpdate.unread = false
  redraw()
  // If the service didn't hear of it, the next list shows the badge again.
  ask(acknowledgeApi, { id: record.id }).catch(() => {})
}

/** Conversations begin with this API, on every device; a second click leaves it to the default again. */
const makeStandard = async (record: ModelProvider) => {
  const p = ownChoice('texto').p === record.id ? '' : record.id
  if (!(await settingsAiModoSave({ texto: { p, m: '' } }))) return
  applyTextChoice()
  await invalidateUserFeatures()
}

const row = (record: ModelProvider) => {
  const models = catalogoModelIds(record.models).join(', ') || '—'
  const standard = ownChoice('texto').p === record.id
  const button = (name: string, title: string, act: () => unknown, on = false) => html`<button
    class="icon ${on ? 'on' : ''}"
    type="button"
    title=${title}
    aria-label="${title}: ${record.label || record.id}"
    @click=${act}
  >${icon(name)}</button>`
  return html`<div class="api" role="listitem">
    <div class="grow">
      <div class="row api-name">
        <b class="cut">${record.label || record.id}</b>
        ${standard ? html`<span class="chip">padrão</span>` : ''}
        ${record.active === false ? html`<span class="chip">inativa</span>` : ''}
        ${modeloUpdateBadge(record, () => seen(record))}
      </div>
      <p class="cut muted" title=${models}>
        ${record.id} · ${record.kind === 'image' ? html`imagem` : 'chat'} · ${models}
      </p>
      <p class="faint api-checked">${modeloRefreshStatus(record)}</p>
    </div>
    ${
      record.kind === 'image' || record.active === false
        ? ''
        : button(
            'star',
            standard ? t('Deixar de usar como padrão') : t('Usar como padrão'),
            () => makeStandard(record),
            standard,
          )
    }
    ${button('pencil', t('Editar'), () => settingsApiEdit(record))} ${button('trash-2', t('Remover'), () => remove(record))}
  </div>`
}

/** The list of the person's own APIs, with the editor in the place of the one that is being edited. */
export const ownApis = () => {
  const edited = editedApi()
  const x = changedApis(own.apis)
  const items: { key: string; record?: ModelProvider }[] = (own.apis ?? []).map(record => ({
    key: record.id === edited ? 'editor' : `api ${record.id}`,
    record,
  }))
  if (edited !== undefined && !items.some(one => one.key === 'editor')) items.push({ key: 'editor' })
  return html`
    ${
      x &&
      html`<p class="api-news">
        ${t('{x} atualizou a lista de modelos — passe o mouse no selo "atualizada" para ver o que mudou.', { x })}
      </p>`
    }
    ${!own.apis && own.failure ? html`<p class="says-bad">${own.failure}</p>` : ''}
    ${own.apis || own.failure ? '' : html`<p class="muted row mode-wait">${icon('loader-circle', 'ic-spin')}</p>`}
    <div role="list">
      ${repeat(
        items,
        one => one.key,
        one => (one.key === 'editor' ? apiEditor() : row(one.record!)),
      )}
    </div>
    ${own.apis && !items.length ? html`<p class="muted api-none">Nenhuma API cadastrada ainda.</p>` : ''}
    ${
      edited === undefined
        ? html`<button class="btn" type="button" @click=${() => settingsApiEdit()}>${icon('plus')}<span>Adicionar API</span></button>`
        : ''
    }`
}
