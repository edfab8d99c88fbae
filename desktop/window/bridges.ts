import type { EngineError } from '../../common/coding'
import { DESKTOP_ORIGIN } from '../../common/desktop'
import type { Page } from './browser'
import { type DesktopMessage, type PageCall, putBridges } from './in-page'

/**
 * The objects that the page finds on its `window`, by name. The page calls their functions by messages. Functions named `on…` are
 * called only once, with one listener for all of the page's. Plain values are copied, and must not be null.
 */
export type Bridges = Record<string, object>

type Call = (...given: unknown[]) => unknown

/** In characters: the pieces in which messages go to the page (larger ones take longer in total), and the longest answer. */
const PIECE_CHARS = 32 * 1024
const MAX_ANSWER_CHARS = 64 * 1024 * 1024

/** Writes a call of `run` with these arguments as a script for a page. Functions among the arguments become null. */
export const scriptOf = <Given extends unknown[]>(run: (...given: Given) => void, ...args: Given) =>
  `(${run})(${args.map(argument => JSON.stringify(argument, (_, value) => (typeof value === 'function' ? null : value)))})`

/** Prepares a window for a page of the program. `source` is a script that runs before the page's own. */
export const preparePage = ({ send, trySend, on }: Page, source: string) => {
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
export const connectBridges = async (page: Page, bridges: Bridges, openOutside: (address: string) => void) => {
  const { send, on, targetId } = page
  const calls = new Map<string, Call>([['leave', openOutside as Call]])

  /** The browser's id for the context in which the page's scripts run; 0 while there is none. */
  let contextId = 0
  let unsent = ''
  let isSending = false
  const sendMessage = async (message: DesktopMessage) => {
    if (!contextId) return
    const text = JSON.stringify(message)
    const isTooLong = text.length > MAX_ANSWER_CHARS && 'id' in message
    unsent += `${isTooLong ? JSON.stringify({ id: message.id, error: 'Isto é grande demais para ser mostrado.' }) : text}\n`
    if (isSending) return
    isSending = true
    while (unsent && contextId) {
      // An emoji must not be cut in two.
      const length = /[\ud800-\udbff]/.test(unsent[PIECE_CHARS - 1]) ? PIECE_CHARS - 1 : PIECE_CHARS
      const piece = unsent.slice(0, length)
      unsent = unsent.slice(length)
      const functionDeclaration = 'function (piece) { velmoraShell.take(piece) }'
      const command = { functionDeclaration, executionContextId: contextId, arguments: [{ value: piece }] }
      // The page may be reloading. It then asks again.
      await send('Runtime.callFunctionOn', command).catch(() => {})
    }
    isSending = false
  }

  for (const [name, bridge] of Object.entries(bridges)) {
    for (const [member, value] of Object.entries(bridge)) {
      const fullName = `${name}.${member}`
      if (typeof value !== 'function') continue
      if (/^on[A-Z]/.test(member)) value((news: unknown) => void sendMessage({ name: fullName, news }))
      else calls.set(fullName, value)
    }
  }

  on('Runtime.executionContextsCleared', () => {
    contextId = 0
    unsent = ''
  })
  on<{ context: { id: number; origin: string; auxData: { isDefault: boolean; frameId: string } } }>(
    'Runtime.executionContextCreated',
    ({ context: { id, origin, auxData } }) => {
      if (auxData.isDefault && auxData.frameId === targetId && origin === DESKTOP_ORIGIN) contextId = id
    },
  )
  on<{ executionContextId: number; payload: string }>('Runtime.bindingCalled', async event => {
    if (event.executionContextId !== contextId) return
    const { id, name, given }: PageCall = JSON.parse(event.payload)
    const run = async () => {
      const call = calls.get(name)
      if (!call) throw new Error(`The program has no ${name}.`)
      return { id, answer: await call(...given) }
    }
    const reply = await run().catch(({ message, words }: EngineError) => ({ id, error: message, words }))
    // The page may have been reloaded meanwhile.
    if (event.executionContextId === contextId) void sendMessage(reply)
  })

  await preparePage(page, scriptOf(putBridges, bridges))
}
