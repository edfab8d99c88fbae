import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DESKTOP_ORIGIN } from '../../common/desktop'
import { scriptOf } from './bridges'
import type { Browser } from './browser'

/** The name of a file that marks a profile whose sign-in may be for another service. */
export const DOUBTFUL = 'doubtful-sign-in'

/** Runs before the page's own scripts, whose requests to this database wait until it is deleted. */
const forget = () => {
  if (window !== top) return
  indexedDB.deleteDatabase('firebaseLocalStorageDb')
  for (const key of Object.keys(localStorage)) if (key.startsWith('firebase:authUser:')) localStorage.removeItem(key)
}

/** Deletes the sign-in of a marked profile when the page loads for the first time. The threads stay. */
export const forgetDoubtful = async ({ main: { send, trySend, on }, profile }: Browser) => {
  const mark = join(profile, DOUBTFUL)
  if (!existsSync(mark)) return
  const script = await send<object>('Page.addScriptToEvaluateOnNewDocument', { source: scriptOf(forget) })
  const end = on<{ context: { origin: string } }>('Runtime.executionContextCreated', ({ context }) => {
    if (context.origin !== DESKTOP_ORIGIN) return
    end()
    trySend('Page.removeScriptToEvaluateOnNewDocument', script)
    rmSync(mark, { force: true })
  })
}
