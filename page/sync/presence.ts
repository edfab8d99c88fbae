import { keep, kept } from '../kernel/kept'
import type { Session } from './session'

const BEAT = 60_000
const KEY = 'velmora-device-id'

/** This device's name among the account's, made once. */
export const deviceId = () => {
  const id = `dev_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`
  const known = kept(KEY)
  // Where the device keeps nothing, it is a new one each time.
  if (!known) keep(KEY, id)
  return known || id
}

/**
 * Notes when this device was last used, and adds up the person's active time: an estimate for the administration's
 * figures. So a failure is of no concern.
 */
export const startPresence = (session: Session) => {
  const { live, at, onEnd } = session
  const device = at(`devices/${deviceId()}`)
  const ignore = () => {}
  live.update(device, { lastSeen: Date.now(), ua: navigator.userAgent.slice(0, 180) }).catch(ignore)
  const beat = setInterval(() => {
    if (document.hidden || !session.online) return
    live.runTransaction(at('activeMs'), (time: number | null) => (time ?? 0) + BEAT).catch(ignore)
    live.update(device, { lastSeen: Date.now() }).catch(ignore)
  }, BEAT)
  onEnd.push(() => clearInterval(beat))
}
