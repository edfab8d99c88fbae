import { RE2JS } from 're2js'
import { MAP, type Shape } from './tree'
import type { Path } from './value'

/** Who asks, as the rules see it; null for somebody who is not signed in. */
export type Auth = { uid: string; token: Record<string, unknown> } | null

/** What the names in a rule stand for while it is evaluated. */
export interface Scope {
  auth: Auth
  now: number
  /** What the wildcards of the rule's place matched, "$uid" and the like. */
  wildcards: Record<string, string>
  at: Path
  look(side: Side, path: Path): Shape
}

/** The tree before a write, or as it would be after it. */
export type Side = 'old' | 'new'

/** Evaluates a rule. It throws where the rule makes no sense for the data, and such a rule grants nothing. */
export type Expression = (scope: Scope) => unknown

class Snapshot {
  constructor(
    readonly side: Side,
    readonly path: Path,
  ) {}
}

const text = (value: unknown): string => {
  if (typeof value !== 'string') throw new TypeError('text expected')
  return value
}

const asBoolean = (value: unknown): boolean => {
  if (typeof value !== 'boolean') throw new TypeError('true or false expected')
  return value
}

const below = ({ side, path }: Snapshot, place: unknown) =>
  new Snapshot(side, [...path, ...text(place).split('/').filter(Boolean)])

type Method<T> = [fewest: number, most: number, run: (on: T, args: unknown[], look: (at: Snapshot) => Shape) => unknown]

const snapshotMethods: Record<string, Method<Snapshot>> = {
  // Maps are never equal to anything, not even to themselves.
  val: [0, 0, (at, _, look) => (look(at) === MAP ? {} : look(at))],
  exists: [0, 0, (at, _, look) => look(at) !== null],
  isString: [0, 0, (at, _, look) => typeof look(at) === 'string'],
  isNumber: [0, 0, (at, _, look) => typeof look(at) === 'number'],
  isBoolean: [0, 0, (at, _, look) => typeof look(at) === 'boolean'],
  getPriority: [0, 0, () => null],
  child: [1, 1, (at, [place]) => below(at, place)],
  hasChild: [1, 1, (at, [place], look) => look(below(at, place)) !== null],
  hasChildren: [
    0,
    1,
    (at, [keys], look) =>
      keys === undefined ? look(at) === MAP : (keys as unknown[]).every(key => look(below(at, key)) !== null),
  ],
  parent: [
    0,
    0,
    ({ side, path }) => {
      if (!path.length) throw new TypeError('the root has no parent')
      return new Snapshot(side, path.slice(0, -1))
    },
  ],
}

const textMethods: Record<string, Method<string>> = {
  contains: [1, 1, (on, [part]) => on.includes(text(part))],
  beginsWith: [1, 1, (on, [part]) => on.startsWith(text(part))],
  endsWith: [1, 1, (on, [part]) => on.endsWith(text(part))],
  replace: [2, 2, (on, [part, by]) => on.replaceAll(text(part), () => text(by))],
  toLowerCase: [0, 0, on => on.toLowerCase()],
  toUpperCase: [0, 0, on => on.toUpperCase()],
  matches: [1, 1, (on, [pattern]) => (pattern as RE2JS).matcher(on).find()],
}

const comparison = (compare: (a: string | number, b: string | number) => boolean) => (a: unknown, b: unknown) => {
  if (typeof a !== typeof b || (typeof a !== 'number' && typeof a !== 'string'))
    throw new TypeError('only two numbers or two texts have an order')
  return compare(a, b as typeof a)
}

const arithmetic = (count: (a: number, b: number) => number) => (a: unknown, b: unknown) => {
  if (typeof a !== 'number' || typeof b !== 'number') throw new TypeError('number expected')
  return count(a, b)
}

const added = (a: unknown, b: unknown) =>
  typeof a === 'string' || typeof b === 'string' ? `${a}${b}` : arithmetic((x, y) => x + y)(a, b)

/** By precedence, the lowest first. Within a level, the first match counts, so <= has to come before <. */
const operators: Record<string, (a: unknown, b: unknown) => unknown>[] = [
  { '===': (a, b) => a === b, '!==': (a, b) => a !== b, '==': (a, b) => a === b, '!=': (a, b) => a !== b },
  {
    '<=': comparison((a, b) => a <= b),
    '>=': comparison((a, b) => a >= b),
    '<': comparison((a, b) => a < b),
    '>': comparison((a, b) => a > b),
  },
  { '+': added, '-': arithmetic((a, b) => a - b) },
  { '*': arithmetic((a, b) => a * b), '/': arithmetic((a, b) => a / b), '%': arithmetic((a, b) => a % b) },
]

const variables: Record<string, Expression> = {
  auth: ({ auth }) => auth,
  now: ({ now }) => now,
  root: () => new Snapshot('old', []),
  data: ({ at }) => new Snapshot('old', at),
  newData: ({ at }) => new Snapshot('new', at),
}

/** Parses a rule. `wildcards` are the names that its place defines, such as $uid. An error names the character. */
export const parseExpression = (source: string, wildcards: string[], writing: boolean): Expression => {
  let at = 0
  const wrong = (problem: string): never => {
    throw new SyntaxError(`${problem} at character ${at + 1} of "${source}"`)
  }
  const match = (pattern: RegExp): RegExpExecArray | null => {
    pattern.lastIndex = at
    const found = pattern.exec(source)
    if (found) at += found[0].length
    return found
  }
  const take = (token: string): boolean => {
    match(/\s+/y)
    if (!source.startsWith(token, at)) return false
    at += token.length
    return true
  }
  const expect = (token: string) => take(token) || wrong(`"${token}" expected`)

  const choice = (): Expression => {
    const test = either()
    if (!take('?')) return test
    const yes = choice()
    expect(':')
    const no = choice()
    return scope => (asBoolean(test(scope)) ? yes(scope) : no(scope))
  }
  const either = (): Expression => {
    const left = both()
    if (!take('||')) return left
    const right = either()
    return scope => asBoolean(left(scope)) || asBoolean(right(scope))
  }
  const both = (): Expression => {
    const left = combined(0)
    if (!take('&&')) return left
    const right = both()
    return scope => asBoolean(left(scope)) && asBoolean(right(scope))
  }
  const combined = (level: number): Expression => {
    const tokens = operators[level]
    if (!tokens) return unary()
    let whole = combined(level + 1)
    for (;;) {
      const token = Object.keys(tokens).find(take)
      if (!token) return whole
      const left = whole
      const right = combined(level + 1)
      whole = scope => tokens[token]!(left(scope), right(scope))
    }
  }
  const unary = (): Expression => {
    if (take('!')) {
      const value = unary()
      return scope => !asBoolean(value(scope))
    }
    if (take('-')) {
      const value = unary()
      return scope => arithmetic((a, b) => a - b)(0, value(scope))
    }
    return member(single())
  }
  const list = (end: string): Expression[] => {
    const items: Expression[] = []
    if (take(end)) return items
    do items.push(choice())
    while (take(','))
    expect(end)
    return items
  }
  const single = (): Expression => {
    if (take('(')) {
      const inner = choice()
      expect(')')
      return inner
    }
    if (take('[')) {
      const items = list(']')
      return scope => items.map(item => item(scope))
    }
    const quoted = match(/'((?:[^'\\]|\\.)*)'|"((?:[^"\\]|\\.)*)"/y)
    if (quoted) {
      const value = (quoted[1] ?? quoted[2]!).replace(/\\(.)/g, '$1')
      return () => value
    }
    const number = match(/\d+(\.\d+)?([eE][+-]?\d+)?/y)
    if (number) return () => Number(number[0])
    const pattern = match(/\/((?:[^/\\]|\\.)+)\/(i?)/y)
    if (pattern) {
      // Not JavaScript's own regular expressions: some take for ever on a text that is made for it.
      const regex = RE2JS.compile(pattern[1]!.replaceAll('\\/', '/'), pattern[2] ? RE2JS.CASE_INSENSITIVE : 0)
      return () => regex
    }
    const name = match(/[$A-Za-z_][\w$]*/y)?.[0]
    if (name === undefined) return wrong('a value expected')
    if (name === 'true' || name === 'false') return () => name === 'true'
    if (name === 'null') return () => null
    if (wildcards.includes(name)) return scope => scope.wildcards[name]
    if (!Object.hasOwn(variables, name) || (name === 'newData' && !writing)) return wrong(`unknown name "${name}"`)
    return variables[name]!
  }
  const member = (on: Expression): Expression => {
    if (take('[')) {
      const key = choice()
      expect(']')
      return member(scope => property(on(scope), text(key(scope))))
    }
    if (!take('.')) return on
    match(/\s+/y)
    const name = match(/[A-Za-z_]\w*/y)?.[0] ?? wrong('a name expected')
    if (!take('(')) return member(scope => property(on(scope), name))
    const args = list(')')
    const methods = [snapshotMethods, textMethods].flatMap(table => (Object.hasOwn(table, name) ? [table[name]!] : []))
    if (!methods.length) return wrong(`unknown method "${name}"`)
    if (!methods.some(([fewest, most]) => args.length >= fewest && args.length <= most))
      return wrong(`wrong number of values for "${name}"`)
    return member(scope =>
      call(
        on(scope),
        name,
        args.map(arg => arg(scope)),
        scope,
      ),
    )
  }

  const whole = choice()
  match(/\s+/y)
  return at === source.length ? whole : wrong('an operator expected')
}

const property = (on: unknown, name: string): unknown => {
  if (typeof on === 'string' && name === 'length') return on.length
  if (on === null) return null
  if (typeof on !== 'object' || on instanceof Snapshot) throw new TypeError(`no "${name}" here`)
  return Object.hasOwn(on, name) ? ((on as Record<string, unknown>)[name] ?? null) : null
}

const call = (on: unknown, name: string, args: unknown[], scope: Scope): unknown => {
  const look = (place: Snapshot) => scope.look(place.side, place.path)
  if (on instanceof Snapshot && Object.hasOwn(snapshotMethods, name)) return snapshotMethods[name]![2](on, args, look)
  if (typeof on === 'string' && Object.hasOwn(textMethods, name)) return textMethods[name]![2](on, args, look)
  throw new TypeError(`no "${name}" here`)
}
