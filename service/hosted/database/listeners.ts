import { type Query, type QueryWindow, updateQueryWindow } from './query'
import type { StoredRecords } from './records'
import type { AddToOutbox, Change, ClientQueue } from './scheduler'
import { type Path, type Value, valueIn } from './value'

/** One client's subscription to every change at a path, or only to some of its children. */
export interface Listener {
  path: Path
  query?: Query
  /** The client's own number for the query; it comes with every message about it. */
  tag?: number
  /** With a query: the children that the client knows of. */
  window: QueryWindow
  /** Sets `window`, and counts its memory. */
  setWindow(window: QueryWindow): void
  /** What the listener takes in memory besides `window`. */
  size: number
  /** The account that it belongs to, or the network of a client that isn't signed in. */
  account: string
  /** The queue of its client, which gets its news before its next request is served. */
  queue: ClientQueue
  send(message: string): void
  /** The paths that the access rules read when they allowed it. After a change there, they are checked again. */
  accessPaths: Path[]
  recheckAccess(): Promise<void>
  /** Called if its news can't be determined: the client then has to reconnect. */
  fail(error: unknown): void
}

/** All listeners with the same path and query. Their news is determined once, when the first of them is told. */
interface ListenerGroup {
  path: Path
  query?: Query
  listeners: Set<Listener>
  /** With a query: the children that the listeners know once they have been told of `update`. */
  window: QueryWindow
  update: PendingUpdate
}

/** Changes that the listeners of a query are told of together. */
interface PendingUpdate {
  /** The keys of the changed children, complete once `told` is set; '' stands for all. */
  changed: Set<string>
  /** Null: nothing to tell. */
  told?: Promise<{ window: QueryWindow; action: 'd' | 'm'; data: string } | null>
}

interface PathNode<Kept> {
  children: Map<string, PathNode<Kept>>
  items: Set<Kept>
}

const newNode = <Kept>(): PathNode<Kept> => ({ children: new Map(), items: new Set() })

/** What comes before and after the data in a message: `d` replaces all at the path, `m` only the parts it names. */
export const eventEnvelope = (action: 'd' | 'm', path: Path, tag?: number): [string, string] => [
  `{"t":"d","d":{"a":"${action}","b":{"p":${JSON.stringify(path.join('/'))},"d":`,
  `${tag === undefined ? '' : `,"t":${tag}`}}}}`,
]

export const changeEvent = (action: 'd' | 'm', path: Path, data: unknown, tag?: number): string =>
  eventEnvelope(action, path, tag).join(JSON.stringify(data))

const addAt = <Kept>(root: PathNode<Kept>, path: Path, item: Kept) => {
  let node = root
  for (const key of path) {
    if (!node.children.has(key)) node.children.set(key, newNode())
    node = node.children.get(key)!
  }
  node.items.add(item)
}

const removeAt = <Kept>(root: PathNode<Kept>, path: Path, item: Kept) => {
  const nodes = [root]
  for (const key of path) {
    const next = nodes.at(-1)!.children.get(key)
    if (!next) return
    nodes.push(next)
  }
  nodes.at(-1)!.items.delete(item)
  for (let i = nodes.length - 1; i > 0 && !nodes[i]!.items.size && !nodes[i]!.children.size; i--)
    nodes[i - 1]!.children.delete(path[i - 1]!)
}

/** Everything that is kept above a path, at it and below it. */
function* itemsOverlapping<Kept>(root: PathNode<Kept>, path: Path): Iterable<Kept> {
  let node: PathNode<Kept> | undefined = root
  for (const key of path) {
    yield* node.items
    node = node.children.get(key)
    if (!node) return
  }
  const below = [node]
  for (const descendant of below) {
    yield* descendant.items
    below.push(...descendant.children.values())
  }
}

const nameOf = ({ path, query }: Pick<Listener, 'path' | 'query'>) => JSON.stringify([path, query])

export const keepListeners = (records: StoredRecords) => {
  const root = newNode<ListenerGroup>()
  /** Listeners by the paths in their `accessPaths`. */
  const byAccessPath = newNode<Listener>()
  const groups = new Map<string, ListenerGroup>()
  /** The number of listeners of each account. */
  const counts = new Map<string, number>()

  const add = (listener: Listener) => {
    const { path, query, window, account } = listener
    const none: PendingUpdate = { changed: new Set(), told: Promise.resolve(null) }
    const group = groups.get(nameOf(listener)) ?? { path, query, window, listeners: new Set(), update: none }
    groups.set(nameOf(listener), group)
    group.listeners.add(listener)
    addAt(root, path, group)
    for (const accessPath of listener.accessPaths) addAt(byAccessPath, accessPath, listener)
    counts.set(account, (counts.get(account) ?? 0) + 1)
  }

  const remove = (listener: Listener) => {
    const { path, account } = listener
    const group = groups.get(nameOf(listener))
    if (!group?.listeners.delete(listener)) return
    if (!group.listeners.size) {
      groups.delete(nameOf(listener))
      removeAt(root, path, group)
    }
    for (const accessPath of listener.accessPaths) removeAt(byAccessPath, accessPath, listener)
    const count = counts.get(account)! - 1
    if (count) counts.set(account, count)
    else counts.delete(account)
  }

  type NodeChanges = { path: Path; parts: Map<string, Value | null> }

  /** What a write changes at each place with listeners: the place's new value under '', or parts of it by their path. */
  const changesByNode = (write: Change[]) => {
    const changes = new Map<PathNode<ListenerGroup>, NodeChanges>()
    const note = (node: PathNode<ListenerGroup>, path: Path, part: Path, value: Value | null) => {
      if (!node.items.size) return
      if (!changes.has(node)) changes.set(node, { path, parts: new Map() })
      changes.get(node)!.parts.set(part.join('/'), value)
    }
    const noteBelow = (node: PathNode<ListenerGroup>, path: Path, value: Value | null) => {
      note(node, path, [], value)
      for (const [key, child] of node.children) noteBelow(child, [...path, key], valueIn(value, [key]))
    }
    for (const { path, value } of write) {
      let node: PathNode<ListenerGroup> | undefined = root
      for (let depth = 0; node && depth < path.length; depth++) {
        note(node, path.slice(0, depth), path.slice(depth), value)
        node = node.children.get(path[depth]!)
      }
      if (node) noteBelow(node, path, value)
    }
    return changes
  }

  const updateGroup = async (group: ListenerGroup, { changed }: PendingUpdate) => {
    const isWhole = changed.has('')
    const { window, told } = await updateQueryWindow(
      records,
      group.path,
      group.query!,
      group.window,
      isWhole ? 'all' : changed,
    )
    group.window = window
    if (!isWhole && !Object.keys(told).length) return null
    return { window, action: isWhole ? ('d' as const) : ('m' as const), data: JSON.stringify(told) }
  }

  const sendUpdate = async (listener: Listener, group: ListenerGroup, update: PendingUpdate) => {
    try {
      const news = await (update.told ??= updateGroup(group, update))
      if (!news || !group.listeners.has(listener)) return
      listener.setWindow(news.window)
      listener.send(eventEnvelope(news.action, listener.path, listener.tag).join(news.data))
    } catch (error) {
      listener.fail(error)
    }
  }

  /** Puts the news of these writes into the outbox of each client that listens there. */
  const tell = (writes: Change[][], addToOutbox: AddToOutbox) => {
    const doubtful = new Set(writes.flat().flatMap(({ path }) => [...itemsOverlapping(byAccessPath, path)]))
    for (const listener of doubtful) addToOutbox(listener.queue, listener.recheckAccess)

    for (const write of writes)
      for (const [node, { path, parts }] of changesByNode(write)) {
        let message: string | undefined
        for (const group of node.items) {
          if (group.query) {
            // An update that no listener was told of yet takes in this change too.
            const isNew = !!group.update.told
            if (isNew) group.update = { changed: new Set() }
            const { update } = group
            for (const part of parts.keys()) update.changed.add(part.split('/', 1)[0]!)
            if (isNew)
              for (const listener of group.listeners)
                addToOutbox(listener.queue, () => sendUpdate(listener, group, update))
          } else
            for (const listener of group.listeners)
              addToOutbox(listener.queue, () => {
                // The client may have left meanwhile, or lost its permission.
                if (group.listeners.has(listener)) listener.send((message ??= eventFor(path, parts)))
              })
        }
      }
  }

  return {
    add,
    remove,
    tell,
    countOf: (account: string) => counts.get(account) ?? 0,
    /** Brings a query's group up to date before another listener joins, since all of them continue from the same window. */
    async settle(asked: Pick<Listener, 'path' | 'query'>) {
      const group = groups.get(nameOf(asked))
      if (group?.query) await (group.update.told ??= updateGroup(group, group.update))
    },
  }
}

const eventFor = (path: Path, parts: Map<string, Value | null>) => {
  const [[part, value]] = parts as unknown as [[string, Value | null]]
  if (parts.size === 1) return changeEvent('d', part ? [...path, part] : path, value)
  return changeEvent('m', path, Object.fromEntries(parts))
}
