import { applyChanges } from '../../../common/concurrent-edits'
import {
  deleteSearch,
  listSearch,
  SEARCH_KINDS,
  type SearchProvider,
  saveSearch,
} from '../../../common/console/platform'
import { callService } from '../../account/call-service'
import { newSource, runOrAlert } from '../../account/source'
import { askConfirmation, openDialog } from '../../kernel/dialog'
import { bound, formValues, option } from '../../kernel/fields'
import { rowAction, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { formButtons, newTaskRunner, workFailure } from '../../kernel/work'
import { sendChange } from '../company/change'
import { platformParts } from '../company/tabs'
import { keyState } from './apis'

const KINDS: Record<SearchProvider['kind'], string> = { tavily: 'Tavily', keenable: 'Keenable' }

const storedServices = async () => (await callService(listSearch, {})).providers

const search = newSource('search', storedServices)

/** Opens the form for a new search service, or for an existing one, which keeps its key if none is typed. */
const adminEditSearch = (record?: SearchProvider) => {
  const work = newTaskRunner()
  const chosen = { kind: record?.kind ?? SEARCH_KINDS[0] }
  const save = (event: Event) => {
    const typed = formValues(event)
    return work.run(async () => {
      const id = record?.id ?? typed.id.toLowerCase()
      const stored = (await storedServices()).find(one => one.id === id)
      if (!record && stored) throw new Error(t('Este ID já existe. Escolha outro.'))
      if (record && !stored) throw new Error(t('Este provedor de busca já não existe.'))
      const { kind } = chosen
      const fields = { kind, label: typed.label, order: Number(typed.order), active: 'active' in typed }
      await sendChange(saveSearch, {
        // Another window may have switched the service off since the form was opened.
        ...(record && stored ? applyChanges<typeof fields>(stored, record, fields) : fields),
        // A new key goes with the kind of service that it was typed for.
        ...(typed.apiKey && { kind, apiKey: typed.apiKey }),
        id,
      })
      close()
      await search.load()
    })
  }
  const close = openDialog({
    get title() {
      return record ? t('Editar provedor de busca') : t('Novo provedor de busca')
    },
    body: () => html`<form id="searchForm" class="system-fields" @submit=${save} @input=${work.forget}>
      <label>
        <span>ID</span>
        <input class="field" name="id" placeholder=${'tavily1'} spellcheck="false" autocomplete="off" required ?readonly=${!!record} .defaultValue=${record?.id ?? ''} />
      </label>
      <label>
        <span>Tipo</span>
        <select class="field" ${bound(chosen, 'kind')}>
          ${SEARCH_KINDS.map(kind => option(chosen.kind, kind, KINDS[kind]))}
        </select>
      </label>
      <label>
        <span>Nome exibido</span>
        <input class="field" name="label" placeholder=${'Tavily'} autocomplete="off" .defaultValue=${record?.label ?? ''} />
      </label>
      <label>
        <span>Ordem (menor = tentado antes)</span>
        <input class="field" name="order" type="number" step="1" .defaultValue=${String(record?.order ?? 0)} />
      </label>
      <label class="whole">
        <span>${record ? t('Chave da API (em branco = manter)') : t('Chave da API')}</span>
        <input
          class="field"
          name="apiKey"
          type="password"
          autocomplete="new-password"
          spellcheck="false"
          placeholder=${record?.hasKey ? t('•••••• (mantida)') : 'tvly-… / keen_…'}
        />
      </label>
      <label class="row whole check">
        <input type="checkbox" name="active" ?checked=${record?.active !== false} />Ativo
      </label>
      ${workFailure(work, 'whole')}
    </form>`,
    footer: () => formButtons(() => close(), 'searchForm', t('Salvar'), work.busy),
  })
}

const adminDeleteSearch = async ({ id }: SearchProvider) => {
  if (!(await askConfirmation(`${t('Remover o provedor de busca "')}${id}"?`, t('Remover'), true))) return
  if (await runOrAlert(() => sendChange(deleteSearch, { id }))) await search.load()
}

/** A search service. Keenable also works without a key, with a lower limit. */
const row = (record: SearchProvider) => {
  const name = record.label || record.id
  return html`<tr>
    <td><b class="cut">${name}</b></td>
    <td class="muted">${KINDS[record.kind]}</td>
    <td>
      ${keyState(record.hasKey, record.kind !== 'keenable')}
      ${record.active ? '' : html`<span class="chip">inativo</span>`}
    </td>
    <td class="number">
      ${rowAction('pencil', t('Editar'), name, () => adminEditSearch(record))}
      ${rowAction('trash-2', t('Remover'), name, () => adminDeleteSearch(record), 'ends')}
    </td>
  </tr>`
}

platformParts.add({
  name: 'busca',
  label: 'Busca',
  icon: 'globe',
  order: 30,
  enter: search.load,
  view: () => html`
  <header class="row console-head">
    <h2>Busca na web</h2>
    <p>Tentados na ordem; o primeiro com resultado vence. Sem nenhum, cai no fallback keyless (Wikipedia).</p>
  </header>
  ${search.view(
    providers => html`<div class="console-card">
      <table class="console-table search-services">
        <thead><tr><th>Nome</th><th>Tipo</th><th>Status</th><th></th></tr></thead>
        <tbody>${providers.map(row)}</tbody>
      </table>
      ${providers.length ? '' : html`<p class="console-empty">Nenhum provedor. Usando fallback keyless.</p>`}
      <p class="card-foot">
        ${wordButton(t('Adicionar busca'), () => adminEditSearch(), '', 'plus')}
      </p>
    </div>`,
  )}`,
})
