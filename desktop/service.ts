import { join } from 'node:path'
import { readJson, replaceFile } from './files'
import { keepUp, startOwn } from './own-service'

/** The service that the page talks with, and what its deployment tells a page. */
export interface Service {
  address: string
  settings: object
  /** Whether it has ended since then, and is there again. It waits for that. */
  cameBack(since: number): Promise<boolean>
}

/** What a service tells, or why there is none. */
const ask = async (address: string, patience: number): Promise<{ settings?: object; problem?: string }> => {
  try {
    const answer = await fetch(`${address}/settings.json`, { signal: AbortSignal.timeout(patience) })
    return answer.ok ? { settings: await answer.json() } : { problem: `status ${answer.status}` }
  } catch (error) {
    // The cause names what has to be mended, such as a certificate that this computer doesn't trust.
    const { message, cause } = error as Error & { cause?: NodeJS.ErrnoException }
    return { problem: cause?.code ?? cause?.message ?? message }
  }
}

/** The address that `VELMORA_SERVICE` names. Without one it is this machine's own service. */
export const namedService = () => {
  const named = process.env.VELMORA_SERVICE?.replace(/\/+$/, '')
  if (!named) return undefined
  if (!/^https?:\/\/[^/]/.test(named)) throw new Error(`VELMORA_SERVICE takes a web address. It is "${named}".`)
  return named
}

/**
 * Finds a named service, or else this machine's, which is started where none runs. A named one may be out of reach: what it
 * told last time holds then, and the page shows what this device has.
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
