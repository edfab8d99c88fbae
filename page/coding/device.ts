import { createDeviceToken } from '../../common/devices'
import { ask } from '../account/ask'

const SYSTEMS = { win32: 'Windows', darwin: 'Mac', linux: 'Linux' }

const renew = async () => {
  const { token } = await ask(createDeviceToken, {
    name: `Velmora Desktop (${SYSTEMS[window.velmoraDesktop!.platform]})`,
  })
  await window.velmoraCode!.tokenSet(token)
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
