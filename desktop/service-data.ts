import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { cp, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { sha256 } from '../common/sha256'
import { readJson } from './files'
import { DOUBTFUL_SIGN_IN } from './window/doubtful-sign-in'
import { copyProfile } from './window/profile'

/**
 * The folder with everything that belongs to one service: the window's profile with its sign-in and threads, the picked folders,
 * the device token, the accounts' tool servers. No other service gets any of it, even if it names the same account. This
 * machine's own service uses `data` itself.
 */
export const serviceDataFolder = (data: string, service: string | undefined) =>
  service ? join(data, 'services', sha256(new URL(service).href).slice(0, 20)) : data

/**
 * Splits a data folder in which an older version kept the data of all services together. Its `service.json` names the latest
 * service on another machine. That one gets a copy, and this machine's own service keeps the original, so that both have their
 * threads. The stored sign-in may belong to either, so both lose it. But if this machine's own service has never stored anything
 * in `ownServiceData`, the other one keeps the sign-in.
 */
export const splitSharedData = async (data: string, service: string | undefined, ownServiceData: string) => {
  const file = join(data, 'service.json')
  const profile = join(data, 'browser')
  if (!existsSync(file) || !existsSync(profile)) return
  // If the file can't be read, the data is taken for that of the current service.
  const storedAddress = readJson<{ address?: string }>(file)?.address
  const address = storedAddress ?? service
  if (!address) return
  writeFileSync(join(profile, DOUBTFUL_SIGN_IN), '')
  const target = serviceDataFolder(data, address)
  await copyProfile(profile, join(target, 'browser'))
  if (storedAddress && !existsSync(ownServiceData)) rmSync(join(target, 'browser', DOUBTFUL_SIGN_IN))
  for (const name of ['accounts', 'folders.json']) {
    if (existsSync(join(data, name))) await cp(join(data, name), join(target, name), { recursive: true })
  }
  await rename(file, join(target, 'service.json'))
}
