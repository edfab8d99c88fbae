import './quotas.css'
import type { Grant, Grants } from '../../../common/access'
import type { ModelProvider } from '../../../common/models'
import { bound, COUNT_PATTERN, checkbox, typedCount } from '../../kernel/fields'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'

/** An API that quotas can be set for. */
export type QuotaApi = Pick<ModelProvider, 'id' | 'label' | 'kind'>

const UNLIMITED: Grant = { enabled: true, dailyMessages: 0, dailyTokens: 0, dailyImages: 0 }
const MAX_QUOTA = 1e12

/**
 * A form for quotas, with a row for each text API and one for the pictures of all APIs. Changes go into `grants` at once. A row
 * without a quota there shows the one from `inherited`, which is only added to `grants` if somebody changes it.
 */
export const quotaForm = (grants: Grants, apis: QuotaApi[], inherited: Grants = {}) => {
  const row = (
    id: string,
    label: unknown,
    amounts: ['dailyMessages' | 'dailyTokens' | 'dailyImages', unit: string][],
  ) => {
    const quota: Grant = { ...UNLIMITED, ...(grants[id] ?? inherited[id]) }
    const storeQuota = () => {
      grants[id] = quota
    }
    return html`<div class="quota" role="group" aria-labelledby=${`quota-${id}`}>
      ${checkbox(bound(quota, 'enabled', storeQuota), html`<span class="cut" id=${`quota-${id}`}>${label}</span>`)}
      ${amounts.map(
        ([field, unit]) => html`<label class="fine row amount" title="0 = ilimitado">
          <input
            inputmode="numeric"
            pattern=${COUNT_PATTERN}
            ${bound(quota, field, () => {
              const count = typedCount(quota[field])
              // Anything else stays as it was typed, and the browser refuses to send the form.
              if (count >= 0) quota[field] = Math.min(count, MAX_QUOTA)
              storeQuota()
            })}
            @change=${() => redraw()}
          />
          ${unit}
        </label>`,
      )}
    </div>`
  }
  return html`<div class="quotas">
    ${apis
      .filter(({ kind }) => kind !== 'image')
      .map(({ id, label }) =>
        row(id, label || id, [
          ['dailyMessages', t('msgs/dia')],
          ['dailyTokens', t('tokens/dia')],
        ]),
      )}
    ${row('image', t('Imagem'), [['dailyImages', t('imgs/dia')]])}
    <p class="console-note">
      <b>0 = sem limite.</b>
      Desmarque para bloquear a API. Tokens contam entrada + saída do dia; o bloqueio ocorre quando o orçamento do dia já foi gasto.
    </p>
  </div>`
}
