import { join } from 'node:path'
import { LibsqlError } from '@libsql/client'
import { openWindow } from './browser'
import { readSettings, SetupError, unknownSettings } from './settings'
import { startService } from './start'

try {
  for (const name of unknownSettings(process.env))
    console.warn(`${name} is no setting of the service: it changes nothing.`)
  const settings = readSettings(process.env)
  const service = await startService(settings, join(import.meta.dirname, '../page'))
  let closing: Promise<void> | undefined
  const stop = async () => {
    closing ??= service.close()
    await closing
    process.exit(0)
  }
  process.once('SIGINT', stop)
  process.once('SIGTERM', stop)
  // Names the place, since a wrong VELMORA_DATA looks as if all accounts were lost.
  const place = settings.DATABASE_URL ? 'the database' : settings.data
  const invitation = service.invite
    ? `\nNobody runs it yet, with its data in ${place}. Invite code for the first administrator:\n${service.invite}`
    : ''
  // A single write, so that a program which waits for the address gets the code with it.
  console.log(`Velmora is at ${service.url} (Ctrl+C stops it)${invitation}`)
  if (settings.VELMORA_OPEN !== '0') openWindow(service.url)
} catch (error) {
  // A damaged database may open well, and fail only when something is read.
  const damaged = error instanceof LibsqlError && `The database can't be used (${error.message}).`
  if (!damaged && !(error instanceof SetupError)) throw error
  console.error(`Velmora can't start. ${damaged || (error as SetupError).message}`)
  process.exit(1)
}
