import { join } from 'node:path'
import { readJson, replaceFile } from './files'
import { keepUp, startOwn } from './own-service'

/** The service that the page talks to, with the settings that this service gives to every page. */
export interface Service {
  address: string
  settings: object
  /** Whether the service has ended since that time (`Date.now()`) and runs again. Waits for a restart. */
  cameBack(since: number): Promise<boolean>
}

/** Fetches a service's settings. Resolves to a `problem` if it doesn't answer. */
const ask = async (address: string, patience: number): Promise<{ settings?: object; problem?: string }> => {
  try {
    const answer = await fetch(`${address}/settings.json`, { signal: AbortSignal.timeout(patience) })
    return answer.ok ? { settings: await answer.json() } : { problem: `status ${answer.status}` }
  } catch (error) {
    // The cause is more specific, for example that this computer doesn't trust a certificate.
    const { message, cause } = error as Error & { cause?: NodeJS.ErrnoException }
    return { problem: cause?.code ?? cause?.message ?? message }
  }
}

/** The address in `VELMORA_SERVICE`; undefined for this machine's own service. */
export const namedService = () => {
  const named = process.env.VELMORA_SERVICE?.replace(/\/+$/, '')
  if (!named) return undefined
  if (!/^https?:\/\/[^/]/.test(named)) throw new Error(`VELMORA_SERVICE takes a web address. It is "${named}".`)
  return named
}

/**
 * Finds the named service, or else this machine's, which is started if it doesn't run. If a named one can't be reached, its
 * latest settings are used, so that the page can show what is stored on this device.
 */
export const findService = async (
  named: string | undefined,
  { home, program, ending }: { home: string; program: string; ending: AbortSignal },
): Promise<Service> => {
  if (!named) {
    const usual = `http://127.0.0.1:${process.env.PORT || 7230}`
    const running = (await ask(usual, 1000)).settings
    const address = running ? usual : await startOwn(program)
    const settings = running ?? (await ask(address, 10_000)).settings
    if (!settings) throw new Error(`The service at ${address} doesn't answer.`)
    return { address, settings, cameBack: keepUp(address, program, ending) }
  }
  const file = join(home, 'service.json')
  const last = readJson<{ settings?: object }>(file)?.settings
  const { settings, problem } = await ask(named, last ? 1000 : 10_000)
  if (settings) await replaceFile(file, JSON.stringify({ address: named, settings }))
  else if (!last) throw new Error(`No Velmora service answers at ${named} (${problem}).`)
  return { address: named, settings: settings ?? last!, cameBack: async () => false }
}
