import './kernel/look.css'
import './kernel/old-browsers.css'
import './kernel/old-browsers'
import './kernel/wheel'
import { startAppearance } from './kernel/appearance'
import { page } from './kernel/frame'
import { i18nLoadPref } from './kernel/language'
import { readLocal, removeLocal, writeLocal } from './kernel/local-storage'
import { setRootView } from './kernel/markup'
import { deleteOlderInstallation } from './kernel/older-installation'
import './account/profile-menu'
import './account/gate'
import { showAuthScreen } from './account/gate-state'
import { enterByRoomLink } from './account/room-link'
import { lastSession, programLoader, resumeSession } from './account/session'

let programLoading: Promise<boolean> | undefined
programLoader.load = () => {
  programLoading ??= import('./inside').then(
    () => true,
    error => {
      console.error('[Velmora] Programa incompleto:', error)
      return false
    },
  )
  return programLoading
}

/** Local storage key, set if a start found somebody signed in: the next one loads the program before it asks the database. */
const SIGNED_IN_KEY = 'velmora-expected'
const wasSignedIn = !!readLocal(SIGNED_IN_KEY)
if (wasSignedIn) void programLoader.load()

/** How long the start waits for the translations, in ms. */
const WORDS_TIMEOUT_MS = 3000

/** Loads the translations. On a slow network, the page starts in Portuguese and changes when they arrive. */
const words = () => Promise.race([i18nLoadPref(), new Promise(done => setTimeout(done, WORDS_TIMEOUT_MS))])

/** Finds out who is here, and resumes their session or shows the sign-in. Each step needs the ones before it. */
const resumeOrSignIn = async () => {
  await words()
  // The language was a setting of the older installation, and has been deleted with it.
  if (await deleteOlderInstallation()) await words()
  const last = await lastSession()
  // Not earlier: this creates the database, and `lastSession` takes a device without one for a first visit.
  void startAppearance()
  if (last) {
    writeLocal(SIGNED_IN_KEY, '1')
    void resumeSession(last)
    return
  }
  removeLocal(SIGNED_IN_KEY)
  if (!(await enterByRoomLink())) showAuthScreen()
}

/** Draws the page. If nobody was signed in last time, it waits a moment, so that the sign-in is the first thing to show. */
const start = async () => {
  const ready = resumeOrSignIn()
  try {
    if (!wasSignedIn) await Promise.race([ready, new Promise(done => setTimeout(done, 100))])
  } finally {
    setRootView(page)
  }
  // Loads the rest of the program while the person types: the sign-in doesn't need it.
  requestAnimationFrame(() => setTimeout(programLoader.load))
}

void start()
