/**
 * The live database keeps no nulls, no empty lists and no empty maps, and makes lists of maps with number-like keys. Keys
 * with . $ # [ ] / it refuses, as it does long ones, deep trees and half emojis. Whatever would not come back as it was
 * stands under this key as JSON text, beside what can stand as it is.
 */
const TEXT = '%'

type Tree = { [key: string]: unknown }

const PLAIN_KEY = /^[a-z][\w-]{0,60}$/i
const DEEPEST = 8
const HALF_EMOJI = /\p{Surrogate}/u

const asText = (value: unknown): Tree => ({ [TEXT]: JSON.stringify(value) })

const treeOf = (value: unknown, depth = 0): unknown => {
  if (value === null || (typeof value === 'string' && HALF_EMOJI.test(value))) return asText(value)
  if (typeof value !== 'object') return value
  const entries = Object.entries(value)
  if (!entries.length || depth === DEEPEST) return asText(value)
  if (Array.isArray(value)) return value.map(part => treeOf(part, depth + 1))
  const stands = ([key, part]: [string, unknown]) => part !== null && PLAIN_KEY.test(key)
  const tree = Object.fromEntries(entries.filter(stands).map(([key, part]) => [key, treeOf(part, depth + 1)]))
  const rest = entries.filter(entry => !stands(entry))
  return rest.length ? { ...tree, ...asText(Object.fromEntries(rest)) } : tree
}

/** A record as the live database can keep it. Its own null fields are left out, as if they were absent. */
export const toCloud = (record: object): Tree => {
  const plain = Object.entries(JSON.parse(JSON.stringify(record)))
  return treeOf(Object.fromEntries(plain.filter(([, value]) => value !== null))) as Tree
}

/** What `toCloud` was given. */
export const fromCloud = (tree: unknown): unknown => {
  if (typeof tree !== 'object' || tree === null) return tree
  if (Array.isArray(tree)) return tree.map(fromCloud)
  const { [TEXT]: text, ...parts } = tree as Tree
  const value = Object.fromEntries(Object.entries(parts).map(([key, part]) => [key, fromCloud(part)]))
  if (typeof text !== 'string') return value
  const rest = JSON.parse(text)
  return rest && typeof rest === 'object' && !Array.isArray(rest) ? { ...value, ...rest } : rest
}
