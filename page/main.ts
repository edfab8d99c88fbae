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

/** Kept while somebody is signed in here, so that the next start needn't ask the database before it brings what they need. */
const EXPECTED = 'velmora-expected'
const isExpected = !!kept(EXPECTED)
if (isExpected) void inside.bring()

/** How long the page waits for its words, in ms. */
const PATIENCE = 3000

/** On a weak network the page begins in Portuguese, and its words come behind it. */
const words = () => Promise.race([i18nLoadPref(), new Promise(done => setTimeout(done, PATIENCE))])

/** Finds out who comes, in this order: nothing later may run before what it stands on. */
const meet = async () => {
  await words()
  // The language was that of the older installation.
  if (await resetForeignInstall()) await words()
  const last = await lastSession()
  // This makes the database where there is none.
  void startAppearance()
  if (last) {
    keep(EXPECTED, '1')
    void comeBack(last)
    return
  }
  forget(EXPECTED)
  if (!(await comeInvited())) showAuthScreen()
}

/** What shows first is what people came for. Where that takes longer, as for whoever comes back, the cover says what helps. */
const start = async () => {
  const met = meet()
  try {
    if (!isExpected) await Promise.race([met, new Promise(done => setTimeout(done, 100))])
  } finally {
    document.getElementById('late')?.remove()
    setScreen(page)
  }
  // The sign-in shows without them, and they come while the person types.
  requestAnimationFrame(() => setTimeout(inside.bring))
}

void start()
