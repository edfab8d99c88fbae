import './usage.css'
import type { UserUsage } from '../../../common/console/people'
import { OWN_APIS } from '../../../common/console/platform'
import { cachedPerLocale, t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import type { QuotaApi } from './quotas'
import { fmtNum } from './role'

/** The name of an API in statistics. */
export const apiName = (id: string, names: Record<string, string>) =>
  id === OWN_APIS ? t('APIs das próprias pessoas') : (names[id] ?? id)

const clock = cachedPerLocale(locale => new Intl.DateTimeFormat(locale, { hour: '2-digit', minute: '2-digit' }))

/** Says when a day ends in the statistics: midnight UTC, in the reader's own time zone. */
export const dayEnds = () =>
  t('O dia termina às {hora}.', { hora: clock().format(new Date().setUTCHours(24, 0, 0, 0)) })

/** A person's usage of each API, including those that they no longer have. */
export const usageTable = ({ hoje, semana, nomes }: UserUsage, apis: QuotaApi[]) => {
  const names = new Map([
    ...[...Object.keys(semana), ...Object.keys(hoje)].map(id => [id, apiName(id, nomes)] as const),
    ...apis.map(({ id, label }) => [id, label || id] as const),
  ])
  for (const { id, kind } of apis) if (kind === 'image' && !semana[id]?.tokens) names.delete(id)
  names.delete('image')
  const rows = [...names].sort(([one], [other]) => (semana[other]?.tokens ?? 0) - (semana[one]?.tokens ?? 0))
  return html`<table class="console-table usage-table">
    <thead><tr><th>API</th><th class="number">Tokens hoje</th><th class="number">Tokens 7d</th><th class="number">Msgs 7d</th></tr></thead>
    <tbody>
      ${rows.map(
        ([id, name]) => html`<tr>
          <td>${name}</td>
          <td class="number">${fmtNum(hoje[id]?.tokens)}</td>
          <td class="number">${fmtNum(semana[id]?.tokens)}</td>
          <td class="number">${semana[id]?.msgs ?? 0}</td>
        </tr>`,
      )}
      <tr>
        <td>Imagem</td>
        <td class="number">—</td>
        <td class="number">—</td>
        <td class="number">${semana.image?.count ?? 0} imgs</td>
      </tr>
    </tbody>
  </table>
  <p class="console-note">${dayEnds()}</p>`
}
