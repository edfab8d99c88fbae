import type { DataSnapshot } from 'firebase/database'
import { now } from '../kernel/clock'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { deleteLeftovers } from '../threads/leftovers'
import type { Session } from './session'

const HEARTBEAT_MS = 60_000
const DEVICE_ID_KEY = 'velmora-device-id'

/** What the account knows of each of its devices. */
interface Device {
  lastSeen: number
  /**
   * How many of the account's deletions it had carried out when it last had nothing to upload. A sign-out removes this, unless
   * something was left to upload.
   */
  followed?: number
}

/** This device's id in the account, made once. */
const deviceId = () => {
  const id = `dev_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`
  const known = readLocal(DEVICE_ID_KEY)
  // If local storage is blocked, the id is a new one each time.
  if (!known) writeLocal(DEVICE_ID_KEY, id)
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
  const heartbeat = setInterval(() => {
    if (document.hidden || !session.online) return
    live.runTransaction(at('activeMs'), (time: number | null) => (time ?? 0) + HEARTBEAT_MS).catch(ignore)
    live.update(device, { lastSeen: Date.now() }).catch(ignore)
  }, HEARTBEAT_MS)
  onEnd.push(() => clearInterval(heartbeat))
}

/** Grows with each deletion. An erasure resets their count, but its time is far larger. */
const deletionProgress = ({ wiped, buried }: Session) => wiped + buried.size

/** Reports how many deletions this device has carried out, or null at sign-out. */
export const reportDeletions = (session: Session, progress: number | null = deletionProgress(session)) => {
  // A device that stores nothing has no old threads that it could upload again later.
  if (session.reportedFollowed === progress || !readLocal(DEVICE_ID_KEY)) return
  session.reportedFollowed = progress
  session.live.update(session.at(`devices/${deviceId()}`), { followed: progress }).catch(ignore)
}

/** Devices that were away for longer aren't waited for, in ms. */
const MAX_ABSENCE_MS = 30 * 24 * 3_600_000

/** Whether all other devices have carried out the deletions known here. If not, `deleteLeftovers` runs once they have. */
export const isDeletedEverywhere = (session: Session): boolean => {
  const { live, at, onEnd, onListenerError } = session
  if (session.lowestFollowed === undefined) {
    session.lowestFollowed = -1
    const updateLowest = (found: DataSnapshot) => {
      const devices: [string, Device][] = Object.entries(found.val() ?? {})
      const others = devices.filter(
        ([id, { lastSeen }]) => id !== readLocal(DEVICE_ID_KEY) && lastSeen > now() - MAX_ABSENCE_MS,
      )
      session.lowestFollowed = Math.min(...others.map(([, { followed = Number.POSITIVE_INFINITY }]) => followed))
      if (isDeletedEverywhere(session)) void deleteLeftovers()
    }
    onEnd.push(live.onValue(at('devices'), updateLowest, onListenerError))
  }
  return session.lowestFollowed >= deletionProgress(session)
}
