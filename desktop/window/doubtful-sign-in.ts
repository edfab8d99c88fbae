import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DESKTOP_ORIGIN } from '../../common/desktop'
import { scriptOf } from './bridges'
import type { Browser } from './browser'

/** The name of a file that marks a profile whose sign-in may be for another service. */
export const DOUBTFUL_SIGN_IN = 'doubtful-sign-in'

/** Runs before the page's own scripts, whose requests to this database wait until it is deleted. */
const deleteSignIn = () => {
  if (window !== top) return
  indexedDB.deleteDatabase('firebaseLocalStorageDb')
  for (const key of Object.keys(localStorage)) if (key.startsWith('firebase:authUser:')) localStorage.removeItem(key)
}

/** Deletes the sign-in of a marked profile when the page loads for the first time. The threads stay. */
export const forgetDoubtfulSignIn = async ({ main: { send, trySend, on }, profile }: Browser) => {
  const mark = join(profile, DOUBTFUL_SIGN_IN)
  if (!existsSync(mark)) return
  const script = await send<object>('Page.addScriptToEvaluateOnNewDocument', { source: scriptOf(deleteSignIn) })
  const stopListening = on<{ context: { origin: string } }>('Runtime.executionContextCreated', ({ context }) => {
    if (context.origin !== DESKTOP_ORIGIN) return
    stopListening()
    trySend('Page.removeScriptToEvaluateOnNewDocument', script)
    rmSync(mark, { force: true })
  })
}
