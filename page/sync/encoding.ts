/**
 * The live database drops nulls, empty lists and empty maps, and turns maps with number-like keys into lists. It refuses long
 * keys and those with . $ # [ ] /, deep trees and halves of emojis. All that wouldn't come back unchanged is JSON text under this
 * key.
 */
const TEXT = '%'

type Tree = { [key: string]: unknown }

const PLAIN_KEY = /^[a-z][\w-]{0,60}$/i
const MAX_DEPTH = 8
const HALF_EMOJI = /\p{Surrogate}/u

const asText = (value: unknown): Tree => ({ [TEXT]: JSON.stringify(value) })

const treeOf = (value: unknown, depth = 0): unknown => {
  if (value === null || (typeof value === 'string' && HALF_EMOJI.test(value))) return asText(value)
  if (typeof value !== 'object') return value
  const entries = Object.entries(value)
  if (!entries.length || depth === MAX_DEPTH) return asText(value)
  if (Array.isArray(value)) return value.map(part => treeOf(part, depth + 1))
  const isPlain = ([key, part]: [string, unknown]) => part !== null && PLAIN_KEY.test(key)
  const tree = Object.fromEntries(entries.filter(isPlain).map(([key, part]) => [key, treeOf(part, depth + 1)]))
  const rest = entries.filter(entry => !isPlain(entry))
  return rest.length ? { ...tree, ...asText(Object.fromEntries(rest)) } : tree
}

/** A record in a form that the live database stores. Its own null fields are left out. */
export const toCloud = (record: object): Tree => {
  const plain = Object.entries(JSON.parse(JSON.stringify(record)))
  return treeOf(Object.fromEntries(plain.filter(([, value]) => value !== null))) as Tree
}

/** Reverses `toCloud`. */
export const fromCloud = (tree: unknown): unknown => {
  if (typeof tree !== 'object' || tree === null) return tree
  if (Array.isArray(tree)) return tree.map(fromCloud)
  const { [TEXT]: text, ...parts } = tree as Tree
  const value = Object.fromEntries(Object.entries(parts).map(([key, part]) => [key, fromCloud(part)]))
  if (typeof text !== 'string') return value
  const rest = JSON.parse(text)
  return rest && typeof rest === 'object' && !Array.isArray(rest) ? { ...value, ...rest } : rest
}
