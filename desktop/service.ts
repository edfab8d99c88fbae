import { join } from 'node:path'
import { readJson, replaceFile } from './files'
import { restartWhenEnded, startOwnService } from './own-service'

/** The service that the page talks to, with the settings that this service gives to every page. */
export interface Service {
  address: string
  settings: object
  /** Whether the service has ended since that time (`Date.now()`) and runs again. Waits for a restart. */
  cameBack(since: number): Promise<boolean>
}

/** Fetches a service's settings. Resolves to a `problem` if it doesn't answer. */
const fetchSettings = async (address: string, timeoutMs: number): Promise<{ settings?: object; problem?: string }> => {
  try {
    const response = await fetch(`${address}/settings.json`, { signal: AbortSignal.timeout(timeoutMs) })
    return response.ok ? { settings: await response.json() } : { problem: `status ${response.status}` }
  } catch (error) {
    // The cause is more specific, for example that this computer doesn't trust a certificate.
    const { message, cause } = error as Error & { cause?: NodeJS.ErrnoException }
    return { problem: cause?.code ?? cause?.message ?? message }
  }
}

/** The address in `VELMORA_SERVICE`; undefined for this machine's own service. */
export const configuredService = () => {
  const address = process.env.VELMORA_SERVICE?.replace(/\/+$/, '')
  if (!address) return undefined
  if (!/^https?:\/\/[^/]/.test(address)) throw new Error(`VELMORA_SERVICE takes a web address. It is "${address}".`)
  return address
}

/**
 * Finds the configured service, or else this machine's own, which is started if it doesn't run. If a configured one can't be
 * reached, its latest settings are used, so that the page can show what is stored on this device.
 */
export const findService = async (
  configured: string | undefined,
  { serviceFolder, program, ending }: { serviceFolder: string; program: string; ending: AbortSignal },
): Promise<Service> => {
  if (!configured) {
    const localAddress = `http://127.0.0.1:${process.env.PORT || 7230}`
    const running = (await fetchSettings(localAddress, 1000)).settings
    const address = running ? localAddress : await startOwnService(program)
    const settings = running ?? (await fetchSettings(address, 10_000)).settings
    if (!settings) throw new Error(`The service at ${address} doesn't answer.`)
    return { address, settings, cameBack: restartWhenEnded(address, program, ending) }
  }
  const file = join(serviceFolder, 'service.json')
  const lastSettings = readJson<{ settings?: object }>(file)?.settings
  const { settings, problem } = await fetchSettings(configured, lastSettings ? 1000 : 10_000)
  if (settings) await replaceFile(file, JSON.stringify({ address: configured, settings }))
  else if (!lastSettings) throw new Error(`No Velmora service answers at ${configured} (${problem}).`)
  return { address: configured, settings: settings ?? lastSettings!, cameBack: async () => false }
}
