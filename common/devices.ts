import { trimmedText } from './field'
import { route } from './route'

/** How each device token begins, so that it can be told from other secrets. */
export const DEVICE_TOKEN = 'vel_'

/** A machine that may use the account's models for programs, such as a coding agent. */
export interface Device {
  id: string
  name: string
  createdAt: number
  usedAt: number
}

/** The token is in this answer and nowhere else. */
export const createDeviceToken = route('/me/device-token-create', { name: trimmedText(80) }).answers<{
  id: string
  token: string
}>()

export const listDeviceTokens = route('/me/device-tokens').answers<{ tokens: Device[] }>()

export const revokeDeviceToken = route('/me/device-token-revoke', { id: trimmedText(40) }).answers()
