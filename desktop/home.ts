import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { cp, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { sha256 } from '../common/sha256'
import { readJson } from './files'
import { DOUBTFUL } from './window/doubtful'
import { copyProfile } from './window/profile'

/**
 * The folder with everything that belongs to one service: the window's profile with its sign-in and threads, the picked folders,
 * the device token, the accounts' tool servers. No other service gets any of it, even if it names the same account. This
 * machine's own service uses `data` itself.
 */
export const homeOf = (data: string, service: string | undefined) =>
  service ? join(data, 'services', sha256(new URL(service).href).slice(0, 20)) : data

/**
 * Splits up a data folder that all services shared; its `service.json` names the latest one on another machine. That one gets a
 * copy, so that both keep their threads. The stored sign-in may be for either, so both lose it. But if this machine's own service
 * has never stored anything in `own`, the other one keeps it.
 */
export const partHomes = async (data: string, service: string | undefined, own: string) => {
  const old = join(data, 'service.json')
  const profile = join(data, 'browser')
  if (!existsSync(old) || !existsSync(profile)) return
  // If the file can't be read, the data is taken for that of the current service.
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
