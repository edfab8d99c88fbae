import './apis.css'
import { repeat } from 'lit-html/directives/repeat.js'
import type { ModelProvider } from '../../common/models'
import { runOrAlert } from '../account/source'
import { askConfirmation } from '../kernel/dialog'
import { icon, rowAction, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { modeloRefreshStatus, modeloUpdateBadge } from '../models/badges'
import { invalidateUserFeatures } from '../models/features'
import { catalogoModelIds } from '../models/registry'
import type { ApiOwner } from './api-draft'
import { editorState, openApi } from './api-editor'
import { apiForm } from './api-form'

/** The names of the APIs whose list of models has changed since their owner last looked. */
export const changedApiNames = (apis: ModelProvider[]) =>
  apis
    .filter(one => one.modelUpdate?.unread)
    .map(one => one.label || one.id)
    .join(', ')

/** The lines below the name of an API. `own` is a text that only its owner sees. */
export const apiFacts = (record: ModelProvider, own = '') => {
  const models = catalogoModelIds(record.models).join(', ') || '—'
  return html`<p class="cut muted" title=${models}>
      ${own}${record.kind === 'image' ? html`imagem` : 'chat'} · ${models}
    </p>
    <p class="faint api-checked">${modeloRefreshStatus(record)}</p>`
}

/** The list of an owner's APIs. The form shows in the place of the one that is being edited. */
export const newApiList = (owner: ApiOwner) => {
  const remove = async ({ id }: ModelProvider) => {
    if (!(await askConfirmation(owner.removal(id), t('Remover'), true))) return
    if (!(await runOrAlert(() => owner.ask(owner.routes.remove, { id })))) return
    await invalidateUserFeatures()
    await owner.refresh()
  }

  const markSeen = (record: ModelProvider) => {
    if (record.modelUpdate) record.modelUpdate.unread = false
    redraw()
    // If the request fails, the badge shows again with the next list.
    owner.ask(owner.routes.acknowledge, { id: record.id }).catch(() => {})
  }

  const edit = (record?: ModelProvider) => {
    if (record?.modelUpdate?.unread) markSeen(record)
    openApi(owner, record)
  }

  const row = (record: ModelProvider) => html`<div class="api ${record.active === false ? 'off' : ''}" role="listitem">
    <div class="grow">
      <div class="row api-name">
        <b class="cut">${record.label || record.id}</b>
        ${owner.chips?.(record)} ${record.active === false ? html`<span class="chip">inativa</span>` : ''}
        ${modeloUpdateBadge(record, () => markSeen(record))}
      </div>
      ${apiFacts(record, `${record.id} · `)}
    </div>
    ${owner.rowEnd?.(record)}
    ${
      owner.isFixed?.(record)
        ? html`<span class="api-fixed" title="Vem das configurações do servidor, e só lá muda.">${icon('lock')}</span>`
        : html`${rowAction('pencil', t('Editar'), record.label || record.id, () => edit(record))}
            ${rowAction('trash-2', t('Remover'), record.label || record.id, () => remove(record))}`
    }
  </div>`

  return {
    edit,
    /** `apis` is absent until they are loaded. An API can be added even then. */
    view(apis?: ModelProvider[]) {
      const { form } = editorState(owner)
      const x = changedApiNames(apis ?? [])
      const items: { key: string; record?: ModelProvider }[] = (apis ?? []).map(record => ({
        key: record.id === form?.editedId ? 'editor' : `api ${record.id}`,
        record,
      }))
      if (form && !items.some(one => one.key === 'editor')) items.push({ key: 'editor' })
      return html`
        ${
          x &&
          html`<p class="api-news">
            ${t('{x} atualizou a lista de modelos — passe o mouse no selo "atualizada" para ver o que mudou.', { x })}
          </p>`
        }
        <div role="list">
          ${repeat(
            items,
            one => one.key,
            one => (one.key === 'editor' ? apiForm(form!, owner) : row(one.record!)),
          )}
        </div>
        ${!apis || items.length ? '' : html`<p class="muted api-none">Nenhuma API cadastrada ainda.</p>`}
        ${
          form
            ? ''
            : html`<p class="api-add">
                ${wordButton(t('Adicionar API'), () => edit(), '', 'plus')}
              </p>`
        }`
    },
  }
}
