import './switches.css'
import { keyed } from 'lit-html/directives/keyed.js'
import type { Switches } from '../../../common/access'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'

/** What can be switched, as the service lists it. Labels are Portuguese, and translated when shown. */
export interface Integration {
  id: string
  label: string
}

type Any = Record<string, boolean | undefined>

/** Allowed or blocked, for everybody whom it is about. What somebody changes stands in `switches` at once. */
export const switchesForm = (switches: Switches, integrations: Integration[]) =>
  keyed(
    switches,
    html`<div class="switches">
  ${integrations.map(
    ({ id, label }) => html`<label class="check">
      <input
        type="checkbox"
        .checked=${(switches as Any)[id] !== false}
        @change=${({ currentTarget }: Event) => {
          ;(switches as Any)[id] = (currentTarget as HTMLInputElement).checked
        }}
      />
      <span>${t(label)}</span>
    </label>`,
  )}
  ${integrations.length ? '' : html`<p class="muted">Nenhuma integração disponível.</p>`}
  <p class="console-note">
    Marcada = liberada. Desmarque para bloquear esta integração para este alvo. Novas integrações (busca extra, /task, LLMs futuras) aparecem aqui automaticamente.
  </p>
</div>`,
  )

/** Exceptions from what the layer below says, which `inherit` names. What somebody changes stands in `switches` at once. */
export const exceptionsForm = (switches: Switches, integrations: Integration[], inherit: string) =>
  keyed(
    switches,
    html`<div class="switches">
  ${integrations.map(({ id, label }) => {
    const now = (switches as Any)[id]
    const choose = ({ currentTarget }: Event) => {
      const { value } = currentTarget as HTMLSelectElement
      if (value) (switches as Any)[id] = value === 'on'
      else delete (switches as Any)[id]
      redraw()
    }
    return html`<label class="exception">
      <span>${t(label)}</span>
      <span class="choice">
        <select class=${now === undefined ? '' : now ? 'says-good' : 'says-bad'} @change=${choose}>
          <option value="" .selected=${now === undefined}>${inherit}</option>
          <option value="on" .selected=${now === true}>Ligado</option>
          <option value="off" .selected=${now === false}>Desligado</option>
        </select>
        ${icon('chevron-down')}
      </span>
    </label>`
  })}
  ${integrations.length ? '' : html`<p class="muted">Nenhuma integração.</p>`}
</div>`,
  )
