/* Runs in the page before its own scripts. The function is sent there as text, so it can't use anything from outside. */

import type { Words } from '../../common/coding'

/** The function that sends a text to the shell. The shell calls `take` with its own messages. */
type Line = ((text: string) => void) & { take?: (piece: string) => void }

/** A message from the shell: the answer to a call, or an event for the listeners of `name`. */
export type Said = { id: number; answer?: unknown; error?: string; words?: Words } | { name: string; news: unknown }

/** A call from the page to the shell. */
export interface Called {
  id: number
  name: string
  given: unknown[]
}

/** Creates the bridges on the page's `window`. `bridges` has null in the place of each function. */
export const putBridges = (bridges: Record<string, object>) => {
  // Frames get no bridges.
  if (window !== top) return
  const page = window as unknown as Record<string, unknown>
  const tell = page.velmoraShell as Line
  const asked = new Map<number, { done: (answer: unknown) => void; fail: (error: Error) => void }>()
  const listeners = new Map<string, ((news: unknown) => void)[]>()
  let last = 0
  let begun: string[] = []

  const receive = (said: Said) => {
    if ('name' in said) {
      // If one listener throws, the others still have to get the event.
      for (const listen of listeners.get(said.name) ?? []) queueMicrotask(() => listen(said.news))
      return
    }
    const { id, answer, error, words } = said
    if (error === undefined) asked.get(id)?.done(answer)
    else asked.get(id)?.fail(Object.assign(new Error(error), { words }))
    asked.delete(id)
  }
  /** The shell sends one JSON text a line, cut into pieces. */
  tell.take = piece => {
    const [end, ...lines] = piece.split('\n')
    begun.push(end)
    for (const line of lines) {
      const text = begun.join('')
      begun = [line]
      receive(JSON.parse(text))
    }
  }
  const ask = (name: string, given: unknown[]) =>
    new Promise((done, fail) => {
      asked.set(++last, { done, fail })
      tell(JSON.stringify({ id: last, name, given } satisfies Called))
    })

  for (const [bridge, parts] of Object.entries(bridges)) {
    const all = Object.entries(parts).map(([part, fact]) => {
      const name = `${bridge}.${part}`
      const call = (...given: unknown[]) => ask(name, given)
      const listen = (hear: (news: unknown) => void) => void listeners.set(name, [...(listeners.get(name) ?? []), hear])
      return [part, fact ?? (/^on[A-Z]/.test(part) ? listen : call)]
    })
    page[bridge] = Object.freeze(Object.fromEntries(all))
  }

  // The shell would close a new window, but people would see it for a moment.
  const goOutside = (address: string) => void ask('leave', [new URL(address, location.href).href])
  window.open = address => {
    if (address) goOutside(`${address}`)
    return null
  }
  const follow = (event: MouseEvent) => {
    const link = (event.target as Element).closest?.<HTMLAnchorElement>('a[href]:not([download])')
    const isApart = link?.target || event.button || event.ctrlKey || event.metaKey || event.shiftKey
    if (!link || !isApart || event.defaultPrevented) return
    event.preventDefault()
    goOutside(link.href)
  }
  addEventListener('click', follow)
  addEventListener('auxclick', follow)
  // Disables the browser's own shortcuts, such as those for help, new windows, the history and downloads.
  addEventListener('keydown', event => {
    const { key, ctrlKey, metaKey, shiftKey } = event
    const pressed = `${ctrlKey || metaKey ? 'Ctrl+' : ''}${shiftKey ? 'Shift+' : ''}${key}`
    if (/^(F1|Shift\+Escape|Ctrl\+Shift\+Delete|Ctrl\+(Shift\+)?[nthjuos])$/i.test(pressed)) event.preventDefault()
  })
}
