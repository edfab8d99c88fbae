import './devices.css'
import { type Device, listDeviceTokens } from '../../../common/devices'
import { callService } from '../../account/call-service'
import { edition } from '../../account/settings'
import { newSource, runOrAlert } from '../../account/source'
import { askConfirmation } from '../../kernel/dialog'
import { icon, spinner, wordButton } from '../../kernel/icon'
import { fmtDateTime, t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { settingsTabs } from '../../settings/dialog'
import { isThisDevice, revokeDevice } from '../device'

/** The machines whose agents use the account's models. */
const devices = newSource('devices', async () => (await callService(listDeviceTokens, {})).tokens)

const revoke = async ({ id, name }: Device) => {
  const question = t(
    'Revogar o acesso de "{nome}"?\n\nOs agentes desse computador deixam de usar os modelos da sua conta, a não ser que ela ainda esteja aberta nele. Se você o perdeu, peça a quem administra o Velmora que desative e reative a sua conta.',
    {
      nome: name,
    },
  )
  if (!(await askConfirmation(question, t('Revogar'), true))) return
  if (await runOrAlert(() => revokeDevice(id))) await devices.load()
}

const row = (device: Device) => {
  const { id, name, usedAt } = device
  return html`<li class="row">
    ${icon('laptop', 'faint')}
    <span class="grow">
      <span class="row"><b class="cut">${name}</b>${isThisDevice(id) ? html`<span class="chip accent">Este computador</span>` : nothing}</span>
      <small class="faint">${t('Usado em {data}', { data: fmtDateTime(usedAt) })}</small>
    </span>
    <button class="btn small" aria-label="${t('Revogar')}: ${name}" @click=${() => revoke(device)}>Revogar</button>
  </li>`
}

const list = () => {
  const { value, failure, load } = devices
  if (failure) {
    return html`<p class="says-bad" role="alert">${failure}</p>
      ${wordButton(t('Tentar novamente'), load, 'small')}`
  }
  if (!value) return html`<p class="muted row">${spinner()}<span>Carregando…</span></p>`
  return value.length
    ? html`<ul class="devices">${value.map(row)}</ul>`
    : html`<p class="faint">Nenhum computador ainda. O primeiro aparece quando você abre uma pasta no módulo de código.</p>`
}

settingsTabs.add({
  name: 'devices',
  label: 'Dispositivos',
  order: 50,
  icon: 'monitor-smartphone',
  when: () => !!edition.backend && !state.currentUser?.guest,
  onShow: devices.load,
  view: () => html`
    <h3>Dispositivos</h3>
    <p>
      Nestes computadores, os agentes de código usam os modelos da sua conta. Revogue os que você não usa mais.
    </p>
    ${list()}`,
})
