import './kernel/look.css'
import './kernel/old-browsers.css'
import './kernel/old-browsers'
import './kernel/wheel'
import { startAppearance } from './kernel/appearance'
import { page } from './kernel/frame'
import { forget, keep, kept } from './kernel/kept'
import { i18nLoadPref } from './kernel/language'
import { setScreen } from './kernel/markup'
import { resetForeignInstall } from './kernel/older-installation'
import './account/corner'
import './account/gate'
import { showAuthScreen } from './account/cover'
import { comeInvited } from './account/invited'
import { comeBack, inside, lastSession } from './account/session'

let coming: Promise<boolean> | undefined
inside.bring = () => {
  coming ??= import('./inside').then(
    () => true,
    error => {
      console.error('[Velmora] Programa incompleto:', error)
      return false
    },
  )
  return coming
}

/** Local storage key, set while somebody is signed in: the next start then loads the program before it asks the database. */
const EXPECTED = 'velmora-expected'
const isExpected = !!kept(EXPECTED)
if (isExpected) void inside.bring()

/** How long the start waits for the translations, in ms. */
const PATIENCE = 3000

/** Loads the translations. On a slow network, the page starts in Portuguese and changes when they arrive. */
const words = () => Promise.race([i18nLoadPref(), new Promise(done => setTimeout(done, PATIENCE))])

/** Finds out who is here, and resumes their session or shows the sign-in. Each step needs the ones before it. */
const meet = async () => {
  await words()
  // The old installation had set the language.
  if (await resetForeignInstall()) await words()
  const last = await lastSession()
  // Not before: this creates the database if there is none.
  void startAppearance()
  if (last) {
    keep(EXPECTED, '1')
    void comeBack(last)
    return
  }
  forget(EXPECTED)
  if (!(await comeInvited())) showAuthScreen()
}

/** Draws the page. For a new visitor it waits a moment, so that the sign-in is the first thing they see. */
const start = async () => {
  const met = meet()
  try {
    if (!isExpected) await Promise.race([met, new Promise(done => setTimeout(done, 100))])
  } finally {
    document.getElementById('late')?.remove()
    setScreen(page)
  }
  // Loads the rest of the program while the person types: the sign-in doesn't need it.
  requestAnimationFrame(() => setTimeout(inside.bring))
}

void start()
