import type { ModelProvider } from '../../common/models'
import { i18nLocale, t } from '../kernel/language'
import { html } from '../kernel/markup'

/** Whether the service can look up this API's models. */
const discoverySuportado = (record: ModelProvider) => record.protocol !== 'wan-dashscope'

const timeText = (time?: number) =>
  time ? new Date(time).toLocaleString(i18nLocale(), { dateStyle: 'short', timeStyle: 'short' }) : '—'

const change = (sign: string, ids: string[]) => (ids.length ? `${sign}${ids.length}: ${ids.join(', ')}` : '')

/** A badge that says that the API's models have changed. Clicking it marks the change as seen. */
export const modeloUpdateBadge = (record: ModelProvider, markSeen: () => void) => {
  if (!record.modelUpdate?.unread) return ''
  const { added, removed, at } = record.modelUpdate
  const d = new Date(at).toLocaleDateString(i18nLocale())
  const diff = [change('+', added), change('−', removed)].filter(Boolean).join(' · ')
  const title = t('Lista de modelos atualizada em {d}: {diff}', { d, diff })
  return html`<button type="button" class="chip accent" id="mub-${record.id}" title=${title} @click=${markSeen}>atualizada</button>`
}

/** When the API's models were last looked up, and whether that failed. */
export const modeloRefreshStatus = (record: ModelProvider) => {
  if (!discoverySuportado(record)) {
    return html`<span title="O fornecedor desta API não expõe lista de modelos; a atualização dos modelos é manual, por exigência da própria API.">atualização manual</span>`
  }
  const { modelsCheckedAt: checked, modelsRefreshedAt: refreshed } = record
  const error = record.modelsRefreshError && t(record.modelsRefreshError, record.modelsRefreshValues)
  if (!checked && !refreshed && !error) return ''
  const times = `${t('Checagem: {d}', { d: timeText(checked) })} · ${t('Sucesso: {d}', { d: timeText(refreshed) })}`
  if (!error) return times
  return html`<span title="${times} · ${t('Erro de atualização: {e}', { e: error.slice(0, 200) })}">
    ${times} · <b class="says-bad">Falha na atualização</b>
  </span>`
}
