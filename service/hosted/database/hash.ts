import { hash } from 'node:crypto'
import { pause, shouldPause } from '../../pause'
import { compareKeys, isMap, type Value } from './value'

/*
 * The vendor's clients say which value they hold, or expect a transaction to replace, by this hash. It has to come out
 * the same as theirs for every value, so it follows their arithmetic where that differs from the standard's.
 */

const sha1 = (text: string) => hash('sha1', text, 'base64')

/** The bits of a double. The clients round the exponent of some powers of two differently from IEEE 754. */
const numberText = (value: number) => {
  if (value === 0) return '0'.repeat(16)
  const size = Math.abs(value)
  const tiny = size < 2 ** -1022
  const power = tiny ? -1023 : Math.min(Math.floor(Math.log(size) / Math.LN2), 1023)
  const exact = Math.round(tiny ? size / 2 ** -1074 : size * 2 ** (52 - power) - 2 ** 52)
  // Of numbers below 2 ** -971 that aren't tiny, the clients lose the fraction.
  const fraction = Number.isFinite(exact) ? exact : 0
  const bits = (BigInt(value < 0 ? 1 : 0) << 63n) | (BigInt(power + 1023) << 52n) | BigInt.asUintN(52, BigInt(fraction))
  return bits.toString(16).padStart(16, '0')
}

export const hashOfParts = (parts: [key: string, hash: string][]): string =>
  parts.length
    ? sha1(
        parts
          .sort(([a], [b]) => compareKeys(a, b))
          .map(([key, hash]) => `:${key}:${hash}`)
          .join(''),
      )
    : ''

const hashOfLeaf = (value: Exclude<Value, object>) =>
  sha1(`${typeof value}:${typeof value === 'number' ? numberText(value) : value}`)

export const hashOf = async (value: Value | null): Promise<string> => {
  if (value === null) return ''
  if (!isMap(value)) return hashOfLeaf(value)
  const parts: [string, string][] = []
  for (const [key, part] of Object.entries(value)) {
    if (shouldPause()) await pause()
    parts.push([key, isMap(part) ? await hashOf(part) : hashOfLeaf(part)])
  }
  return hashOfParts(parts)
}
