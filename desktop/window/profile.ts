import { existsSync, readlinkSync } from 'node:fs'
import { cp, rename, rm, rmdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, relative, sep } from 'node:path'
import { delay } from '../../common/delay'
import { findBrowsers } from '../../service/browser'
import { startBrowser } from './browser'

/** Caches, and files that name the process which used the profile. */
const NOT_COPIED = /Cache|^Singleton|^DevToolsActivePort$/

/** Copies a profile. No browser may be using it. */
export const copyProfile = (from: string, to: string) =>
  cp(from, to, { recursive: true, filter: path => !NOT_COPIED.test(basename(path)) })

/** Whether a browser still uses the profile: it ends a moment after the desktop program was killed. */
const isInUse = (profile: string) => {
  try {
    const [pid] = readlinkSync(join(profile, 'SingletonLock')).match(/\d+$/)!
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

/** How long to wait for a browser that still uses the profile, in ms. */
const EXIT_TIMEOUT_MS = 5000

/**
 * A visible folder in the person's home, for a profile that is in a hidden folder or outside of the home, where some browsers
 * can't write. False for other profiles.
 */
const visibleFolderFor = (profile: string) =>
  relative(homedir(), profile)
    .split(sep)
    .some(part => part.startsWith('.')) && join(homedir(), 'Velmora', basename(dirname(profile)))

/** Starts the first of this machine's browsers that can show a window with this profile. */
export const startAnyBrowser = async (profile: string) => {
  const commands = findBrowsers()
  if (!commands.length)
    throw new Error('No Chromium, Chrome, Edge, Brave or Vivaldi was found, and Velmora shows its window with one.')
  const tryAll = async (folder: string) => {
    for (const command of commands) {
      const browser = await startBrowser(command, folder).catch(() => null)
      if (browser) return browser
    }
    return null
  }

  const visibleFolder = visibleFolderFor(profile)
  const wasMoved = visibleFolder && existsSync(visibleFolder)
  const folder = wasMoved ? visibleFolder : profile
  for (let remainingMs = EXIT_TIMEOUT_MS; isInUse(folder) && remainingMs > 0; remainingMs -= 50) await delay(50)
  const started = await tryAll(folder)
  if (started) return started
  if (visibleFolder && !wasMoved && !isInUse(folder)) {
    // Some systems don't let programs from their own store write into hidden folders. The copy is renamed at the end, so that
    // half of one is never used.
    const partialCopy = `${visibleFolder}.part`
    await rm(partialCopy, { recursive: true, force: true })
    await copyProfile(profile, partialCopy)
    await rename(partialCopy, visibleFolder)
    const movedBrowser = await tryAll(visibleFolder)
    await rm(movedBrowser ? profile : visibleFolder, { recursive: true, force: true })
    if (movedBrowser) return movedBrowser
    await rmdir(dirname(visibleFolder)).catch(() => {}) // Other services may have their profiles there.
  }
  throw new Error(
    `No browser could show its window. Tried: ${commands.join(', ')}. Start one of them by itself to see what it lacks, or install another one: Chromium, Chrome, Edge, Brave or Vivaldi.`,
  )
}
