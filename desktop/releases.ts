import type { UpdateInfo } from '../common/desktop'
import { isNewer } from '../common/version'

/** Looks for a newer version in the JSON file {version, url} at this address. A failed request counts as none. */
export const checkRelease = async (manifest: string | undefined, installed: string): Promise<UpdateInfo> => {
  if (!manifest) return { tem: false }
  try {
    const address = new URL(manifest)
    address.searchParams.set('t', `${Date.now()}`)
    const response = await fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(30_000) })
    const { version, url } = await response.json()
    return response.ok && isNewer(`${version}`, installed)
      ? { tem: true, versao: `${version}`, url: `${url ?? ''}` }
      : { tem: false }
  } catch {
    return { tem: false }
  }
}
