import { trimmedText } from './field'
import { route } from './route'

/** The prefix of each device token, which tells it from other secrets. */
export const DEVICE_TOKEN_PREFIX = 'vel_'

/** A machine whose programs, such as coding agents, may use the account's models. */
export interface Device {
  id: string
  name: string
  createdAt: number
  usedAt: number
}

/** Only this response contains the token: it can't be read again. */
export const createDeviceToken = route('/me/device-token-create', { name: trimmedText(80) }).answers<{
  id: string
  token: string
}>()

export const listDeviceTokens = route('/me/device-tokens').answers<{ tokens: Device[] }>()

export const revokeDeviceToken = route('/me/device-token-revoke', { id: trimmedText(40) }).answers()
