import type { EngineError } from '../../common/coding'
import { DESKTOP_ORIGIN } from '../../common/desktop'
import type { Page } from './browser'
import { type Called, putBridges, type Said } from './in-page'

/**
 * The objects that the page finds on its `window`, by name. The page calls their functions by messages. Functions named `on…` are
 * called only once, with one listener for all of the page's. Plain values are copied, and must not be null.
 */
export type Bridges = Record<string, object>

type Call = (...given: unknown[]) => unknown

/** In characters: the size of one message to the page (larger ones take longer in total), and the longest single answer. */
const PIECE = 32 * 1024
const MOST = 64 * 1024 * 1024

/** Writes a call of `run` with these arguments as a script for a page. Functions among the arguments become null. */
export const scriptOf = <Given extends unknown[]>(run: (...given: Given) => void, ...given: Given) =>
  `(${run})(${given.map(one => JSON.stringify(one, (_, value) => (typeof value === 'function' ? null : value)))})`

/** Prepares a window for a page of the program. `source` is a script that runs before the page's own. */
export const prepare = ({ send, trySend, on }: Page, source: string) => {
  // Otherwise Alt+Left leads back to the empty first page.
  on('Page.loadEventFired', () => trySend('Page.resetNavigationHistory'))
  return Promise.all([
    send('Page.enable'),
    send('Runtime.enable'),
    send('Runtime.addBinding', { name: 'velmoraShell' }),
    send('Page.addScriptToEvaluateOnNewDocument', { source }),
  ])
}

/** Connects the page to the shell. Only scripts of its main frame can call, and all messages to the page keep their order. */
export const connectBridges = async (page: Page, bridges: Bridges, leave: (address: string) => void) => {
  const { send, on, targetId } = page
  const calls = new Map<string, Call>([['leave', leave as Call]])

  /** The browser's id for the context in which the page's scripts run; 0 while there is none. */
  let caller = 0
  let waiting = ''
  let isTelling = false
  const tell = async (said: Said) => {
    if (!caller) return
    const text = JSON.stringify(said)
    const isTooLong = text.length > MOST && 'id' in said
    waiting += `${isTooLong ? JSON.stringify({ id: said.id, error: 'Isto é grande demais para ser mostrado.' }) : text}\n`
    if (isTelling) return
    isTelling = true
    while (waiting && caller) {
      // An emoji must not be cut in two.
      const length = /[\ud800-\udbff]/.test(waiting[PIECE - 1]) ? PIECE - 1 : PIECE
      const piece = waiting.slice(0, length)
      waiting = waiting.slice(length)
      const functionDeclaration = 'function (piece) { velmoraShell.take(piece) }'
      const call = { functionDeclaration, executionContextId: caller, arguments: [{ value: piece }] }
      // The page may be reloading. It then asks again.
      await send('Runtime.callFunctionOn', call).catch(() => {})
    }
    isTelling = false
  }

  for (const [name, bridge] of Object.entries(bridges)) {
    for (const [part, value] of Object.entries(bridge)) {
      const place = `${name}.${part}`
      if (typeof value !== 'function') continue
      if (/^on[A-Z]/.test(part)) value((news: unknown) => void tell({ name: place, news }))
      else calls.set(place, value)
    }
  }

  on('Runtime.executionContextsCleared', () => {
    caller = 0
    waiting = ''
  })
  on<{ context: { id: number; origin: string; auxData: { isDefault: boolean; frameId: string } } }>(
    'Runtime.executionContextCreated',
    ({ context: { id, origin, auxData } }) => {
      if (auxData.isDefault && auxData.frameId === targetId && origin === DESKTOP_ORIGIN) caller = id
    },
  )
  on<{ executionContextId: number; payload: string }>('Runtime.bindingCalled', async called => {
    if (called.executionContextId !== caller) return
    const { id, name, given }: Called = JSON.parse(called.payload)
    const answer = async () => {
      const call = calls.get(name)
      if (!call) throw new Error(`The program has no ${name}.`)
      return { id, answer: await call(...given) }
    }
    const said = await answer().catch(({ message, words }: EngineError) => ({ id, error: message, words }))
    // The page may have been reloaded meanwhile.
    if (called.executionContextId === caller) void tell(said)
  })

  await prepare(page, scriptOf(putBridges, bridges))
}
