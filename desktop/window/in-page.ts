/* Runs in the page before its own scripts. The function is sent there as text, so it can't use anything from outside. */

import type { TranslatableText } from '../../common/coding'

/** The function that sends a text to the shell. The shell calls `take` with its own messages. */
type DesktopBinding = ((text: string) => void) & { take?: (piece: string) => void }

/** A message from the shell: the answer to a call, or an event for the listeners of `name`. */
export type DesktopMessage =
  { id: number; answer?: unknown; error?: string; words?: TranslatableText } | { name: string; news: unknown }

/** A call from the page to the shell. */
export interface PageCall {
  id: number
  name: string
  given: unknown[]
}

/** Creates the bridges on the page's `window`. `bridges` has null in the place of each function. */
export const putBridges = (bridges: Record<string, object>) => {
  // Frames get no bridges.
  if (window !== top) return
  const page = window as unknown as Record<string, unknown>
  const binding = page.velmoraShell as DesktopBinding
  const pending = new Map<number, { done: (answer: unknown) => void; fail: (error: Error) => void }>()
  const listeners = new Map<string, ((news: unknown) => void)[]>()
  let lastId = 0
  let linePieces: string[] = []

  const receive = (message: DesktopMessage) => {
    if ('name' in message) {
      // If one listener throws, the others still have to get the event.
      for (const listen of listeners.get(message.name) ?? []) queueMicrotask(() => listen(message.news))
      return
    }
    const { id, answer, error, words } = message
    if (error === undefined) pending.get(id)?.done(answer)
    else pending.get(id)?.fail(Object.assign(new Error(error), { words }))
    pending.delete(id)
  }
  /** The shell sends one JSON text a line, cut into pieces. */
  binding.take = piece => {
    const [first, ...lines] = piece.split('\n')
    linePieces.push(first)
    for (const line of lines) {
      const text = linePieces.join('')
      linePieces = [line]
      receive(JSON.parse(text))
    }
  }
  const ask = (name: string, given: unknown[]) =>
    new Promise((done, fail) => {
      pending.set(++lastId, { done, fail })
      binding(JSON.stringify({ id: lastId, name, given } satisfies PageCall))
    })

  for (const [bridge, parts] of Object.entries(bridges)) {
    const members = Object.entries(parts).map(([member, value]) => {
      const name = `${bridge}.${member}`
      const call = (...given: unknown[]) => ask(name, given)
      const listen = (listener: (news: unknown) => void) =>
        void listeners.set(name, [...(listeners.get(name) ?? []), listener])
      return [member, value ?? (/^on[A-Z]/.test(member) ? listen : call)]
    })
    page[bridge] = Object.freeze(Object.fromEntries(members))
  }

  // The shell would close a new window, but people would see it for a moment.
  const goOutside = (address: string) => void ask('leave', [new URL(address, location.href).href])
  window.open = address => {
    if (address) goOutside(`${address}`)
    return null
  }
  const handleClick = (event: MouseEvent) => {
    const link = (event.target as Element).closest?.<HTMLAnchorElement>('a[href]:not([download])')
    const opensNewWindow = link?.target || event.button || event.ctrlKey || event.metaKey || event.shiftKey
    if (!link || !opensNewWindow || event.defaultPrevented) return
    event.preventDefault()
    goOutside(link.href)
  }
  addEventListener('click', handleClick)
  addEventListener('auxclick', handleClick)
  // Disables the browser's own shortcuts, such as those for help, new windows, the history and downloads.
  addEventListener('keydown', event => {
    const { key, ctrlKey, metaKey, shiftKey } = event
    const pressed = `${ctrlKey || metaKey ? 'Ctrl+' : ''}${shiftKey ? 'Shift+' : ''}${key}`
    if (/^(F1|Shift\+Escape|Ctrl\+Shift\+Delete|Ctrl\+(Shift\+)?[nthjuos])$/i.test(pressed)) event.preventDefault()
  })
}
