import './kernel/look.css'
import './kernel/old-browsers.css'
import './kernel/old-browsers'
import './kernel/wheel'
import { startAppearance } from './kernel/appearance'
import { page } from './kernel/frame'
import { i18nLoadPref } from './kernel/language'
import { setScreen } from './kernel/markup'
import { resetForeignInstall } from './kernel/older-installation'
import './account/corner'
import './account/gate'
import { showAuthScreen } from './account/cover'
import { comeInvited } from './account/invited'
import { comeBack, inside, lastSession } from './account/session'

// The sign-in shows without them.
inside.loaded = import('./inside').then(
  () => true,
  error => {
    console.error('[Velmora] Programa incompleto:', error)
    return false
  },
)

/** How long the page waits for its words, in ms. */
const PATIENCE = 3000

/** On a weak network the page begins in Portuguese, and its words come behind it. */
const words = () => Promise.race([i18nLoadPref(), new Promise(done => setTimeout(done, PATIENCE))])

/**
 * The start of the page, in its order: nothing later may run before what it stands on. What shows first is the cover, which
 * says what helps when something takes long.
 */
const start = async () => {
  document.getElementById('late')?.remove()
  setScreen(document.body, page)
  await words()
  // The language was that of the older installation.
  if (await resetForeignInstall()) await words()
  const last = await lastSession()
  // This makes the database where there is none.
  void startAppearance()
  if (last) await comeBack(last)
  else if (!(await comeInvited())) showAuthScreen()
}

void start()
