import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { cp, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { sha256 } from '../common/sha256'
import { readJson } from './files'
import { DOUBTFUL } from './window/doubtful'
import { copyProfile } from './window/profile'

/**
 * The folder of all that belongs to one service: the window's profile with its sign-in and threads, the folders that were
 * picked for them, the device token, the accounts' tool servers. Another service gets nothing of it, whoever it says that the
 * person is. This machine's own has the program's folder itself.
 */
export const homeOf = (data: string, service: string | undefined) =>
  service ? join(data, 'services', sha256(new URL(service).href).slice(0, 20)) : data

/**
 * Before each service had a home, all shared the program's folder, which then names the last one that was not this machine's.
 * That one gets a copy, so that both have their threads. Nobody knows for which of them the kept sign-in is: it goes to none,
 * unless this machine's own service has never kept anything in `own`.
 */
export const partHomes = async (data: string, service: string | undefined, own: string) => {
  const old = join(data, 'service.json')
  const profile = join(data, 'browser')
  if (!existsSync(old) || !existsSync(profile)) return
  // One that can't be read is of the service with which the program starts.
  const known = readJson<{ address?: string }>(old)?.address
  const address = known ?? service
  if (!address) return
  writeFileSync(join(profile, DOUBTFUL), '')
  const home = homeOf(data, address)
  await copyProfile(profile, join(home, 'browser'))
  if (known && !existsSync(own)) rmSync(join(home, 'browser', DOUBTFUL))
  for (const name of ['accounts', 'folders.json']) {
    if (existsSync(join(data, name))) await cp(join(data, name), join(home, name), { recursive: true })
  }
  await rename(old, join(home, 'service.json'))
}
