import { createDeviceToken, revokeDeviceToken } from '../../common/devices'
import { ask } from '../account/ask'
import { keep, kept } from '../kernel/kept'
import { state } from '../kernel/state'

const SYSTEMS = { win32: 'Windows', darwin: 'Mac', linux: 'Linux' }

const DEVICE = 'vx_device'

/** Whether the account knows this machine by that name. */
export const isThisDevice = (id: string) => id === kept(DEVICE)

const renew = async () => {
  const { id, token } = await ask(createDeviceToken, {
    name: `Velmora Desktop (${SYSTEMS[window.velmoraDesktop!.platform]})`,
  })
  await window.velmoraCode!.tokenSet(token)
  keep(DEVICE, id)
}

let renewal: Promise<void> | undefined

/** Gives this machine a token of its own, by which its engine uses the account's models. Several agents may ask at once. */
export const renewDeviceToken = () => {
  renewal ??= renew().finally(() => {
    renewal = undefined
  })
  return renewal
}

export const ensureDeviceToken = async () => {
  if (!(await window.velmoraCode!.tokenHas())) await renewDeviceToken()
}

/** Ends what a machine may do with the account's models. This one gets another token when its agents need it. */
export const revokeDevice = async (id: string) => {
  await ask(revokeDeviceToken, { id })
  // An engine that runs asks for the next one by itself once this one is refused.
  if (isThisDevice(id) && !state.codeMotor) await window.velmoraCode?.tokenClear()
}
