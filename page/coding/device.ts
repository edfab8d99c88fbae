import { createDeviceToken, revokeDeviceToken } from '../../common/devices'
import { callService } from '../account/call-service'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { state } from '../kernel/state'

const SYSTEMS = { win32: 'Windows', darwin: 'Mac', linux: 'Linux' }

const DEVICE_KEY = 'vx_device'

/** Whether a device in the account's list is this machine. */
export const isThisDevice = (id: string) => id === readLocal(DEVICE_KEY)

const renew = async () => {
  const { id, token } = await callService(createDeviceToken, {
    name: `Velmora Desktop (${SYSTEMS[window.velmoraDesktop!.platform]})`,
  })
  await window.velmoraCode!.tokenSet(token)
  writeLocal(DEVICE_KEY, id)
}

let renewal: Promise<void> | undefined

/** Gets a new token, with which this machine's engine uses the account's models. Simultaneous calls share one request. */
export const renewDeviceToken = () => {
  renewal ??= renew().finally(() => {
    renewal = undefined
  })
  return renewal
}

export const ensureDeviceToken = async () => {
  if (!(await window.velmoraCode!.tokenHas())) await renewDeviceToken()
}

/** Revokes a machine's token. While somebody is signed in there, the machine gets a new one as soon as an agent needs it. */
export const revokeDevice = async (id: string) => {
  await callService(revokeDeviceToken, { id })
  // A running engine asks for a new token by itself once the service refuses the old one.
  if (isThisDevice(id) && !state.codeMotor) await window.velmoraCode?.tokenClear()
}
