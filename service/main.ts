import { join } from 'node:path'
import { LibsqlError } from '@libsql/client'
import { openWindow } from './open-window'
import { readSettings, SetupError } from './settings'
import { startService } from './start'

try {
  const settings = readSettings(process.env)
  const service = await startService(settings, join(import.meta.dirname, '../page'))
  const stop = async () => {
    await service.close()
    process.exit(0)
  }
  process.once('SIGINT', stop)
  process.once('SIGTERM', stop)
  console.log(`Velmora is at ${service.url} (Ctrl+C stops it)`)
  if (settings.VELMORA_OPEN !== '0') openWindow(service.url)
  if (service.invite) console.log(`Invitation code for the first administrator:\n${service.invite}`)
} catch (error) {
  // A damaged database may open well, and fail only when something is read.
  const damaged = error instanceof LibsqlError && `The database can't be used (${error.message}).`
  if (!damaged && !(error instanceof SetupError)) throw error
  console.error(`Velmora can't start. ${damaged || (error as SetupError).message}`)
  process.exit(1)
}
