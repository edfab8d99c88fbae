import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DESKTOP_ORIGIN } from '../../common/desktop'
import { scriptOf } from './bridges'
import type { Browser } from './browser'

/** Lies in a profile whose sign-in may be for another service. */
export const DOUBTFUL = 'doubtful-sign-in'

/** Runs in the page, before its scripts: what they ask of this database then waits until it has gone. */
const forget = () => {
  if (window !== top) return
  indexedDB.deleteDatabase('firebaseLocalStorageDb')
  for (const key of Object.keys(localStorage)) if (key.startsWith('firebase:authUser:')) localStorage.removeItem(key)
}

/** Has the page begin once without the sign-in that its profile holds. The threads stay. */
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
