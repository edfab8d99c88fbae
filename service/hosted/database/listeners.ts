import { isLong, rest } from './breath'
import { moveWindow, type Query, type Window } from './query'
import type { Stored } from './records'
import type { Change } from './turns'
import { type Path, type Value, valueIn } from './value'

/** One client's wish to hear of every change at a path, or only of some of its children. */
export interface Listener {
  path: Path
  /** `tag` is the client's own number for the query; it comes with every message about it. */
  query?: Query & { tag: number }
  /** With a query: the children that the client knows of. */
  window: Window
  /** Changes that, and has it counted. */
  know(window: Window): void
  /** What it takes in memory besides. */
  size: number
  send(message: string): void
  /** What the rules looked at when they allowed it. A change there means asking them again. */
  allowedBy: Path[]
  askAgain(): Promise<void>
  /** What it should hear can't be found out, so that its client has to start over. */
  fail(error: unknown): void
}

interface Place {
  children: Map<string, Place>
  listeners: Set<Listener>
}

const newPlace = (): Place => ({ children: new Map(), listeners: new Set() })

/** What stands before and after the data in a message: `d` replaces all at the path, `m` only the parts it names. */
export const around = (action: 'd' | 'm', path: Path, tag?: number): [string, string] => [
  `{"t":"d","d":{"a":"${action}","b":{"p":${JSON.stringify(path.join('/'))},"d":`,
  `${tag === undefined ? '' : `,"t":${tag}`}}}}`,
]

export const news = (action: 'd' | 'm', path: Path, data: unknown, tag?: number): string =>
  around(action, path, tag).join(JSON.stringify(data))

const put = (root: Place, path: Path, listener: Listener) => {
  let place = root
  for (const key of path) {
    if (!place.children.has(key)) place.children.set(key, newPlace())
    place = place.children.get(key)!
  }
  place.listeners.add(listener)
}

const take = (root: Place, path: Path, listener: Listener) => {
  const places = [root]
  for (const key of path) {
    const next = places.at(-1)!.children.get(key)
    if (!next) return
    places.push(next)
  }
  places.at(-1)!.listeners.delete(listener)
  for (let i = places.length - 1; i > 0 && !places[i]!.listeners.size && !places[i]!.children.size; i--)
    places[i - 1]!.children.delete(path[i - 1]!)
}

/** Those above a path, at it and below it. */
function* touching(root: Place, path: Path): Iterable<Listener> {
  let place: Place | undefined = root
  for (const key of path) {
    yield* place.listeners
    place = place.children.get(key)
    if (!place) return
  }
  const below = [place]
  for (const one of below) {
    yield* one.listeners
    below.push(...one.children.values())
  }
}

export const keepListeners = (records: Stored) => {
  const root = newPlace()
  /** Those whose permission hangs on data, at the places of that. */
  const conditional = newPlace()
  const present = new Set<Listener>()

  const add = (listener: Listener) => {
    put(root, listener.path, listener)
    for (const place of listener.allowedBy) put(conditional, place, listener)
    present.add(listener)
  }

  const remove = (listener: Listener) => {
    take(root, listener.path, listener)
    for (const place of listener.allowedBy) take(conditional, place, listener)
    present.delete(listener)
  }

  type Heard = { path: Path; parts: Map<string, Value | null> }

  /** What each place with listeners hears of a write: its own new value under '', or parts of it by their path. */
  const heardOf = (write: Change[]) => {
    const heard = new Map<Place, Heard>()
    const note = (place: Place, path: Path, part: Path, value: Value | null) => {
      if (!place.listeners.size) return
      if (!heard.has(place)) heard.set(place, { path, parts: new Map() })
      heard.get(place)!.parts.set(part.join('/'), value)
    }
    const noteBelow = (place: Place, path: Path, value: Value | null) => {
      note(place, path, [], value)
      for (const [key, child] of place.children) noteBelow(child, [...path, key], valueIn(value, [key]))
    }
    for (const { path, value } of write) {
      let place: Place | undefined = root
      for (let depth = 0; place && depth < path.length; depth++) {
        note(place, path.slice(0, depth), path.slice(depth), value)
        place = place.children.get(path[depth]!)
      }
      if (place) noteBelow(place, path, value)
    }
    return heard
  }

  const tell = async (writes: Change[][]) => {
    const doubtful = new Set(writes.flat().flatMap(({ path }) => [...touching(conditional, path)]))
    for (const listener of doubtful) await listener.askAgain()

    const windows = new Map<Listener, Set<string>>()
    for (const write of writes)
      for (const [place, { path, parts }] of heardOf(write)) {
        let message: string | undefined
        for (const listener of place.listeners) {
          if (listener.query) {
            if (!windows.has(listener)) windows.set(listener, new Set())
            for (const part of parts.keys()) windows.get(listener)!.add(part.split('/', 1)[0]!)
          } else listener.send((message ??= describe(path, parts)))
        }
      }

    for (const [listener, keys] of windows) {
      if (isLong()) await rest()
      // Its client may have gone, or was dropped for not reading: at once, or while this looks.
      if (!present.has(listener)) continue
      try {
        const { path, query, window } = listener
        const whole = keys.has('')
        const moved = await moveWindow(records, path, query!, window, whole ? 'all' : keys)
        if (!present.has(listener)) continue
        listener.know(moved.window)
        if (whole || Object.keys(moved.told).length)
          listener.send(news(whole ? 'd' : 'm', path, moved.told, query!.tag))
      } catch (error) {
        listener.fail(error)
      }
    }
  }

  return { add, remove, tell }
}

const describe = (path: Path, parts: Map<string, Value | null>) => {
  const [[part, value]] = parts as unknown as [[string, Value | null]]
  if (parts.size === 1) return news('d', part ? [...path, part] : path, value)
  return news('m', path, Object.fromEntries(parts))
}
