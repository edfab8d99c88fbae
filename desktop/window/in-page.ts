/* What runs in the program's page before the page's own scripts. It travels there as text, so that nothing outside stands in it. */

import type { Words } from '../../common/coding'

/** The browser's line to the shell, which takes one text; `take` gets all that the shell says. */
type Line = ((text: string) => void) & { take?: (piece: string) => void }

/** What the shell says: an answer to a call, or a notice for those who listen to `name`. */
export type Said = { id: number; answer?: unknown; error?: string; words?: Words } | { name: string; news: unknown }

/** What the page says. */
export interface Called {
  id: number
  name: string
  given: unknown[]
}

/** Puts the bridges on the page's window, of which it is told the plain values. */
export const putBridges = (bridges: Record<string, object>) => {
  // A frame has no part in them.
  if (window !== top) return
  const page = window as unknown as Record<string, unknown>
  const tell = page.velmoraShell as Line
  const asked = new Map<number, { done: (answer: unknown) => void; fail: (error: Error) => void }>()
  const listeners = new Map<string, ((news: unknown) => void)[]>()
  let last = 0
  let begun: string[] = []

  const receive = (said: Said) => {
    if ('name' in said) {
      // What a listener throws must not take the others' news along.
      for (const listen of listeners.get(said.name) ?? []) queueMicrotask(() => listen(said.news))
      return
    }
    const { id, answer, error, words } = said
    if (error === undefined) asked.get(id)?.done(answer)
    else asked.get(id)?.fail(Object.assign(new Error(error), { words }))
    asked.delete(id)
  }
  /** The shell sends one JSON text a line, in pieces. */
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

  // The shell refuses every new window, but people would see it for a moment. Here they don't.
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
  // The browser's own help, windows, history, downloads and so on: the page gets their keys first.
  addEventListener('keydown', event => {
    const { key, ctrlKey, metaKey, shiftKey } = event
    const pressed = `${ctrlKey || metaKey ? 'Ctrl+' : ''}${shiftKey ? 'Shift+' : ''}${key}`
    if (/^(F1|Shift\+Escape|Ctrl\+Shift\+Delete|Ctrl\+(Shift\+)?[nthjuos])$/i.test(pressed)) event.preventDefault()
  })
}
