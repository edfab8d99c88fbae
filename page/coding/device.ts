import { createDeviceToken } from '../../common/devices'
import { ask } from '../account/ask'

const SYSTEMS = { win32: 'Windows', darwin: 'Mac', linux: 'Linux' }

/** Gives this machine a token of its own, by which its engine uses the account's models. */
export const renewDeviceToken = async () => {
  const { token } = await ask(createDeviceToken, {
    name: `Velmora Desktop (${SYSTEMS[window.velmoraDesktop!.platform]})`,
  })
  await window.velmoraCode!.tokenSet(token)
}

export const ensureDeviceToken = async () => {
  if (!(await window.velmoraCode!.tokenHas())) await renewDeviceToken()
}
