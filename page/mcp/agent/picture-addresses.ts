import { parseJson } from '../../../common/json'

const MAX_PICTURES = 8
const MAX_ADDRESS_CHARS = 2000

/** The file name may also be in the query, with more parameters after it. */
const PICTURE_ADDRESS = /^https?:\/\/\S+\.(png|jpe?g|webp|gif)([?#&]\S*)?$/i
/** Within a text, punctuation after an address isn't part of it. */
const ADDRESSES_IN_TEXT =
  /https?:\/\/[^\s"'<>\\]{1,2000}?\.(?:png|jpe?g|webp|gif)(?:[?#&][^\s"'<>\\]*[^\s"'<>\\.,;:!)\]}])?/gi

/** Undoes the JSON escapes in addresses, for JSON that can't be parsed because it was cut or is part of a text. */
const unescaped = (text: string) => text.replace(/\\u0026/gi, '&').replaceAll('\\/', '/')

/** The addresses of pictures in a tool's result. */
export const mcpImagensDe = (result: unknown): string[] => {
  if (typeof result !== 'string' || !result) return []
  const found = new Set<string>()
  const add = (text: string) => {
    if (
      found.size >= MAX_PICTURES ||
      text.length > MAX_ADDRESS_CHARS ||
      !PICTURE_ADDRESS.test(text) ||
      !URL.canParse(text)
    )
      return false
    const { size } = found
    return found.add(text).size > size
  }
  const walk = (value: unknown) => {
    if (typeof value === 'string') add(value)
    else if (value && typeof value === 'object') {
      const { thumbnailUrl } = value as { thumbnailUrl?: unknown }
      // The other addresses in `value` are of the same picture in full size.
      if (typeof thumbnailUrl === 'string' && add(thumbnailUrl)) return
      for (const part of Object.values(value)) walk(part)
    }
  }
  walk(parseJson(result))
  if (!found.size) for (const [address] of unescaped(result).matchAll(ADDRESSES_IN_TEXT)) add(address)
  return [...found]
}
