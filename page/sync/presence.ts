import type { DataSnapshot } from 'firebase/database'
import { now } from '../kernel/clock'
import { keep, kept } from '../kernel/kept'
import { clearUp } from '../threads/remains'
import type { Session } from './session'

const BEAT = 60_000
const KEY = 'velmora-device-id'

/** What the account knows of each of its devices. */
interface Device {
  lastSeen: number
  /** How many of the account's deletions it had carried out when it last had nothing to upload. Absent when signed out. */
  followed?: number
}

/** This device's id in the account, made once. */
const deviceId = () => {
  const id = `dev_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`
  const known = kept(KEY)
  // If local storage is blocked, the id is a new one each time.
  if (!known) keep(KEY, id)
  return known || id
}

const ignore = () => {}

/**
 * Notes once a minute that this device is in use, and adds up the person's active time, an estimate for the administration's
 * figures. Failures are ignored, since the next minute tries again.
 */
export const startPresence = (session: Session) => {
  const { live, at, onEnd } = session
  const device = at(`devices/${deviceId()}`)
  live.update(device, { lastSeen: Date.now(), ua: navigator.userAgent.slice(0, 180) }).catch(ignore)
  const beat = setInterval(() => {
    if (document.hidden || !session.online) return
    live.runTransaction(at('activeMs'), (time: number | null) => (time ?? 0) + BEAT).catch(ignore)
    live.update(device, { lastSeen: Date.now() }).catch(ignore)
  }, BEAT)
  onEnd.push(() => clearInterval(beat))
}

/** Grows with each deletion. An erasure resets their count, but its time is far larger. */
const followed = ({ wiped, buried }: Session) => wiped + buried.size

/** Reports how many deletions this device has carried out, or null at sign-out. */
export const tellFollowed = (session: Session, far: number | null = followed(session)) => {
  // A device that stores nothing has no old threads that it could upload again later.
  if (session.told === far || !kept(KEY)) return
  session.told = far
  session.live.update(session.at(`devices/${deviceId()}`), { followed: far }).catch(ignore)
}

/** Devices that were away for longer aren't waited for, in ms. */
const MAX_ABSENCE = 30 * 24 * 3_600_000

/** Whether all other devices have carried out the deletions that this one knows. If not, `clearUp` runs once they have. */
export const isFollowed = (session: Session): boolean => {
  const { live, at, onEnd, interrupted } = session
  if (session.slowest === undefined) {
    session.slowest = -1
    const hear = (found: DataSnapshot) => {
      const devices: [string, Device][] = Object.entries(found.val() ?? {})
      const others = devices.filter(([id, { lastSeen }]) => id !== kept(KEY) && lastSeen > now() - MAX_ABSENCE)
      session.slowest = Math.min(...others.map(([, { followed = Number.POSITIVE_INFINITY }]) => followed))
      if (isFollowed(session)) void clearUp()
    }
    onEnd.push(live.onValue(at('devices'), hear, interrupted))
  }
  return session.slowest >= followed(session)
}
