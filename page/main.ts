import './kernel/look.css'
import './kernel/older.css'
import './kernel/double-click'
import './kernel/older'
import './kernel/wheel'
import { startAppearance } from './kernel/appearance'
import { page } from './kernel/frame'
import { i18nLoadPref } from './kernel/language'
import { setScreen } from './kernel/markup'
import { resetForeignInstall } from './kernel/storage'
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

/** The start of the page, in its order: nothing later may run before what it stands on. */
const start = async () => {
  await resetForeignInstall()
  await i18nLoadPref()
  void startAppearance()
  setScreen(document.body, page)
  const last = await lastSession()
  if (last) await comeBack(last)
  else if (!(await comeInvited())) showAuthScreen()
}

void start()
