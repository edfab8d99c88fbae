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
  const invitation = service.invite ? `\nInvitation code for the first administrator:\n${service.invite}` : ''
  // In one piece: whoever reads the address, a program too, has the code with it.
  console.log(`Velmora is at ${service.url} (Ctrl+C stops it)${invitation}`)
  if (settings.VELMORA_OPEN !== '0') openWindow(service.url)
} catch (error) {
  // A damaged database may open well, and fail only when something is read.
  const damaged = error instanceof LibsqlError && `The database can't be used (${error.message}).`
  if (!damaged && !(error instanceof SetupError)) throw error
  console.error(`Velmora can't start. ${damaged || (error as SetupError).message}`)
  process.exit(1)
}
