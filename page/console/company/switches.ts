import './switches.css'
import type { Switches } from '../../../common/access'
import { bound, checkbox, option } from '../../kernel/fields'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'

/** What can be switched, as the service lists it. Labels are Portuguese, and translated when shown. */
export interface Integration {
  id: string
  label: string
}

/** Binds a checkbox to an integration: ticked means allowed. Changes go into `switches` at once. */
export const switchBox = (switches: Switches, id: string, onChange?: () => unknown) => {
  const all = switches as Record<string, boolean | undefined>
  const now = { allowed: all[id] !== false }
  return bound(now, 'allowed', () => {
    all[id] = now.allowed
    onChange?.()
  })
}

/** A checkbox for each integration. */
export const switchesForm = (switches: Switches, integrations: Integration[]) => html`<div class="switches">
  ${integrations.map(({ id, label }) => checkbox(switchBox(switches, id), t(label)))}
  ${integrations.length ? '' : html`<p class="muted">Nenhuma integração disponível.</p>`}
  <p class="console-note">
    Marcada = liberada. Desmarque para bloquear esta integração para este alvo. Novas integrações (busca extra, /task, LLMs futuras) aparecem aqui automaticamente.
  </p>
</div>`

/** Lets each integration be on, off or inherited, which `inherit` labels. Changes go into `switches` at once. */
export const exceptionsForm = (switches: Switches, integrations: Integration[], inherit: string) => {
  const all = switches as Record<string, boolean | undefined>
  return html`<div class="switches lined">
  ${integrations.map(({ id, label }) => {
    const now = { is: all[id] === undefined ? '' : all[id] ? 'on' : 'off' }
    const choose = () => {
      if (now.is) all[id] = now.is === 'on'
      else delete all[id]
      redraw()
    }
    return html`<label class="row exception">
      <span>${t(label)}</span>
      <span class="choice">
        <select class=${{ '': '', on: 'says-good', off: 'says-bad' }[now.is]} ${bound(now, 'is', choose)}>
          ${option(now.is, '', inherit)} ${option(now.is, 'on', t('Ligado'))} ${option(now.is, 'off', t('Desligado'))}
        </select>
        ${icon('chevron-down')}
      </span>
    </label>`
  })}
  ${integrations.length ? '' : html`<p class="muted">Nenhuma integração.</p>`}
</div>`
}
