import { isRecord } from '../../../common/record'
import { type Auth, type Expression, parseExpression, type Scope, type Side } from './expression'
import type { Shape } from './tree'
import { isMap, type Path, type Value } from './value'

/** The rules of one place and of those below it. */
interface RuleNode {
  '.read'?: Expression
  '.write'?: Expression
  '.validate'?: Expression
  children: Map<string, RuleNode>
  /** For every key without rules of its own. */
  wildcard?: { name: string; place: RuleNode }
}

export type ReadShape = (side: Side, path: Path) => Promise<Shape>

const parseRuleNode = (source: unknown, where: string, wildcards: string[]): RuleNode => {
  const wrong = (problem: string): never => {
    throw new Error(`Access rules, ${where}: ${problem}`)
  }
  if (!isRecord(source)) return wrong('an object expected')
  const place: RuleNode = { children: new Map() }
  for (const [key, rule] of Object.entries(source)) {
    if (key === '.read' || key === '.write' || key === '.validate') {
      if (typeof rule !== 'string' && typeof rule !== 'boolean') return wrong(`${key} must be true, false or text`)
      try {
        place[key] = parseExpression(String(rule), wildcards, key !== '.read')
      } catch (error) {
        return wrong(`${key}: ${(error as Error).message}`)
      }
    } else if (key === '.indexOn') {
      // Only a hint for the hosted database: here, queries can sort by any value.
      if (![rule].flat().every(index => typeof index === 'string'))
        return wrong('.indexOn must be text or a list of it')
    } else if (key.startsWith('$')) {
      if (place.wildcard) return wrong(`a second wildcard, ${key}`)
      if (wildcards.includes(key)) return wrong(`${key} is the name of a wildcard above`)
      place.wildcard = { name: key, place: parseRuleNode(rule, `${where}/${key}`, [...wildcards, key]) }
    } else if (/[.#[\]/]/.test(key)) return wrong(`"${key}" is neither a rule nor a key`)
    else place.children.set(key, parseRuleNode(rule, `${where}/${key}`, wildcards))
  }
  return place
}

type RuleMatch = { place: RuleNode; at: Path; wildcards: Record<string, string> }

const matchChild = ({ place, at, wildcards }: RuleMatch, key: string): RuleMatch | null => {
  const own = place.children.get(key)
  if (own) return { place: own, at: [...at, key], wildcards }
  if (!place.wildcard) return null
  const { name, place: any } = place.wildcard
  return { place: any, at: [...at, key], wildcards: { ...wildcards, [name]: key } }
}

/** Reads a rules file in the hosted database's own format. */
export const parseRules = (file: unknown) => {
  const root = parseRuleNode((file as { rules?: unknown } | null)?.rules, 'rules', [])

  const alongPath = (path: Path): RuleMatch[] => {
    const matches: RuleMatch[] = [{ place: root, at: [], wildcards: {} }]
    for (const key of path) {
      const next = matchChild(matches.at(-1)!, key)
      if (!next) break
      matches.push(next)
    }
    return matches
  }

  /** Evaluates a rule. Rules are synchronous: when one needs data that isn't loaded yet, it starts again once it is. */
  const holds = async (
    rule: Expression,
    match: RuleMatch,
    auth: Auth,
    now: number,
    look: ReadShape,
  ): Promise<boolean> => {
    const loaded = new Map<string, Shape>()
    for (;;) {
      let missing: [string, Side, Path] | undefined
      const scope: Scope = {
        auth,
        now,
        at: match.at,
        wildcards: match.wildcards,
        look(side, path) {
          const name = `${side}:${path.join('/')}`
          if (!loaded.has(name)) {
            missing = [name, side, path]
            throw missing
          }
          return loaded.get(name)!
        },
      }
      try {
        return rule(scope) === true
      } catch {
        // A rule that makes no sense for the data grants nothing.
        if (!missing) return false
      }
      const [name, side, path] = missing
      loaded.set(name, await look(side, path))
    }
  }

  const grants = async (kind: '.read' | '.write', auth: Auth, path: Path, now: number, look: ReadShape) => {
    for (const match of alongPath(path)) {
      const rule = match.place[kind]
      if (rule && (await holds(rule, match, auth, now, look))) return true
    }
    return false
  }

  const isValid = async (
    match: RuleMatch,
    value: Value | null,
    auth: Auth,
    now: number,
    look: ReadShape,
  ): Promise<boolean> => {
    const rule = match.place['.validate']
    if (rule && !(await holds(rule, match, auth, now, look))) return false
    if (isMap(value) && (match.place.children.size || match.place.wildcard))
      for (const [key, part] of Object.entries(value)) {
        const next = matchChild(match, key)
        if (next && !(await isValid(next, part, auth, now, look))) return false
      }
    return true
  }

  return {
    /** False when no rule can allow a write there, whatever is written and whatever the tree holds. */
    mightWrite: (auth: Auth, path: Path, now: number) =>
      grants('.write', auth, path, now, () => Promise.reject()).catch(() => true),
    mayRead: (auth: Auth, path: Path, now: number, look: ReadShape) => grants('.read', auth, path, now, look),
    async mayWrite(auth: Auth, changes: { path: Path; value: Value | null }[], now: number, look: ReadShape) {
      for (const { path, value } of changes) {
        if (!(await grants('.write', auth, path, now, look))) return false
        // Deleting needs no valid data. Anything else must leave valid data above it too.
        if (value === null) continue
        for (const match of alongPath(path)) {
          const whole = match.at.length === path.length ? value : null
          if (!(await isValid(match, whole, auth, now, look))) return false
        }
      }
      return true
    },
  }
}

export type Rules = ReturnType<typeof parseRules>
