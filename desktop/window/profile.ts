import { existsSync, readlinkSync } from 'node:fs'
import { cp, rename, rm, rmdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, relative, sep } from 'node:path'
import { pause } from '../../common/pause'
import { findBrowsers } from '../../service/browser'
import { startBrowser } from './browser'

/** Caches, and files that name the process which used the profile. */
const PASSING = /Cache|^Singleton|^DevToolsActivePort$/

/** Copies a profile. No browser may be using it. */
export const copyProfile = (from: string, to: string) =>
  cp(from, to, { recursive: true, filter: path => !PASSING.test(basename(path)) })

/** Whether a browser still uses the profile: it ends a moment after the desktop program was killed. */
const isTaken = (profile: string) => {
  try {
    const [pid] = readlinkSync(join(profile, 'SingletonLock')).match(/\d+$/)!
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

/** How long to wait for such a browser to end, in ms. */
const LONGEST_GOODBYE = 5000

/** Another place for a profile that is in a hidden folder, since some browsers can't write there. Otherwise false. */
const openPlace = (profile: string) =>
  relative(homedir(), profile)
    .split(sep)
    .some(part => part.startsWith('.')) && join(homedir(), 'Velmora', basename(dirname(profile)))

/** Starts the first of this machine's browsers that can show a window with this profile. */
export const startAnyBrowser = async (profile: string) => {
  const commands = findBrowsers()
  if (!commands.length)
    throw new Error('No Chromium, Chrome, Edge, Brave or Vivaldi was found, and Velmora shows its window with one.')
  const tryAll = async (place: string) => {
    for (const command of commands) {
      const browser = await startBrowser(command, place).catch(() => null)
      if (browser) return browser
    }
    return null
  }

  const open = openPlace(profile)
  const isOpen = open && existsSync(open)
  const place = isOpen ? open : profile
  for (let left = LONGEST_GOODBYE; isTaken(place) && left > 0; left -= 50) await pause(50)
  const started = await tryAll(place)
  if (started) return started
  if (open && !isOpen && !isTaken(place)) {
    // Some systems don't let programs from their own store write into hidden folders. The copy is renamed at the end, so that
    // half of one is never used.
    const half = `${open}.part`
    await rm(half, { recursive: true, force: true })
    await copyProfile(profile, half)
    await rename(half, open)
    const second = await tryAll(open)
    await rm(second ? profile : open, { recursive: true, force: true })
    if (second) return second
    await rmdir(dirname(open)).catch(() => {}) // The folder isn't empty.
  }
  throw new Error(
    `No browser could show its window. Tried: ${commands.join(', ')}. Start one of them by itself to see what it lacks, or install another one: Chromium, Chrome, Edge, Brave or Vivaldi.`,
  )
}
