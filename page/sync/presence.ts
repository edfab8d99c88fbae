import type { DataSnapshot } from 'firebase/database'
import { now } from '../kernel/clock'
import { keep, kept } from '../kernel/kept'
import { clearUp } from '../threads/remains'
import type { Session } from './session'

const BEAT = 60_000
const KEY = 'velmora-device-id'

/** What the account knows of a device that it is used on. */
interface Device {
  lastSeen: number
  /** How much of the account's deletions it had followed when it had nothing more to say. Absent when signed out. */
  followed?: number
}

/** This device's name among the account's, made once. */
const deviceId = () => {
  const id = `dev_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`
  const known = kept(KEY)
  // Where the device keeps nothing, it is a new one each time.
  if (!known) keep(KEY, id)
  return known || id
}

const ignore = () => {}

/**
 * Notes when this device was last used, and adds up the person's active time: an estimate for the administration's
 * figures. So a failure is of no concern.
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

/** Deletions only grow in number, until an erasure of the account begins anew. */
const followed = ({ wiped, buried }: Session) => wiped + buried.size

/** Says how far this device has followed, or with null that nobody goes on here. */
export const tellFollowed = (session: Session, far: number | null = followed(session)) => {
  // One that keeps nothing has nothing more to say either.
  if (session.told === far || !kept(KEY)) return
  session.told = far
  session.live.update(session.at(`devices/${deviceId()}`), { followed: far }).catch(ignore)
}

/** Whoever was away for longer is not waited for, in ms. */
const LONGEST = 30 * 24 * 3_600_000

/** Whether all other devices have followed the deletions that this one knows. If not, `clearUp` runs once they have. */
export const isFollowed = (session: Session): boolean => {
  const { live, at, onEnd, interrupted } = session
  if (session.slowest === undefined) {
    session.slowest = -1
    const hear = (found: DataSnapshot) => {
      const devices: [string, Device][] = Object.entries(found.val() ?? {})
      const others = devices.filter(([id, { lastSeen }]) => id !== kept(KEY) && lastSeen > now() - LONGEST)
      session.slowest = Math.min(...others.map(([, { followed = Number.POSITIVE_INFINITY }]) => followed))
      if (isFollowed(session)) void clearUp()
    }
    onEnd.push(live.onValue(at('devices'), hear, interrupted))
  }
  return session.slowest >= followed(session)
}
