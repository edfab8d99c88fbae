import { moveWindow, type Query, type Window } from './query'
import type { Stored } from './records'
import type { Change, Lane, Say } from './turns'
import { type Path, type Value, valueIn } from './value'

/** One client's subscription to every change at a path, or only to some of its children. */
export interface Listener {
  path: Path
  query?: Query
  /** The client's own number for the query; it comes with every message about it. */
  tag?: number
  /** With a query: the children that the client knows of. */
  window: Window
  /** Sets `window`, and counts its memory. */
  know(window: Window): void
  /** What the listener takes in memory besides `window`. */
  size: number
  /** The account that it belongs to, or the network of a client that isn't signed in. */
  account: string
  /** The lane of its client, where news is sent before the client's next request is served. */
  lane: Lane
  send(message: string): void
  /** The paths that the access rules read when they allowed it. After a change there, they are checked again. */
  allowedBy: Path[]
  askAgain(): Promise<void>
  /** Called if its news can't be determined: the client then has to reconnect. */
  fail(error: unknown): void
}

/** All listeners with the same path and query. Their news is determined once, when the first of them is told. */
interface View {
  path: Path
  query?: Query
  listeners: Set<Listener>
  /** With a query: the children that the listeners know once they were told of the latest move. */
  window: Window
  move: Move
}

/** Changes that the listeners of a query are told of together. */
interface Move {
  /** The keys of the changed children, complete once `told` is set; '' stands for all. */
  changed: Set<string>
  /** Null: nothing to tell. */
  told?: Promise<{ window: Window; action: 'd' | 'm'; data: string } | null>
}

interface Place<Kept> {
  children: Map<string, Place<Kept>>
  kept: Set<Kept>
}

const newPlace = <Kept>(): Place<Kept> => ({ children: new Map(), kept: new Set() })

/** What comes before and after the data in a message: `d` replaces all at the path, `m` only the parts it names. */
export const around = (action: 'd' | 'm', path: Path, tag?: number): [string, string] => [
  `{"t":"d","d":{"a":"${action}","b":{"p":${JSON.stringify(path.join('/'))},"d":`,
  `${tag === undefined ? '' : `,"t":${tag}`}}}}`,
]

export const news = (action: 'd' | 'm', path: Path, data: unknown, tag?: number): string =>
  around(action, path, tag).join(JSON.stringify(data))

const put = <Kept>(root: Place<Kept>, path: Path, one: Kept) => {
  let place = root
  for (const key of path) {
    if (!place.children.has(key)) place.children.set(key, newPlace())
    place = place.children.get(key)!
  }
  place.kept.add(one)
}

const take = <Kept>(root: Place<Kept>, path: Path, one: Kept) => {
  const places = [root]
  for (const key of path) {
    const next = places.at(-1)!.children.get(key)
    if (!next) return
    places.push(next)
  }
  places.at(-1)!.kept.delete(one)
  for (let i = places.length - 1; i > 0 && !places[i]!.kept.size && !places[i]!.children.size; i--)
    places[i - 1]!.children.delete(path[i - 1]!)
}

/** Everything that is kept above a path, at it and below it. */
function* touching<Kept>(root: Place<Kept>, path: Path): Iterable<Kept> {
  let place: Place<Kept> | undefined = root
  for (const key of path) {
    yield* place.kept
    place = place.children.get(key)
    if (!place) return
  }
  const below = [place]
  for (const one of below) {
    yield* one.kept
    below.push(...one.children.values())
  }
}

const nameOf = ({ path, query }: Pick<Listener, 'path' | 'query'>) => JSON.stringify([path, query])

export const keepListeners = (records: Stored) => {
  const root = newPlace<View>()
  /** Listeners by the paths in their `allowedBy`. */
  const conditional = newPlace<Listener>()
  const views = new Map<string, View>()
  /** The number of listeners of each account. */
  const counts = new Map<string, number>()

  const add = (listener: Listener) => {
    const { path, query, window, account } = listener
    const none: Move = { changed: new Set(), told: Promise.resolve(null) }
    const view = views.get(nameOf(listener)) ?? { path, query, window, listeners: new Set(), move: none }
    views.set(nameOf(listener), view)
    view.listeners.add(listener)
    put(root, path, view)
    for (const place of listener.allowedBy) put(conditional, place, listener)
    counts.set(account, (counts.get(account) ?? 0) + 1)
  }

  const remove = (listener: Listener) => {
    const { path, account } = listener
    const view = views.get(nameOf(listener))
    if (!view?.listeners.delete(listener)) return
    if (!view.listeners.size) {
      views.delete(nameOf(listener))
      take(root, path, view)
    }
    for (const place of listener.allowedBy) take(conditional, place, listener)
    const left = counts.get(account)! - 1
    if (left) counts.set(account, left)
    else counts.delete(account)
  }

  type Heard = { path: Path; parts: Map<string, Value | null> }

  /** What a write changes at each place with listeners: the place's new value under '', or parts of it by their path. */
  const heardOf = (write: Change[]) => {
    const heard = new Map<Place<View>, Heard>()
    const note = (place: Place<View>, path: Path, part: Path, value: Value | null) => {
      if (!place.kept.size) return
      if (!heard.has(place)) heard.set(place, { path, parts: new Map() })
      heard.get(place)!.parts.set(part.join('/'), value)
    }
    const noteBelow = (place: Place<View>, path: Path, value: Value | null) => {
      note(place, path, [], value)
      for (const [key, child] of place.children) noteBelow(child, [...path, key], valueIn(value, [key]))
    }
    for (const { path, value } of write) {
      let place: Place<View> | undefined = root
      for (let depth = 0; place && depth < path.length; depth++) {
        note(place, path.slice(0, depth), path.slice(depth), value)
        place = place.children.get(path[depth]!)
      }
      if (place) noteBelow(place, path, value)
    }
    return heard
  }

  const moveOn = async (view: View, { changed }: Move) => {
    const isWhole = changed.has('')
    const { window, told } = await moveWindow(records, view.path, view.query!, view.window, isWhole ? 'all' : changed)
    view.window = window
    if (!isWhole && !Object.keys(told).length) return null
    return { window, action: isWhole ? ('d' as const) : ('m' as const), data: JSON.stringify(told) }
  }

  const tellMove = async (listener: Listener, view: View, move: Move) => {
    try {
      const told = await (move.told ??= moveOn(view, move))
      if (!told || !view.listeners.has(listener)) return
      listener.know(told.window)
      listener.send(around(told.action, listener.path, listener.tag).join(told.data))
    } catch (error) {
      listener.fail(error)
    }
  }

  /** Puts the news of these writes into the lane of each listener that it concerns. */
  const tell = (writes: Change[][], say: Say) => {
    const doubtful = new Set(writes.flat().flatMap(({ path }) => [...touching(conditional, path)]))
    for (const listener of doubtful) say(listener.lane, listener.askAgain)

    for (const write of writes)
      for (const [place, { path, parts }] of heardOf(write)) {
        let message: string | undefined
        for (const view of place.kept) {
          if (view.query) {
            // A move that no listener was told of yet takes in this change too.
            const isNew = !!view.move.told
            if (isNew) view.move = { changed: new Set() }
            const { move } = view
            for (const part of parts.keys()) move.changed.add(part.split('/', 1)[0]!)
            if (isNew) for (const listener of view.listeners) say(listener.lane, () => tellMove(listener, view, move))
          } else
            for (const listener of view.listeners)
              say(listener.lane, () => {
                // The client may have left meanwhile, or lost its permission.
                if (view.listeners.has(listener)) listener.send((message ??= describe(path, parts)))
              })
        }
      }
  }

  return {
    add,
    remove,
    tell,
    countOf: (account: string) => counts.get(account) ?? 0,
    /** Brings the view of a query up to date before another listener joins, since all of them continue from the same window. */
    async settle(asked: Pick<Listener, 'path' | 'query'>) {
      const view = views.get(nameOf(asked))
      if (view?.query) await (view.move.told ??= moveOn(view, view.move))
    },
  }
}

const describe = (path: Path, parts: Map<string, Value | null>) => {
  const [[part, value]] = parts as unknown as [[string, Value | null]]
  if (parts.size === 1) return news('d', part ? [...path, part] : path, value)
  return news('m', path, Object.fromEntries(parts))
}
