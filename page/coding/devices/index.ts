import './devices.css'
import { type Device, listDeviceTokens } from '../../../common/devices'
import { ask } from '../../account/ask'
import { edition } from '../../account/settings'
import { sure } from '../../kernel/dialog'
import { icon } from '../../kernel/icon'
import { fmtDateTime, t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'
import { settingsTabs } from '../../settings/dialog'
import { isThisDevice, revokeDevice } from '../device'

/** The machines whose agents use the account's models; a text says why they are unknown, and null that nobody looked. */
const own = accountState(() => ({ devices: null as Device[] | string | null }))

const listDevices = async () => {
  const { currentUser } = state
  const found = await ask(listDeviceTokens, {}).then(
    ({ tokens }) => tokens,
    (error: Error) => error.message,
  )
  if (state.currentUser !== currentUser) return
  own.devices = found
  redraw()
}

const revoke = async ({ id, name }: Device) => {
  const question = t(
    'Revogar o acesso de "{nome}"?\n\nOs agentes desse computador deixam de usar os modelos da sua conta.',
    {
      nome: name,
    },
  )
  if (!(await sure(question, t('Revogar'), true))) return
  try {
    await revokeDevice(id)
    await listDevices()
  } catch (error) {
    own.devices = (error as Error).message
    redraw()
  }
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
  const { devices } = own
  if (typeof devices === 'string') {
    return html`<p class="says-bad" role="alert">${devices}</p>
      <button class="btn small" @click=${listDevices}>Tentar novamente</button>`
  }
  if (!devices) return html`<p class="muted row">${icon('loader-circle', 'ic-spin')}<span>Carregando…</span></p>`
  return devices.length
    ? html`<ul class="devices">${devices.map(row)}</ul>`
    : html`<p class="faint">Nenhum computador ainda. O primeiro aparece quando você abre uma pasta no módulo de código.</p>`
}

settingsTabs.add({
  name: 'devices',
  label: 'Dispositivos',
  order: 50,
  icon: 'monitor-smartphone',
  when: () => !!edition.backend && !state.currentUser?.guest,
  onShow: listDevices,
  view: () => html`
    <h3>Dispositivos</h3>
    <p class="muted settings-note">
      Nestes computadores, os agentes de código usam os modelos da sua conta. Revogue os que você não usa mais.
    </p>
    ${list()}`,
})
