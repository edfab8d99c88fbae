import { existsSync, readlinkSync } from 'node:fs'
import { cp, rename, rm, rmdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, relative, sep } from 'node:path'
import { pause } from '../../common/pause'
import { findBrowsers } from '../../service/browser'
import { startBrowser } from './browser'

/** What a browser makes anew, and what names the process that used the profile. */
const PASSING = /Cache|^Singleton|^DevToolsActivePort$/

/** Copies the profile of a browser that doesn't run. */
export const copyProfile = (from: string, to: string) =>
  cp(from, to, { recursive: true, filter: path => !PASSING.test(basename(path)) })

/** Whether a browser still has it: one goes a moment after its program was killed. */
const isTaken = (profile: string) => {
  try {
    const [pid] = readlinkSync(join(profile, 'SingletonLock')).match(/\d+$/)!
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

/** In ms. */
const LONGEST_GOODBYE = 5000

/** Another place for a profile in a hidden folder, where every browser may write. */
const openPlace = (profile: string) =>
  relative(homedir(), profile)
    .split(sep)
    .some(part => part.startsWith('.')) && join(homedir(), 'Velmora', basename(dirname(profile)))

/** Starts the window's browser with this profile: the first of this machine that can show one. */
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
    // Some systems keep the programs of their own store out of hidden folders. Half a copy, which a kill leaves, never passes
    // for the profile.
    const half = `${open}.part`
    await rm(half, { recursive: true, force: true })
    await copyProfile(profile, half)
    await rename(half, open)
    const second = await tryAll(open)
    await rm(second ? profile : open, { recursive: true, force: true })
    if (second) return second
    await rmdir(dirname(open)).catch(() => {}) // Something else is in it.
  }
  throw new Error(
    `No browser could show its window. Tried: ${commands.join(', ')}. Start one of them by itself to see what it lacks, or install another one: Chromium, Chrome, Edge, Brave or Vivaldi.`,
  )
}
